import { type Material, type Mesh, Object3D, type WebGLRenderer } from "three";
import {
  addOutline,
  forgetStyledMaterial,
  isOutlineHull,
  isStylable,
  registerStyledRenderer,
} from "./illustration-outline.ts";
import {
  mountIllustrationPanel,
  reportIllustrationCounts,
  saveIllustration,
  setPanelOptions,
} from "./illustration-panel.ts";
import type { IllustrationSettings } from "./illustration-preset.ts";
import {
  getIllustrationSettings,
  ILLUSTRATION_REVISION,
  setToyParameters,
} from "./illustration-settings.ts";
import { applyStyleShader } from "./illustration-shader.ts";

export { getIllustrationSettings };

export interface StyleHandle {
  dispose(): void;
}

interface MaterialBinding extends StyleHandle {
  /** The compile hook that the material had before, which its outline runs too. */
  readonly previousHook: Material["onBeforeCompile"];
  /** Attached roots that use the material. */
  readonly roots: Set<Object3D>;
}

const bindings = new WeakMap<Material, MaterialBinding>();
const attachments = new WeakMap<Object3D, StyleHandle>();
const counts = { compiled: 0, attached: 0 };

/**
 * Gives all characters the toy style with these parameters; `mode` is ignored. `controls` shows the
 * tuning panel, `persist` lets it store what is chosen there. Throws on a bad parameter.
 */
export function configureIllustration(
  settings: Partial<IllustrationSettings> = {},
  { controls = false, persist = false }: { controls?: boolean; persist?: boolean } = {},
): IllustrationSettings {
  setToyParameters(settings);
  setPanelOptions({ controls, persist });
  mountIllustrationPanel();
  saveIllustration();
  return getIllustrationSettings();
}

/** Styles one material; undefined for one that isn't physically based. It keeps its earlier hooks. */
export function bindMigratedCharacterMaterial(material: Material): StyleHandle | undefined {
  return bindMaterial(material);
}

function bindMaterial(material: Material): MaterialBinding | undefined {
  const known = bindings.get(material);
  if (known || !isStylable(material)) return known;
  const previousHook = material.onBeforeCompile;
  const previousKey = material.customProgramCacheKey;
  const key = `${material.customProgramCacheKey()}|${ILLUSTRATION_REVISION}`;
  const hook: Material["onBeforeCompile"] = (shader, renderer) => {
    registerDraw(renderer, material);
    previousHook.call(material, shader, renderer);
    applyStyleShader(shader);
    counts.compiled += 1;
    reportIllustrationCounts(counts);
  };
  const readKey = () => key;

  /** Never overwrites what somebody installed later. */
  function release() {
    if (bindings.get(material) !== binding) return;
    bindings.delete(material);
    forgetStyledMaterial(material);
    if (material.onBeforeCompile === hook) material.onBeforeCompile = previousHook;
    if (material.customProgramCacheKey === readKey) material.customProgramCacheKey = previousKey;
    material.removeEventListener("dispose", release);
    if (material.userData.scCharacterStyleRevision === ILLUSTRATION_REVISION) {
      delete material.userData.scCharacterStyleRevision;
    }
    material.needsUpdate = true;
  }

  const roots = new Set<Object3D>();
  const binding = { previousHook, roots, dispose: () => void (roots.size === 0 && release()) };
  material.onBeforeCompile = hook;
  material.customProgramCacheKey = readKey;
  material.userData.scCharacterStyleRevision = ILLUSTRATION_REVISION;
  material.addEventListener("dispose", release);
  material.needsUpdate = true;
  bindings.set(material, binding);
  return binding;
}

function registerDraw(renderer: WebGLRenderer, material: Material) {
  if (bindings.has(material)) registerStyledRenderer(renderer, material);
}

function characterMeshes(root: Object3D): Mesh[] {
  const meshes: Mesh[] = [];
  root.traverse((node) => {
    if ((node as Partial<Mesh>).isMesh && !isOutlineHull(node)) meshes.push(node as Mesh);
  });
  return meshes;
}

/**
 * Registers the drawing renderer at every draw: a material that is styled anew still has its program,
 * and doesn't run the compile hook again. Answers how to undo it.
 */
function watchDraws(mesh: Mesh, materials: readonly Material[]): () => void {
  const previous = mesh.onBeforeRender;
  const watch: Mesh["onBeforeRender"] = (...draw) => {
    for (const material of materials) registerDraw(draw[0], material);
    previous.apply(mesh, draw);
  };
  mesh.onBeforeRender = watch;
  return () => {
    if (mesh.onBeforeRender === watch) mesh.onBeforeRender = previous;
  };
}

function attachMesh(root: Object3D, mesh: Mesh, bound: Set<MaterialBinding>): (() => void)[] {
  const materials = [mesh.material].flat();
  const own = materials.map(bindMaterial).filter((binding) => binding !== undefined);
  if (!own.length) return [];
  for (const binding of own) {
    binding.roots.add(root);
    bound.add(binding);
  }
  const hookOf = (each: Material) => bindings.get(each)?.previousHook ?? each.onBeforeCompile;
  return [watchDraws(mesh, materials), addOutline(mesh, hookOf) ?? []].flat();
}

/** Styles all of a character and outlines its opaque meshes. A second call gives the same handle. */
export function attachMigratedCharacterStyle(root: Object3D | null | undefined): StyleHandle {
  if (!(root instanceof Object3D)) return { dispose() {} };
  const known = attachments.get(root);
  if (known) return known;
  const bound = new Set<MaterialBinding>();
  const undo = characterMeshes(root).flatMap((mesh) => attachMesh(root, mesh, bound));
  const handle: StyleHandle = {
    dispose() {
      if (attachments.get(root) !== handle) return;
      attachments.delete(root);
      for (const step of undo) step();
      for (const binding of bound) {
        binding.roots.delete(root);
        binding.dispose();
      }
      delete root.userData.scCharacterStyleRoot;
      counts.attached -= 1;
      reportIllustrationCounts(counts);
    },
  };
  attachments.set(root, handle);
  root.userData.scCharacterStyleRoot = ILLUSTRATION_REVISION;
  counts.attached += 1;
  mountIllustrationPanel();
  reportIllustrationCounts(counts);
  return handle;
}

export function disposeCharacterStyle(root: Object3D) {
  attachments.get(root)?.dispose();
}
