/**
 * The two documents beside a baked room's model, as the page reads them. Members that only one
 * subsystem reads are `unknown` here and checked by that reader.
 */
export interface BakedRoomManifest {
  /** In the baker's order; the part before the first "_" is the time of day, "day_open_off". */
  states?: string[];
  /** "atlas_" and digits; each state has one image for every atlas. */
  atlases?: string[];
  textureExport?: { format?: string };
  interaction?: { objects?: string; modelSha256?: string; sourceDigest?: string };
  compactGeometry?: { sha256?: string };
  lighting?: { status?: string; coordinates?: string; file?: string };
  cutaway?: RoomCutaway;
  contact_surfaces?: unknown;
  navigation_artifact?: unknown;
  furniture_action_plan?: unknown;
  [member: string]: unknown;
}

/** Floor outline as `[x, -z]` points, and for each wall node the outline edge it stands on. */
export interface RoomCutaway {
  polygon: [number, number][];
  nodeEdges: Record<string, number>;
}

export interface TextureBindings {
  atlases?: { id: string; textures: { state: string; url: string }[] }[];
  objects_url?: string;
  model_sha256?: string;
  source_digest?: string;
  interaction_bindings?: unknown;
  contact_surfaces?: unknown;
  [member: string]: unknown;
}
