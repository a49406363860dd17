/** What a tween, which moves only the root, leaves to the body: its steps, and getting over a bed's edge. */
import { MathUtils } from "three";
import { finiteOr } from "../../../lib/numbers.ts";
import { CATEGORY } from "../../body/furniture-categories.ts";
import { smooth } from "../../body/pose-curves.ts";
import { STANDING_LIFT, yawOf } from "../../body/standing.ts";
import type { ActionAnchor } from "../../room-model/action-request.ts";
import { isSeatedOn } from "../motion/seated-legs.ts";
import { createBedClimb } from "../transfers/bed-climb.ts";
import { createStepping, readStance, type Stance } from "../transfers/footholds.ts";
import { moveRoot, withoutTrace } from "../transfers/pose-trial.ts";
import type { Director, Tween, TweenClimb } from "./director-state.ts";

type Course = Pick<Tween, "from" | "fromQ" | "to" | "q">;
type Carriage = Pick<Tween, "carry" | "climb">;

/** One turns before one sits down. */
export const turnedBy = (progress: number) => smooth(progress / 0.7);

const standingOn = ({ approach }: ActionAnchor) => approach.y - STANDING_LIFT;

/** The feet of a body that stands here at ease, or sits here. */
export function stanceAt(
  { character, motion }: Director,
  { to, q }: Pick<Course, "to" | "q">,
  floorY: number,
  seat?: { id: string; anchor: ActionAnchor },
): Stance | null {
  return withoutTrace(motion, () => {
    moveRoot(character, to, q);
    motion.prepareTransferStanding();
    if (seat) motion.settle({ ...seat, placement: { status: "supported", position: to } });
    return readStance(character, floorY);
  });
}

function stepAlong(
  director: Director,
  furniture: ActionAnchor,
  course: Course,
  kind: Tween["kind"],
): Carriage {
  const { character, state } = director;
  const id = state.current?.id ?? "idle";
  const isSeat = isSeatedOn(furniture, id);
  const floors = [standingOn(furniture), finiteOr(furniture.floorY, standingOn(furniture))];
  const [fromY, toY] = kind === "enter" ? floors : floors.reverse();
  const from = readStance(character, fromY);
  const seat = isSeat && kind === "enter" ? { id, anchor: furniture } : undefined;
  const to = stanceAt(director, course, toY, seat);
  if (!from || !to) return {};
  const headingAt = (share: number) => yawOf(course.fromQ.clone().slerp(course.q, turnedBy(share)));
  const [entering, leaving] = isSeat
    ? (["sittingDown", "gettingUp"] as const)
    : (["stooping", "standing"] as const);
  const manner = kind === "enter" ? entering : leaving;
  return { carry: createStepping(character, { from, to, headingAt, manner }) };
}

const climbing = (climb: TweenClimb): Carriage => ({
  climb,
  carry(progress) {
    // The ends are the tween's own.
    if (progress < 1) climb.show(MathUtils.lerp(climb.from, climb.to, progress));
  },
});

function climbOver(
  director: Director,
  bed: ActionAnchor,
  { from, fromQ, to, q }: Course,
  kind: Tween["kind"],
): Carriage {
  const { character } = director;
  const [here, there] = [
    { position: from, quaternion: fromQ },
    { position: to, quaternion: q },
  ];
  const [standing, lying, end] = kind === "enter" ? [here, there, 1] : [there, here, 0];
  const floorY = standingOn(bed);
  const flat = stanceAt(director, { to: standing.position, q: standing.quaternion }, floorY);
  const stance = kind === "enter" ? readStance(character, floorY) : flat;
  if (!flat || !stance) return {};
  const show = createBedClimb(character, { standing, lying, stance, flat, bed: bed.nodes });
  return climbing({ show, standing: standing.quaternion, from: 1 - end, to: end });
}

export const carriageFor = (
  director: Director,
  furniture: ActionAnchor,
  course: Course,
  kind: Tween["kind"],
): Carriage =>
  (furniture.category === CATEGORY.bed ? climbOver : stepAlong)(director, furniture, course, kind);

/** Whoever is called back on the way into a bed returns from this share of that way. */
export const climbingBack = (climb: TweenClimb, share: number): Carriage =>
  climbing({ ...climb, from: MathUtils.lerp(climb.from, climb.to, share), to: 0 });
