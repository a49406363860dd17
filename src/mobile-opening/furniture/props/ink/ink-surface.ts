import {
  CanvasTexture,
  LinearFilter,
  Mesh,
  MeshBasicMaterial,
  type Object3D,
  PlaneGeometry,
  SRGBColorSpace,
} from "three";
import { markRoomProp } from "../../../geometry/room-meshes.ts";
import { disposeProp } from "../prop-scene.ts";
import { GRAFFITI_LIMITS, type InkPoint, type InkStroke } from "./ink-document.ts";
import type { WallFrame } from "./wall-frame.ts";

/** Metres in front of the wall. */
const LIFT = 0.003;

function hang(texture: CanvasTexture, frame: WallFrame, parent: Object3D): Mesh {
  const material = new MeshBasicMaterial({
    map: texture,
    transparent: true,
    depthWrite: false,
    toneMapped: false,
    polygonOffset: true,
    polygonOffsetFactor: -1,
    polygonOffsetUnits: -1,
  });
  const mesh = markRoomProp(new Mesh(new PlaneGeometry(frame.width, frame.height), material));
  Object.assign(mesh, {
    name: "designated-wall-graffiti",
    renderOrder: 2,
    matrixAutoUpdate: false,
  });
  parent.updateWorldMatrix(true, false);
  mesh.matrix
    .makeBasis(frame.right, frame.up, frame.normal)
    .setPosition(frame.center.clone().addScaledVector(frame.normal, LIFT))
    .premultiply(parent.matrixWorld.clone().invert());
  parent.add(mesh);
  mesh.updateMatrixWorld(true);
  return mesh;
}

export type InkSurface = ReturnType<typeof createInkSurface>;

/** A clear sheet in front of the wall, and the painting of strokes onto it. */
export function createInkSurface(frame: WallFrame, parent: Object3D) {
  const aspect = frame.width / frame.height;
  const pixels = (share: number) =>
    Math.max(1, Math.round(GRAFFITI_LIMITS.textureSize * Math.min(1, share)));
  const [width, height] = [pixels(aspect), pixels(1 / aspect)];
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  const pen = canvas.getContext("2d");
  if (!pen) throw new Error("Wall graffiti canvas is unavailable");
  Object.assign(pen, { lineCap: "round", lineJoin: "round" });
  const texture = new CanvasTexture(canvas);
  Object.assign(texture, {
    colorSpace: SRGBColorSpace,
    generateMipmaps: false,
    minFilter: LinearFilter,
  });
  const mesh = hang(texture, frame, parent);
  const place = ({ u, v }: InkPoint) => [u * width, (1 - v) * height] as const;

  const paintPoint = (stroke: InkStroke, at: number) => {
    const [point, before] = [stroke.points[at], stroke.points[at - 1]];
    pen.lineWidth = stroke.width * Math.min(width, height);
    pen.strokeStyle = pen.fillStyle = stroke.color;
    pen.beginPath();
    if (before && !point.break) {
      pen.moveTo(...place(before));
      pen.lineTo(...place(point));
      pen.stroke();
    } else {
      pen.arc(...place(point), pen.lineWidth / 2, 0, 2 * Math.PI);
      pen.fill();
    }
    texture.needsUpdate = true;
  };

  return {
    mesh,
    paintPoint,
    repaint(strokes: readonly InkStroke[]) {
      pen.clearRect(0, 0, width, height);
      for (const stroke of strokes) for (const at of stroke.points.keys()) paintPoint(stroke, at);
      texture.needsUpdate = true;
    },
    dispose() {
      disposeProp(mesh);
      texture.dispose();
      canvas.width = canvas.height = 1;
    },
  };
}
