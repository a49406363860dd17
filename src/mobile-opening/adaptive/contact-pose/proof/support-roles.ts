/** Whether something carries a pose. A solver's word is needed, and then the skin is measured. */
import { SIDES, type Side } from "../../../../lib/game/character/character-rig.ts";
import type { SkinPatch } from "../../../body/pose/body-skin.ts";
import { classifyFreeStandingSoleSupport } from "../../../body/pose/presence-free-standing-support-policy.ts";
import {
  MAX_FLAT_SOLE_GAP,
  SOLE_CONTACT,
  type SoleGaps,
} from "../../../body/pose/sole-floor-report.ts";
import { blocked, type Diagnostic, hasFailed } from "../../../body/pose/verdict.ts";
import type { FurnitureContactSurface } from "../../../body/surfaces/furniture-contact-surface.ts";
import type { NativeProof, PoseContext, RoleVerdict, SupportRole } from "./pose-proof.ts";

export type Soles = Partial<Record<Side, SoleGaps>> | null | undefined;

export interface PosedBody {
  context: PoseContext;
  height: number;
  patches: readonly SkinPatch[];
  soles(): Soles;
}

/** How far a sole may sink into the floor while it bears weight, and while it swings; metres. */
const BEARING_DEPTH = 0.006;
const SWING_DEPTH = 0.02;
/** The trunk rests on what lies this near its lowest skin; metres. */
const RESTING_GAP = 0.06;

const READY: RoleVerdict = Object.freeze({ status: "ready" });

const bears = ({ samples, missing, minGap }: SoleGaps) =>
  samples > 0 && !missing && minGap >= -BEARING_DEPTH && minGap <= SOLE_CONTACT.most;

function onOneFoot({ soles }: PosedBody): RoleVerdict {
  const rows = SIDES.flatMap((side) => soles()?.[side] ?? []);
  if (rows.length < SIDES.length) return blocked("pose-original-soles-unavailable");
  if (rows.some(({ minGap }) => minGap < -SWING_DEPTH)) return blocked("pose-sole-under-floor");
  return rows.some(bears) ? READY : blocked("pose-floor-support-missing");
}

function duringGesture({ context, height, soles }: PosedBody): RoleVerdict | null {
  const { freeStandingSupport, phase, anchor, standingTurn, transition } = context;
  const standingPolicy = classifyFreeStandingSoleSupport({
    ...freeStandingSupport,
    height,
    phase,
    anchor,
    floor: soles(),
    turning: Boolean(standingTurn),
    transitioning: Boolean(transition),
  });
  if (standingPolicy.status === "not-applicable") return null;
  if (standingPolicy.status === "recover")
    return { ...blocked(standingPolicy.reason), standingPolicy };
  if (!standingPolicy.requiresCorrection) return { ...READY, standingPolicy };
  return { ...blocked("free-standing-height-correction-required"), standingPolicy };
}

function onBothFeet(body: PosedBody): RoleVerdict {
  const verdict = duringGesture(body);
  if (verdict) return verdict;
  const carried = onOneFoot(body);
  const isDown = (side: Side) => {
    const { missing, minGap } = body.soles()![side]!;
    return !missing && minGap >= -BEARING_DEPTH && minGap <= MAX_FLAT_SOLE_GAP;
  };
  if (carried !== READY || SIDES.every(isDown)) return carried;
  return blocked("pose-floor-support-missing");
}

/** Asks under the lowest vertex of each patch that has trunk in it: buttocks follow the thighs' bones. */
function restsOn(
  surface: FurnitureContactSurface | null | undefined,
  { patches, context }: PosedBody,
) {
  if (!surface) return false;
  // While the legs swing in from a seat's side, it is the thighs that lie on its edge.
  const onThighs = context.transition?.support?.requestedPhase === "seat-legs";
  const top = surface.bounds().max.y + RESTING_GAP;
  const low = patches.filter(({ bounds }) => bounds.min.y <= top);
  return low
    .sort((a, b) => a.bounds.min.y - b.bounds.min.y)
    .some(({ vertices, isCore, positions: at }) => {
      if (!onThighs && !vertices.some((n) => isCore[n])) return false;
      const lowest = vertices.reduce((a, b) => (at[3 * b + 1] < at[3 * a + 1] ? b : a));
      const probe = { reference: at[3 * lowest + 1], maxRise: RESTING_GAP, minDrop: RESTING_GAP };
      return surface.sample(at[3 * lowest], at[3 * lowest + 2], { ...probe, minNormalY: 0.3 });
    });
}

function onFurniture(body: PosedBody): RoleVerdict {
  const anchor = body.context.anchor ?? body.context.transition?.contactAnchor;
  const rests = restsOn(anchor?.seatSurface ?? anchor?.contactSurface, body);
  return rests ? READY : blocked("pose-furniture-support-missing");
}

/** On the way down or up, the feet may carry the body instead. */
const betweenFloorAndFurniture = (body: PosedBody) =>
  body.context.transition && onOneFoot(body) === READY ? READY : onFurniture(body);

const MEASURES: Record<SupportRole, (body: PosedBody) => RoleVerdict> = {
  "floor-feet": onBothFeet,
  "walk-support": onOneFoot,
  "standing-turn-support": onOneFoot,
  "landing-contact": onOneFoot,
  "plant-contact": onOneFoot,
  "seat-support": betweenFloorAndFurniture,
  "bed-edge-bearing": betweenFloorAndFurniture,
  "bed-support-transfer": betweenFloorAndFurniture,
  "bed-support": onFurniture,
};

/** These are steps that only their solver can vouch for. */
const NEED_CONTACT: readonly SupportRole[] = [
  "walk-support",
  "standing-turn-support",
  "landing-contact",
  "plant-contact",
];

export function judgeRole(role: SupportRole, body: PosedBody, native: NativeProof): RoleVerdict {
  const { standingTurn } = body.context;
  const proposed = role === "standing-turn-support" && standingTurn?.status ? standingTurn : null;
  const solver: Partial<Diagnostic> | null = proposed ?? native.solvers[role] ?? null;
  const isRefused = NEED_CONTACT.includes(role) ? solver?.status !== "contact" : hasFailed(solver);
  return isRefused ? blocked(solver?.reason ?? `pose-${role}-unproven`) : MEASURES[role](body);
}
