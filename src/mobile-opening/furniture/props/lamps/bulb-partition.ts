/*
 * Decides whether a loaded room holds one particular baked lamp and, if it does, which of its
 * triangles form the bulb. The checks run in order: ids of the model, the mesh with its metadata
 * row, material and buffers, transforms, and last the measured cap against the calibrated numbers.
 * The first failure ends the run with a named reason, so a caller must narrow on `ready` first.
 * The result refers to the live mesh, geometry and material, not to copies.
 */
import {
  type Box3,
  type BufferAttribute,
  type BufferGeometry,
  Material,
  Matrix3,
  type Matrix4,
  type Mesh,
  type MeshBasicMaterial,
  ShaderLib,
  Vector3,
} from "three";
import { isShownUnder } from "../../../geometry/room-meshes.ts";
import { hasBakedLightingHook } from "../../../scene/light/lighting.ts";
import type { FurnitureWorld } from "../../world/furniture-world.ts";
import { onlyStoryObject } from "../../world/room-proofs.ts";
import { type LampCalibration, REVIEWED_ROOMS, reviewedBakes } from "../reviewed-rooms.ts";
import { measureBulb } from "./bulb-cap.ts";

export interface LampProfile extends LampCalibration {
  /** Of the action, and the name of the bulb's mesh. */
  id: string;
  shareId: string;
  modelSha256: string;
}

/** Nothing in a build that wasn't told the lamp's measures. */
export const ORIGINAL_GREYBLUE_LAMP: LampProfile | undefined = reviewedBakes.lamp && {
  id: "greyblue-original-lamp-6",
  shareId: REVIEWED_ROOMS.greyblue.roomId,
  modelSha256: REVIEWED_ROOMS.greyblue.modelSha256,
  ...reviewedBakes.lamp,
};

/** The step of the unlit shader that writes the final colour. */
export const FINAL_COLOR = "#include <opaque_fragment>";

const MAX_VERTICES = 10000;
/**
 * Compared with the straight distance between two corners, not axis by axis. A corner that is
 * 0.00005 off on all three axes is about 0.000087 away and passes; 0.0002 off on one axis fails.
 */
const CAP_TOLERANCE = 0.0001;

export type LampWorld = Pick<FurnitureWorld, "model" | "metadata" | "storyObjects">;
export type LampMesh = Mesh<BufferGeometry, MeshBasicMaterial>;

export interface BulbPartition {
  ready: true;
  mesh: LampMesh;
  geometry: BufferGeometry;
  material: MeshBasicMaterial;
  /**
   * Vertex indices, three to a triangle, in the form that `setIndex` takes. `rest` has what stays
   * with the lamp's body.
   */
  bulb: number[];
  rest: number[];
  faces: number[];
  /** The sphere's centre, the top of the cap and its normal, in the mesh's own frame. */
  position: Vector3;
  anchor: Vector3;
  localNormal: Vector3;
  /** From the mesh's frame to that of the model's root. */
  relative: Matrix4;
  capBounds: Box3;
}

/**
 * No check in `partitionOriginalBulb` names "invalid-vertices" or "degenerate-cap" itself; such a
 * string comes from `measureBulb` and is passed on.
 */
export interface NoPartition {
  ready: false;
  reason:
    | "model-identity"
    | "lamp-identity"
    | "original-material-or-geometry"
    | "invalid-transform"
    | "invalid-vertices"
    | "degenerate-cap"
    | "cap-calibration-mismatch";
}

/**
 * A lookup by name proves little, so the metadata row and the mesh's own `userData` must both
 * carry the profile's ids. An instanced mesh is refused, as one geometry would then be drawn in
 * several places.
 */
function findLamp(world: LampWorld, profile: LampProfile): LampMesh | undefined {
  const mesh = world.model.getObjectByName(profile.node) as LampMesh | undefined;
  const row = onlyStoryObject(world, profile.sourceInstance);
  if (!mesh?.isMesh || "isInstancedMesh" in mesh || !row?.parts?.includes(profile.node))
    return undefined;
  const isReviewed =
    isShownUnder(mesh, world.model) &&
    mesh.userData.source_instance === profile.sourceInstance &&
    [row, mesh.userData].every(
      (one) => one.instanceId === profile.instanceId && one.assetId === profile.assetId,
    );
  return isReviewed ? mesh : undefined;
}

function hasBakedMaterial({ material }: LampMesh): boolean {
  // A material without a hook of its own inherits the prototype's, so identity means that nobody
  // has patched its shader. The one other hook that passes is that of the baked lighting.
  const isUnpatched = material.onBeforeCompile === Material.prototype.onBeforeCompile;
  return (
    material.isMeshBasicMaterial === true &&
    material.name === "atlas_05_baked_unlit" &&
    Boolean(material.map) &&
    material.visible &&
    (isUnpatched || hasBakedLightingHook(material)) &&
    ShaderLib.basic.fragmentShader.includes(FINAL_COLOR)
  );
}

function hasBakedGeometry({ geometry }: LampMesh, triangles: number): boolean {
  const { attributes, index, drawRange, groups } = geometry;
  const position = attributes.position as BufferAttribute | undefined;
  if (!position || !attributes.uv || index?.count !== 3 * triangles) return false;
  // The draw range's count is Infinity by default, hence `>=` and not equality.
  const isWhole = drawRange.start === 0 && drawRange.count >= index.count && groups.length <= 1;
  // Setting `needsUpdate` raises a buffer's version, so 0 means that it was never marked as
  // changed.
  return isWhole && position.count <= MAX_VERTICES && !position.version && !index.version;
}

/** Proves that the room holds exactly the reviewed lamp, and finds the triangles of its bulb. */
export function partitionOriginalBulb(
  world: LampWorld,
  profile = ORIGINAL_GREYBLUE_LAMP,
): BulbPartition | NoPartition {
  const refuse = (reason: NoPartition["reason"]): NoPartition => ({ ready: false, reason });
  const { model, metadata } = world;
  if (
    !profile ||
    metadata.shareId !== profile.shareId ||
    metadata.modelSha256 !== profile.modelSha256
  ) {
    return refuse("model-identity");
  }
  const mesh = findLamp(world, profile);
  if (!mesh) return refuse("lamp-identity");
  if (!hasBakedMaterial(mesh) || !hasBakedGeometry(mesh, profile.triangles)) {
    return refuse("original-material-or-geometry");
  }
  // Brings parents and children up to date, since the steps below read `matrixWorld` directly.
  model.updateWorldMatrix(true, true);
  // A flattened transform can't be inverted. A uniform scale of 0.00001 has a determinant of 1e-15
  // and is refused, and so is NaN, which fails the comparison.
  if (![model, mesh].every(({ matrixWorld }) => Math.abs(matrixWorld.determinant()) >= 1e-12)) {
    return refuse("invalid-transform");
  }
  const { geometry, material } = mesh;
  // Whatever the model hangs from cancels out, so the calibrated numbers hold wherever the room is
  // placed.
  const relative = model.matrixWorld.clone().invert().multiply(mesh.matrixWorld);
  const cap = measureBulb(geometry, relative, profile);
  if (typeof cap === "string") return refuse(cap);
  const { bulb, rest, faces, bounds: capBounds } = cap;
  const isCalibrated =
    faces.length === profile.capTriangles &&
    cap.normal.lengthSq() >= 1e-12 &&
    capBounds.min.distanceTo(new Vector3(...profile.capMin)) <= CAP_TOLERANCE &&
    capBounds.max.distanceTo(new Vector3(...profile.capMax)) <= CAP_TOLERANCE;
  if (!isCalibrated) return refuse("cap-calibration-mismatch");
  const toMesh = relative.clone().invert();
  const position = new Vector3(...profile.center).applyMatrix4(toMesh);
  const anchor = cap.top.applyMatrix4(toMesh);
  // Normals need the inverse transpose of the matrix that moves points. Points go through the
  // inverse of `relative`, so what is left is the transpose of `relative` itself.
  const localNormal = cap.normal.applyNormalMatrix(
    new Matrix3().setFromMatrix4(relative).transpose(),
  );
  return {
    ready: true,
    mesh,
    geometry,
    material,
    bulb,
    rest,
    faces,
    position,
    anchor,
    localNormal,
    relative,
    capBounds,
  };
}
