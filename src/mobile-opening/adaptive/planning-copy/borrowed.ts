import {
  Box3,
  BufferAttribute,
  BufferGeometry,
  InterleavedBuffer,
  InterleavedBufferAttribute,
  Material,
  Matrix3,
  Matrix4,
  Object3D,
  Quaternion,
  Skeleton,
  Vector2,
  Vector3,
  Vector4,
} from "three";

/** What stands under these names belongs to the room: it is never copied, frozen or entered. */
export const BORROWED_KEYS: ReadonlySet<PropertyKey> = new Set([
  "environmentSource",
  "poseGeometry",
  "navigationGraph",
  "seatSurface",
  "deskSurface",
  "contactSurface",
  "seatFrame",
  "nodes",
  "node",
  "geometry",
  "positionArray",
  "index",
  "indexArray",
  "plantObstacles",
  "bodyObstacles",
]);

const SCENE_CLASSES = [Object3D, BufferGeometry, Material, Skeleton];
const VERTEX_CLASSES = [BufferAttribute, InterleavedBufferAttribute, InterleavedBuffer];
const MATHS_CLASSES = [Vector2, Vector3, Vector4, Quaternion, Matrix3, Matrix4, Box3];

export const isRecord = (value: unknown): value is object =>
  typeof value === "object" && value !== null;

export const isSceneObject = (value: object) => SCENE_CLASSES.some((kind) => value instanceof kind);

export const isVertexData = (value: object) => VERTEX_CLASSES.some((kind) => value instanceof kind);

export const isMathsValue = (
  value: object,
): value is InstanceType<(typeof MATHS_CLASSES)[number]> =>
  MATHS_CLASSES.some((kind) => value instanceof kind);

/** Stands for every kind of typed number buffer. */
export const isNumberBuffer = (value: object): value is Float64Array => ArrayBuffer.isView(value);
