/** A short way off a line, straight or with one bend. */
import { type PetPoint, pointAhead, segmentGap } from "../ground/ground-step.ts";
import { roamingOffsets } from "../ground/heading-fan.ts";
import { edge, isSpent, type PathState, type PathSteps } from "./path-edges.ts";

type Line = NonNullable<PathState["escapeSegment"]>;

const EXIT_LENGTHS = [0.17, 0.3, 0.47, 0.64];
const BEND_LENGTHS = [0.09, 0.17];

const offsetsOf = (state: PathState) => roamingOffsets(state.nativeFootprint === true);

function* finish(
  state: PathState,
  line: Line,
  point: PetPoint,
  yaw: number,
): PathSteps<PetPoint | null> {
  for (const offset of offsetsOf(state)) {
    const exit = EXIT_LENGTHS.map((length) => pointAhead(point, yaw + offset, length)).find(
      (end) => segmentGap(end, line.from, line.to) >= line.gap,
    );
    if (!exit) continue;
    const arrival = yield* edge(state, point, exit, yaw);
    if (arrival || isSpent(state)) return arrival;
  }
  return null;
}

export function* searchEscape(
  state: PathState,
  line: Line,
  from: PetPoint,
): PathSteps<PetPoint[] | null> {
  const yaw = state.initialYaw ?? 0;
  const straight = yield* finish(state, line, from, yaw);
  if (straight) return [straight];
  for (const offset of offsetsOf(state)) {
    for (const length of offset === 0 ? [...BEND_LENGTHS].reverse() : BEND_LENGTHS) {
      if (isSpent(state)) return null;
      state.expanded += 1;
      const bend = yield* edge(state, from, pointAhead(from, yaw + offset, length), yaw);
      const exit = bend && (yield* finish(state, line, bend, yaw + offset));
      if (bend && exit) return [bend, exit];
    }
  }
  return null;
}
