/** The one calibrated watering can. In its normalised frame the spout points along −x and upwards. */
import { Box3, Group, type Mesh, type Object3D, Vector3 } from "three";
import { materialTextures, modelMaterials } from "../../../../scene-assets/model-materials.ts";

/** In the model file's own frame; metres. */
export const CAN_CALIBRATION = {
  mesh: "watering_can_metal_01",
  min: [-0.095284574, -0.001044465, -0.17470625],
  max: [0.095734, 0.195774063, 0.277629822],
  grip: [0, 0.07917, -0.173],
  nozzle: [0, 0.177219063, 0.262067366],
  direction: [0, 0.636863296, 0.756810106],
} as const;

const BOX_TOLERANCE = 0.002;
/** The water starts just outside the rose. */
const NOZZLE_CLEARANCE = 0.003;

export interface CanContacts {
  centre: Vector3;
  grip: Vector3;
  nozzle: Vector3;
  direction: Vector3;
}

export interface WateringProp extends CanContacts {
  root: Group;
  id: string;
  scale: 1;
}

const normalised = ([x, y, z]: readonly number[]) => new Vector3(-z, y, x);

export function wateringPropContacts(): CanContacts {
  const { min, max, grip, nozzle } = CAN_CALIBRATION;
  const direction = normalised(CAN_CALIBRATION.direction).normalize();
  return {
    centre: normalised(min).lerp(normalised(max), 0.5),
    grip: normalised(grip),
    nozzle: normalised(nozzle).addScaledVector(direction, NOZZLE_CLEARANCE),
    direction,
  };
}

/** Puts the model under a new root. Throws, and leaves it where it was, if it isn't that can. */
export function normalizeWateringProp(model: Object3D): WateringProp {
  const mesh = model.getObjectByName(CAN_CALIBRATION.mesh) as Mesh | undefined;
  if (!mesh?.isMesh || !mesh.geometry.attributes.position || !mesh.geometry.attributes.uv) {
    throw new Error("Watering can contact geometry missing");
  }
  model.updateMatrixWorld(true);
  const { min, max } = new Box3().setFromObject(model);
  const expected = [...CAN_CALIBRATION.min, ...CAN_CALIBRATION.max];
  if (![...min, ...max].every((value, at) => Math.abs(value - expected[at]) <= BOX_TOLERANCE)) {
    throw new Error("Watering can dimensions are not calibrated");
  }
  const root = new Group().add(model);
  root.name = "watering-can-metal-normalized";
  root.rotation.y = -Math.PI / 2;
  return { root, ...wateringPropContacts(), id: "polyhaven-watering-can-metal-01", scale: 1 };
}

/** Detaches a parsed prop and releases all that it holds, each thing once. */
export function disposeWateringProp(root?: Object3D | null): void {
  if (!root) return;
  const geometries = new Set<Mesh["geometry"] | undefined>();
  root.traverse((node) => geometries.add((node as Partial<Mesh>).geometry));
  const materials = modelMaterials(root);
  const textures = [...materialTextures(materials)];
  const images = new Set(textures.map(({ image }) => image as Partial<ImageBitmap> | null));
  root.removeFromParent();
  for (const resource of [...geometries, ...materials, ...textures]) resource?.dispose();
  for (const image of images) image?.close?.();
}
