/**
 * The timed way into bed: turn in steps, sit down on the edge, swing the legs in, shuffle to the middle
 * and lie back. The way out is the same backwards, and ends facing away from the bed.
 */
import { MathUtils, Quaternion, Vector3 } from "three";
import type { MeasuredActor } from "../../../../lib/game/character/skin-samples.ts";
import { clamp } from "../../../../lib/numbers.ts";
import { smooth } from "../../../body/pose-curves.ts";
import { flatDistance } from "../../../body/standing.ts";
import type { ContactAnchor } from "../anchors.ts";
import type { BedPosture, SupportFrame, TransitionPath, TransitionPlan } from "../motion-frame.ts";
import { seatCurve } from "../seat-trajectory.ts";
import {
  measurePresenceStandingTurn,
  samplePresenceStandingTurnQuaternion,
} from "../standing/turn-recipe.ts";
import { type BedSitter, type EdgeSit, measureBedEntryPose } from "./bed-entry-pose.ts";

export interface BedTransitionPlan extends TransitionPlan {
  /** The progress values after 0 at which an entry is proved. */
  entryCheckpoints: readonly number[];
  supportAt(progress: number): SupportFrame;
}

/** All of it must fit into the director's history of 512 frames. */
const SECONDS = { sit: 1.4, rest: 0.4, swing: 1.4, shuffle: 0.55, recline: 1.7 };
const CHECKPOINT_SECONDS = 0.35;
/** Shares of sitting down: the head is farthest before the feet, and the hips come down past the edge. */
const NARROW_MOMENTS = [0.385, 0.7];
/** Metres that one shuffle covers, and how many there are at most. */
const [SHUFFLE, MAX_SHUFFLES] = [0.27, 3];
/** Radians that the pelvis rolls back to let the legs come up. */
const ROLL_BACK = 0.4;

const LATERAL = new Vector3(1, 0, 0);
const pitched = (rotation: Quaternion, angle: number) =>
  new Quaternion().setFromAxisAngle(LATERAL, angle).premultiply(rotation);

interface Schedule {
  turnSeconds: number;
  shuffles: number;
  /** From the hip on the edge to the hip in bed; horizontal. */
  travel: Vector3;
}

/** The feet go ahead, then the hips follow; shares of the whole way. */
function shuffled(done: number, shuffles: number) {
  const [whole, part] = [Math.floor(done), done % 1];
  const stepped = clamp(part / 0.5, 0, 1);
  return {
    feet: (whole + smooth(stepped)) / shuffles,
    hips: (whole + smooth((part - 0.35) / 0.65)) / shuffles,
    footLift: Math.sin(Math.PI * stepped) ** 2,
  };
}

/** `seconds` count from standing, on the way out too. */
function momentAt({ turnSeconds, shuffles, travel }: Schedule, seconds: number) {
  const sitting = seconds - turnSeconds;
  const swinging = sitting - SECONDS.sit - SECONDS.rest;
  const shuffling = swinging - SECONDS.swing;
  const reclining = shuffling - shuffles * SECONDS.shuffle;
  const shuffle = shuffled(clamp(shuffling / SECONDS.shuffle, 0, shuffles), shuffles);
  const posture: BedPosture = {
    lowered: clamp(sitting / SECONDS.sit, 0, 1),
    propped: smooth((sitting - 0.7 * SECONDS.sit) / (0.3 * SECONDS.sit + SECONDS.rest)),
    raised: smooth(swinging / (0.55 * SECONDS.swing)),
    swung: smooth((swinging / SECONDS.swing - 0.2) / 0.8),
    landed: smooth((swinging / SECONDS.swing - 0.75) / 0.25),
    feetAhead: travel
      .clone()
      .multiplyScalar(shuffle.feet - shuffle.hips)
      .toArray(),
    footLift: shuffle.footLift,
    reclined: smooth(reclining / SECONDS.recline),
  };
  const seated = swinging <= 0 ? "edge" : "body";
  const phase = turnSeconds && sitting <= 0 ? "turn" : posture.lowered < 1 ? "floor" : seated;
  const turnProgress = turnSeconds ? Math.min(1, seconds / turnSeconds) : 1;
  return { posture, phase, turnProgress, travelled: shuffle.hips };
}

type Place = Pick<EdgeSit, "hip"> & { facing: Quaternion };

/** The hip is the pivot all the way. */
function placeOnWay(
  { posture, travelled }: ReturnType<typeof momentAt>,
  [standing, sitting, lying]: readonly Place[],
): Place {
  const { lowered, raised, swung, reclined } = posture;
  if (lowered < 1) {
    const { travel, lower } = seatCurve(lowered, false);
    const hip = standing.hip.clone().lerp(sitting.hip, travel);
    hip.y = MathUtils.lerp(standing.hip.y, sitting.hip.y, lower);
    return { hip, facing: standing.facing.clone().slerp(sitting.facing, smooth(lowered)) };
  }
  if (reclined === 1) return lying;
  const hip = sitting.hip.clone().lerp(lying.hip, travelled);
  hip.y = MathUtils.lerp(sitting.hip.y, lying.hip.y, reclined);
  const upright = sitting.facing.clone().slerp(pitched(lying.facing, Math.PI / 2), swung);
  const back = MathUtils.lerp(ROLL_BACK * raised, Math.PI / 2, reclined);
  return { hip, facing: pitched(upright, -back) };
}

/** Begins nothing, so that its duration can be read at any time. Null without a place to sit. */
export function createBedTransition(
  character: Pick<MeasuredActor, "root" | "height">,
  contact: BedSitter,
  anchor: ContactAnchor,
  entering: boolean,
  { standingQuaternion = character.root.quaternion } = {},
): BedTransitionPlan | null {
  const sit = measureBedEntryPose(character, contact, anchor);
  if (!sit || !anchor.position || !anchor.quaternion) return null;
  const { root } = character;
  const hipAt = (facing: Quaternion) => contact.hip.clone().applyQuaternion(facing);
  const place = (at: Vector3, facing: Quaternion) => ({ hip: hipAt(facing).add(at), facing });
  const inBed = place(anchor.position, anchor.quaternion).hip;
  const turn = measurePresenceStandingTurn(character, standingQuaternion, sit.sitQ);
  const schedule = {
    turnSeconds: entering ? turn.duration : 0,
    shuffles: clamp(Math.ceil(flatDistance(inBed, sit.hip) / SHUFFLE), 1, MAX_SHUFFLES),
    travel: inBed.sub(sit.hip).setY(0),
  };
  const { sit: sitting, rest, swing, shuffle, recline } = SECONDS;
  const { turnSeconds, shuffles } = schedule;
  const duration = turnSeconds + sitting + rest + swing + shuffles * shuffle + recline;
  const wayIn = (progress: number) => (entering ? progress : 1 - progress);
  const moment = (progress: number) => momentAt(schedule, wayIn(progress) * duration);
  const checkpoints = Math.ceil(duration / CHECKPOINT_SECONDS);
  const regular = Array.from({ length: checkpoints }, (_, at) => (at + 1) / checkpoints);
  const narrow = NARROW_MOMENTS.map((share) => (turnSeconds + share * sitting) / duration);

  function sample({ from, fromQ, to, q }: TransitionPath, progress: number): number {
    const now = moment(progress);
    if (now.phase === "turn") {
      root.position.copy(from);
      root.quaternion.copy(samplePresenceStandingTurnQuaternion(turn, fromQ, now.turnProgress));
      return 0;
    }
    const standing = entering ? place(from, turn.steps ? sit!.sitQ : fromQ) : place(to, sit!.sitQ);
    const lying = entering ? place(to, q) : place(from, fromQ);
    const { hip, facing } = placeOnWay(now, [standing, place(sit!.sitRoot, sit!.sitQ), lying]);
    root.quaternion.copy(facing);
    root.position.subVectors(hip, hipAt(facing));
    return seatCurve(now.posture.lowered, false).lower * (1 - now.posture.raised);
  }

  return {
    duration,
    seatAnchor: anchor,
    entryCheckpoints: [...regular, ...narrow].sort((a, b) => a - b),
    sample,
    supportAt(progress) {
      const { phase: requestedPhase, turnProgress, posture } = moment(progress);
      return Object.freeze({
        schema: "original-bed-support-v1",
        kind: "bed-transfer",
        ...{ requestedPhase, entering, progress, turnProgress, posture },
        finalLying: wayIn(progress) === 1,
      });
    },
  };
}
