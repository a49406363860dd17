import type { Mesh, Object3D, Vector3 } from "three";
import type { Triple } from "../../../lib/numbers.ts";
import type { FurnitureItem } from "../../room-model/resident-room.ts";

export interface PlainBounds {
  min: Triple;
  max: Triple;
}

/** The rooms whose props were fitted by hand. */
export type RoomProfile = "cafe" | "studio" | "bedroom";

/** A row of the room's objects document as it was read: check a member before relying on it. */
export interface StoryObject {
  sourceInstance?: number | string;
  instanceId?: string;
  assetId?: string;
  name?: string;
  category?: string;
  bounds?: PlainBounds;
  pivot?: Triple;
  pivotMode?: string;
  /** The names of its meshes. */
  parts?: string[];
}

/** A point on a triangle of a lamp's own meshes. */
export interface LampSurface {
  node: Mesh;
  /** Of an instanced mesh only. */
  instanceId: number | undefined;
  worldPosition: Vector3;
}

/** An authored light, bound to the lamp that it shines from. */
export interface LampEmitter extends Pick<LampSurface, "node" | "instanceId"> {
  id: string;
  /** The light in the frame of `node`, so that it moves with the lamp. */
  localPosition: Vector3;
  /** The light when the room was loaded. */
  worldPosition: Vector3;
  radius: number;
  surface: LampSurface;
  source: "same-revision-lighting";
}

export interface WorldItem extends FurnitureItem {
  name?: string;
  /** Of lamps only, and only when the lighting document was read. */
  lampEmitters?: LampEmitter[];
}

export interface BakedInteractionObject {
  bakedInstanceId: string;
  sourceInstance: number;
  parts: string[];
  identityStatus: "stable" | "legacy" | "ambiguous";
  sourceInstanceId?: string;
  parentSourceInstanceId?: string;
  sourceIdentityScope?: string;
  assetId?: string;
  capabilities?: { kind: string; status: string }[];
  /** Present and valid when `inspectEnabled`. */
  bounds?: PlainBounds;
  name?: string;
  inspectEnabled: boolean;
}

/** The bake's list of its objects, proven to belong to the model on screen. */
export interface BakedInteractions {
  schema: string;
  version: number;
  sourceDigest: string;
  modelSha256: string;
  objects: BakedInteractionObject[];
}

/** The furniture of one load of one room. Compare it by identity after every wait. */
export interface FurnitureWorld {
  /** What is drawn. Props hang below it, marked by `markRoomProp`. */
  root: Object3D;
  /** What is measured: `root`, or the resident's copy in which furniture was moved. */
  model: Object3D;
  geometryRoot: Object3D;
  metadata: {
    roomKey: RoomProfile | undefined;
    shareId: string | undefined;
    modelUrl: string | undefined;
    modelSha256: string | undefined;
    bounds: PlainBounds;
  };
  storyObjects: readonly StoryObject[];
  furniture: WorldItem[];
  bakedInteractions?: BakedInteractions;
  /** Absent when the manifest declares no lighting. */
  lampSourceStatus?: "read" | "unavailable";
  /** A sidecar was declared and failed its proof. */
  bindingStatus?: "unsupported";
  /** No flag of a catalogue or a bake makes a dot that only shows a title. */
  inspectActions: readonly never[];
}
