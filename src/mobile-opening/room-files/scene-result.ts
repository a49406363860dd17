/**
 * Where a ready scene's artifacts are, as the service sent it: unknown members stay, URL texts are
 * never rewritten.
 */
export type SceneResult = {
  model_url: string;
  manifest_url: string;
  bindings_url?: string;
  /** Lighting states on offer, by their full name or by the part before the first "_". */
  states?: string[];
  objects_url?: string;
  model_sha256?: string;
  source_digest?: string;
  preview_image_url?: string;
  preview_images?: { url?: string }[];
  scene_info?: { name?: string; rooms?: unknown; decoration_info?: unknown };
  /** Descriptors of sidecars, checked by the subsystems that read them. */
  interaction_bindings?: unknown;
  contact_surfaces?: unknown;
  navigation_artifact?: unknown;
  furniture_action_plan?: unknown;
  [member: string]: unknown;
};
