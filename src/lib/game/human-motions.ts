/** A captured standing clip that needs no furniture. Its `id` is "motion:" and the clip's id. */
export interface HumanMotionEntry {
  readonly id: string;
  readonly clip: string;
  readonly label: string;
  readonly en: string;
}

const entry = (name: string, label: string, en: string): HumanMotionEntry =>
  Object.freeze({ id: `motion:rocketbox-f-${name}`, clip: `rocketbox-f-${name}`, label, en });

export const presenceHumanMotions: readonly HumanMotionEntry[] = Object.freeze([
  entry("idle-touch-hair-01", "理头发", "Fix hair"),
  entry("idle-scratch-head-01", "挠挠头", "Scratch head"),
  entry("idle-dust-01", "掸衣服", "Brush clothes"),
  entry("idle-touch-face-01", "摸摸脸", "Touch face"),
  entry("idle-shake-arms-01", "松松手", "Relax arms"),
  entry("idle-roll-head-02", "转转脖子", "Loosen neck"),
  entry("gestic-listen-accept-01", "点点头", "Nod"),
  entry("gestic-shrug-01", "耸耸肩", "Shrug"),
]);

const byId = new Map(presenceHumanMotions.map((motion) => [motion.id, motion]));

export const presenceHumanMotion = (id: string): HumanMotionEntry | undefined => byId.get(id);
