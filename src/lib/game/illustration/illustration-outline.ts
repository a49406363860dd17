import {
  BackSide,
  InstancedMesh,
  type Material,
  Mesh,
  type MeshStandardMaterial,
  type Object3D,
  SkinnedMesh,
  type WebGLRenderer,
} from "three";
import {
  ILLUSTRATION_REVISION,
  onIllustrationChange,
  outlineWidth,
} from "./illustration-settings.ts";
import { applyOutlineShader } from "./illustration-shader.ts";

type CompileHook = Material["onBeforeCompile"];

/** An inverted hull around a character's mesh. It stands directly under the scene while it is drawn. */
interface Outline {
  source: Mesh;
  hull: Mesh;
  /** The outline of each source material. */
  materials: Map<Material, Material>;
  remove(): void;
}

/** A renderer that has drawn styled materials, and what was installed in place of its `render`. */
interface DrawHook {
  materials: Set<Material>;
  previous: WebGLRenderer["render"];
  installed: WebGLRenderer["render"];
}

const outlines = new Set<Outline>();
const drawHooks = new Map<WebGLRenderer, DrawHook>();

export function isOutlineHull(node: Object3D): boolean {
  return node.userData.scCharacterOutline === true;
}

/** Only physically based materials take the style. */
export function isStylable(material: Material): boolean {
  return (material as Partial<MeshStandardMaterial>).isMeshStandardMaterial === true;
}

function isOutlined(material: Material): boolean {
  const { transparent, opacity, alphaTest } = material;
  return isStylable(material) && !transparent && opacity > 0.98 && alphaTest === 0;
}

function outlineMaterial(source: Material, hookBeforeStyle: CompileHook): Material {
  const material = source.clone();
  Object.assign(material, {
    ...{ side: BackSide, transparent: false, depthWrite: false, toneMapped: false },
    ...{ polygonOffset: true, polygonOffsetFactor: 1, polygonOffsetUnits: 1 },
  });
  material.onBeforeCompile = (shader, renderer) => {
    hookBeforeStyle.call(source, shader, renderer);
    applyOutlineShader(shader);
  };
  material.customProgramCacheKey = () =>
    `${source.customProgramCacheKey()}|${ILLUSTRATION_REVISION}-outline`;
  return material;
}

/** The same kind of mesh over the same geometry, so that it deforms as its source does. */
function cloneKind(source: Mesh, material: Material | Material[]): Mesh {
  if (source instanceof SkinnedMesh) {
    const { skeleton, bindMode, bindMatrix, bindMatrixInverse, boundingSphere } = source;
    const hull = new SkinnedMesh(source.geometry, material);
    const bound = { skeleton, bindMode, bindMatrix, bindMatrixInverse, boundingSphere };
    return Object.assign(hull, bound);
  }
  if (source instanceof InstancedMesh) return new InstancedMesh(source.geometry, material, 0);
  return new Mesh(source.geometry, material);
}

function createHull(source: Mesh, material: Material | Material[]): Mesh {
  const hull = cloneKind(source, material);
  hull.name = "CharacterStyleOutline";
  hull.userData.scCharacterOutline = true;
  hull.matrixAutoUpdate = false;
  hull.frustumCulled = source.frustumCulled;
  // After the room behind it, which would paint over a hull that writes no depth.
  hull.renderOrder = source.renderOrder + 0.5;
  hull.visible = outlineWidth() > 0;
  hull.raycast = () => {};
  followSource(source, hull);
  return hull;
}

/** Takes over what may be replaced on the source between two draws. */
function followSource(source: Mesh, hull: Mesh) {
  hull.layers.mask = source.layers.mask;
  hull.morphTargetInfluences = source.morphTargetInfluences;
  hull.morphTargetDictionary = source.morphTargetDictionary;
  if (source instanceof InstancedMesh && hull instanceof InstancedMesh) {
    hull.instanceMatrix = source.instanceMatrix;
    hull.count = source.count;
  }
}

/**
 * Outlines a mesh whose materials are at least partly opaque. `hookBeforeStyle` gives the compile hook
 * that a material had before it was styled. Answers how to remove the outline, if there is one.
 */
export function addOutline(
  source: Mesh,
  hookBeforeStyle: (material: Material) => CompileHook,
): (() => void) | undefined {
  const sources = [source.material].flat();
  if (!sources.some(isOutlined)) return;
  const materials = new Map(
    sources.map((each) => [each, outlineMaterial(each, hookBeforeStyle(each))]),
  );
  const outlineOf = (each: Material) => materials.get(each)!;
  const hull = createHull(
    source,
    Array.isArray(source.material) ? source.material.map(outlineOf) : outlineOf(source.material),
  );
  const outline: Outline = { source, hull, materials, remove };
  function remove() {
    if (!outlines.delete(outline)) return;
    hull.removeFromParent();
    for (const [each, drawn] of materials) {
      each.removeEventListener("dispose", remove);
      drawn.dispose();
    }
  }
  for (const each of materials.keys()) each.addEventListener("dispose", remove);
  refreshMaterials(outline);
  outlines.add(outline);
  return remove;
}

function refreshMaterials({ materials }: Outline) {
  for (const [source, drawn] of materials) drawn.visible = source.visible && isOutlined(source);
}

/** Whether a node is drawn in `scene`; undefined when it isn't part of it. */
function visibleIn(scene: Object3D, node: Object3D): boolean | undefined {
  let visible = true;
  for (let each: Object3D | null = node; each; each = each.parent) {
    visible &&= each.visible;
    if (each === scene) return visible;
  }
}

/** Puts the hull where its source is, outside the character's tree, whose walkers must not meet it. */
function placeHull(scene: Object3D, outline: Outline) {
  const { source, hull } = outline;
  const visible = visibleIn(scene, source);
  if (visible === undefined) {
    if (hull.parent === scene) scene.remove(hull);
    return;
  }
  if (hull.parent !== scene) scene.add(hull);
  hull.visible = visible && outlineWidth() > 0;
  refreshMaterials(outline);
  followSource(source, hull);
  source.updateWorldMatrix(true, false);
  hull.matrix.copy(scene.matrixWorld).invert().multiply(source.matrixWorld);
  hull.matrixWorldNeedsUpdate = true;
}

/** Stands the outlines of all that is in `scene` there, as a draw would: for who only compiles it. */
export function placeOutlines(scene: Object3D) {
  for (const outline of outlines) placeHull(scene, outline);
}

/** Makes `renderer` place the outlines of this material before each draw. */
export function registerStyledRenderer(renderer: WebGLRenderer, material: Material) {
  const known = drawHooks.get(renderer);
  if (known) {
    known.materials.add(material);
    return;
  }
  const materials = new Set([material]);
  const previous = renderer.render;
  const installed: WebGLRenderer["render"] = (scene, ...rest) => {
    for (const outline of outlines) {
      if ([...outline.materials.keys()].some((each) => materials.has(each))) {
        placeHull(scene, outline);
      }
    }
    previous.call(renderer, scene, ...rest);
  };
  renderer.render = installed;
  drawHooks.set(renderer, { materials, previous, installed });
}

/** Forgets a material that is no longer styled; the last one gives the renderer its `render` back. */
export function forgetStyledMaterial(material: Material) {
  for (const [renderer, hook] of drawHooks) {
    if (!hook.materials.delete(material) || hook.materials.size > 0) continue;
    drawHooks.delete(renderer);
    if (renderer.render === hook.installed) renderer.render = hook.previous;
  }
}

onIllustrationChange(() => {
  for (const { hull } of outlines) hull.visible = outlineWidth() > 0;
});
