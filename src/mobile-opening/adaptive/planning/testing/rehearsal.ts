/** A sample person with a real composer and context, led frame by frame as a director would. */
import { Group, type Vector3 } from "three";
import type { PersonKey } from "../../../../../sample-world/people/roster.ts";
import { updateWorld } from "../../../../lib/game/character/rig-space.ts";
import type { ResidentRoom } from "../../../room-model/resident-room.ts";
import type { MotionFrame } from "../../contact-pose/motion-frame.ts";
import type { PresenceMotion } from "../../contact-pose/motion-types.ts";
import { createPresenceMotion } from "../../contact-pose/presence-motion.ts";
import { FRAME, sampleCharacter } from "../../contact-pose/testing/sample-resident.ts";
import type { ActionAdmission, ActionRequest } from "../action-types.ts";
import type { ReadySample, SampleOptions } from "../execution/execution-types.ts";
import { copyRootPose } from "../execution/root-pose.ts";
import { createPresenceActionContext } from "../presence-action-context.ts";
import type { SolverActor } from "../solver/solver-types.ts";

type Copy = SolverActor & { planningMotion: PresenceMotion };
type Step = Omit<SampleOptions, "frame"> & { frame?: Partial<MotionFrame> };

/** The answer, which must be a ready one. */
export function ready<Answer extends { status: string }>(answer: Answer | null | undefined) {
  if (answer?.status === "ready")
    return answer as Exclude<Answer, { status: "blocked" | "fallback" }>;
  const { reason, detail, progress, firstCollision } = (answer ?? {}) as Record<string, unknown>;
  throw new Error(`Refused: ${JSON.stringify({ reason, detail, progress, firstCollision })}`);
}

export async function openRehearsal(room: ResidentRoom, person?: PersonKey) {
  const character = await sampleCharacter(person);
  const { root } = character;
  new Group().add(root);
  const motion = createPresenceMotion(character);
  root.position.copy(room.home);
  const context = createPresenceActionContext({ character, room, motion });

  /** Every planning actor that the context has made. */
  const copies: Copy[] = [];
  const equip = character.createPlanningAdapters.bind(character);
  character.createPlanningAdapters = (copy) => {
    copies.push(copy as Copy);
    return equip(copy);
  };
  let time = 0;
  let sessions = 0;

  function commit(sample: ReadySample): ReadySample {
    ready(motion.commitPlannedPose(sample.candidate, { context: sample.context }));
    return sample;
  }

  function run(admission: ActionAdmission) {
    const sessionId = sessions++;
    const plan = ready(context.createExecutionPlan(admission, { sessionId }));
    const sample = ({ frame, ...step }: Step = {}) => {
      time += FRAME;
      return context.sampleExecutionPose(plan, {
        sessionId,
        phase: "free",
        sourceRootPose: copyRootPose(root),
        rootPose: copyRootPose(root),
        frame: { dt: FRAME, time, ...frame },
        ...step,
      });
    };
    const show = (step?: Step) => commit(ready(sample(step)));

    /** Returns the last frame of the landing. */
    function land(): ReadySample {
      const { anchor } = plan;
      const begun = context.beginExecutionLanding(plan, { sessionId, anchor, rootPose: root });
      const frames = Math.ceil(ready(begun).duration / FRAME);
      for (let at = 1; ; at++) {
        const shown = show({ phase: "settle", frame: { id: "idle", landingWeight: at / frames } });
        if (at === frames) return shown;
      }
    }

    /** Into the plan's contact, or out of it. */
    function* move(entering: boolean) {
      const anchor = plan.anchor!;
      const transition = {
        from: root.position.clone(),
        fromQ: root.quaternion.clone(),
        to: entering ? motion.targetPosition(anchor, plan.id) : anchor.approach.clone(),
        q: anchor.quaternion!.clone(),
        t: 0,
        entering,
      };
      const timed = context.executionTransitionDuration(plan, {
        sessionId,
        transition,
        rootPose: root,
      });
      const { duration } = ready(timed);
      while (transition.t < duration) {
        transition.t = Math.min(duration, transition.t + FRAME);
        const phase = entering ? "enter" : "exit";
        yield show({ phase, transition, progress: transition.t / duration });
      }
    }
    const release = () => context.releaseExecutionPlan(sessionId);
    return { own: { sessionId }, plan, sample, show, land, move, release };
  }

  return {
    room,
    character,
    root,
    motion,
    context,
    copies,
    commit,
    run,
    begin: (request: ActionRequest) => run(ready(context.resolveRequest(request))),
    now: () => time,
    standAt(point: Vector3, yaw: number) {
      root.position.copy(point);
      root.rotation.set(0, yaw, 0);
      updateWorld(root);
    },
  };
}
