/** The editors' decisions about single rooms. The rules that read them stand elsewhere. */

/** Reviewed first views by model URL; orbit angles in radians. */
export const reviewedViews: ReadonlyMap<string, { yaw: number; pitch: number }> = new Map();

/** Reviewed titles of rooms whose titles were generated, by share id. */
export const reviewedTitles: ReadonlyMap<string, string> = new Map();

export type CuratedScene = {
  scene_id: string;
  /** 0 to 100. */
  priority: number;
  /** zh-CN text. */
  reason: string;
  preview_favorites: number;
};

/** Recommended rooms of the app's own catalogue. */
export const curatedScenes: readonly Readonly<CuratedScene>[] = Object.freeze(
  [
    {
      scene_id: "a5bd9d6368034bd4a8a243cab9548f1c",
      priority: 100,
      reason: "广场精选",
      preview_favorites: 0,
    },
    {
      scene_id: "6beb06b606b14f14aae1ce0d1b78a1d9",
      priority: 90,
      reason: "广场精选",
      preview_favorites: 0,
    },
  ].map((scene) => Object.freeze(scene)),
);

/** Rooms that were commissioned together, share id to series. */
export const commissionSeriesByShareId: ReadonlyMap<string, string> = new Map([
  ["6f984d61f8cc4ec8892a11fa76391da9", "lamplight"],
  ["09ac53f8fdac4244ae5dfdabbec6156d", "lamplight"],
  ["2f466a7f1bee4e89a4693ddb7aa5d9dd", "lamplight"],
  ["27c5c62adc93488dbaaa2ae057adec95", "soft-sleep"],
  ["56d78e3be95444d7b23276b5c565560a", "soft-sleep"],
]);

/** Published rooms that the editors put behind all others. */
export const editorialTailRoomIds: ReadonlySet<string> = new Set();
