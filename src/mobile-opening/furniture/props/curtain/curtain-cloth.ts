import {
  BufferAttribute,
  BufferGeometry,
  CylinderGeometry,
  DataTexture,
  DoubleSide,
  DynamicDrawUsage,
  type Group,
  LinearFilter,
  LinearMipmapLinearFilter,
  MathUtils,
  Mesh,
  MeshBasicMaterial,
  RepeatWrapping,
  SRGBColorSpace,
} from "three";
import { disposeProp } from "../prop-scene.ts";

/** The plane in which the cloth hangs, in the studio's metres; `left` and `right` are z. */
export const HANGING = { x: 1.955, top: 2.38, bottom: 0.85, left: -1.43, right: 0.05 };
export const WIND_AMPLITUDE = 0.0045;

const [COLUMNS, ROWS, FOLDS] = [40, 20, 6];
const PANEL_VERTICES = (COLUMNS + 1) * (ROWS + 1);
export const CLOTH_VERTICES = 2 * PANEL_VERTICES;
const WEAVE_SIZE = 128;

/** Across the panel and down it, each from 0 to 1, and the angle of the fold there. */
function placeOf(vertex: number) {
  const u = (vertex % (COLUMNS + 1)) / COLUMNS;
  return { u, h: Math.floor(vertex / (COLUMNS + 1)) / ROWS, fold: u * FOLDS * 2 * Math.PI };
}

function linenTexture(): DataTexture {
  const pixels = new Uint8Array(4 * WEAVE_SIZE ** 2);
  for (let at = 0; at < WEAVE_SIZE ** 2; at++) {
    const [x, y] = [at % WEAVE_SIZE, Math.floor(at / WEAVE_SIZE)];
    const [warp, weft] = [x % 4 === 0, y % 4 === 0];
    const fleck = ((37 * x + 71 * y + 3 * x * y) % 11) - 5;
    const thread = (warp ? 5 : -2) + (weft ? 3 : -1) + 0.35 * fleck;
    pixels.set([220 + thread, 215 + thread, 203 + thread, warp || weft ? 239 : 195], 4 * at);
  }
  const texture = new DataTexture(pixels, WEAVE_SIZE, WEAVE_SIZE);
  texture.repeat.set(5, 10);
  return Object.assign(texture, {
    name: "new-prop-linen-weave",
    colorSpace: SRGBColorSpace,
    wrapS: RepeatWrapping,
    wrapT: RepeatWrapping,
    magFilter: LinearFilter,
    minFilter: LinearMipmapLinearFilter,
    generateMipmaps: true,
    anisotropy: 2,
    needsUpdate: true,
  });
}

/** The shade of the folds is in the vertices, since nothing lights the room. */
function panelGeometry(): BufferGeometry {
  const buffer = (size: number) =>
    new BufferAttribute(new Float32Array(size * PANEL_VERTICES), size);
  const [position, uv, color] = [buffer(3).setUsage(DynamicDrawUsage), buffer(2), buffer(3)];
  const index: number[] = [];
  for (let vertex = 0; vertex < PANEL_VERTICES; vertex++) {
    const { u, h, fold } = placeOf(vertex);
    const shade = 0.86 + 0.14 * (0.5 + 0.5 * Math.sin(fold + 0.7));
    uv.setXY(vertex, u, 1 - h);
    color.setXYZ(vertex, shade, shade, shade);
    const below = vertex + COLUMNS + 1;
    if (u < 1 && h < 1) index.push(vertex, below, vertex + 1, vertex + 1, below, below + 1);
  }
  return Object.assign(new BufferGeometry().setIndex(index), {
    attributes: { position, uv, color },
  });
}

function posePanel(geometry: BufferGeometry, side: number, open: number, time: number) {
  const { x, top, bottom, left, right } = HANGING;
  const { position } = geometry.attributes;
  const width = MathUtils.lerp((right - left) / 2, 0.18, open);
  const depth = MathUtils.lerp(0.018, 0.024, open);
  for (let vertex = 0; vertex < PANEL_VERTICES; vertex++) {
    const { u, h, fold } = placeOf(vertex);
    const wind = Math.sin(1.5 * time + 3 * u + 0.8 * side) * WIND_AMPLITUDE * h * h;
    const drift = Math.sin(0.9 * time + 2 * u + side) * 0.0015 * h * h * Math.sin(Math.PI * u);
    position.setXYZ(
      vertex,
      x - 0.006 - depth * (0.5 + 0.5 * Math.cos(fold)) + wind,
      top - h * (top - bottom) + 0.003 * (0.5 + 0.5 * Math.sin(fold)) * h * h,
      (side ? right - u * width : left + u * width) + drift,
    );
  }
  position.needsUpdate = true;
  geometry.computeBoundingBox();
  geometry.computeBoundingSphere();
}

/** Hangs two linen panels and their rail into the group. */
export function createCurtainCloth(group: Group) {
  const map = linenTexture();
  const linen = new MeshBasicMaterial({
    name: "new-prop-translucent-linen",
    map,
    vertexColors: true,
    opacity: 0.88,
    transparent: true,
    side: DoubleSide,
    forceSinglePass: true,
    depthWrite: false,
    toneMapped: false,
  });
  const panels = ["left", "right"].map((side) =>
    Object.assign(new Mesh(panelGeometry(), linen), { name: `new-linen-curtain-${side}` }),
  );
  const rail = new Mesh(
    new CylinderGeometry(0.006, 0.006, 1.52, 8).rotateX(Math.PI / 2),
    new MeshBasicMaterial({ color: "#9e9a8e", toneMapped: false }),
  );
  rail.name = "new-linen-curtain-rail";
  rail.position.set(HANGING.x, 2.388, -0.69);
  group.add(...panels, rail);
  return {
    /** `open` runs from 0 to 1, `time` is in seconds. */
    pose(open: number, time: number) {
      for (const [side, { geometry }] of panels.entries()) posePanel(geometry, side, open, time);
    },
    dispose() {
      disposeProp(group);
      map.dispose();
    },
  };
}
