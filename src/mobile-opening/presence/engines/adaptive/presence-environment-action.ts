/** Walks the resident up to a thing, turns it that way, and has its finger do what the thing does. */
import type { Object3D, Quaternion, Vector3 } from "three";
import type { Character } from "../../../../lib/game/character/character.ts";
import type { PresenceMotion } from "../../../adaptive/contact-pose/motion-types.ts";
import { roomFloor } from "../../../adaptive/contact-pose/room-floor.ts";
import type { RoutineDirector } from "../../../adaptive/routine/director-types.ts";
import { smooth } from "../../../body/pose-curves.ts";
import { flatDistance } from "../../../body/standing.ts";
import type { ResidentRoom } from "../../../room-model/resident-room.ts";
import type {
  EnvironmentActionState,
  EnvironmentEffect,
} from "../../commands/environment-effect.ts";
import type { ResidentFrame } from "../engine-parts.ts";
import {
  armsOf,
  createReachArm,
  type ReachArm,
  type ReachPlan,
  type ReachRoom,
} from "./reach-arm.ts";

export interface ReachSessionOptions {
  character: Character;
  room: Pick<ResidentRoom, "graph" | "actionGeometry" | "floorY" | "furniture">;
  director: Pick<RoutineDirector, "actionRequest" | "command" | "commandInPlace">;
  motion: Pick<PresenceMotion, "planStandingStop">;
  effect: EnvironmentEffect;
  getContext(): { root?: Object3D };
  onChange?(state: EnvironmentActionState): void;
}

interface ReachFrame {
  dt: number;
  state: Pick<ResidentFrame, "requestToken" | "phase" | "moving">;
  active?: boolean;
}

/** Seconds. */
const TIMES = {
  longestStep: 0.25,
  timeout: 35,
  stand: 0.65,
  turn: 0.25,
  reach: 0.8,
  touch: 0.96,
  recover: 0.65,
};
const PLANNING_SLICE_MS = 4;
const ARRIVAL_M = 0.045;
const TOUCH_M = 0.025;
const FACING_RAD = 0.025;
const LABEL = "靠近台灯";

/** A step answers the reason why the session ends, or nothing. */
type Failure = string | undefined;

export class EnvironmentReachSession {
  readonly #options: ReachSessionOptions;
  readonly #room: ReachRoom;
  readonly #arm: ReachArm;
  readonly #root: Object3D | undefined;
  readonly #revision: number;
  #state: EnvironmentActionState = {
    phase: "exit",
    done: false,
    committed: false,
    reason: null,
    handError: null,
    maxSliceMs: 0,
  };
  #token: object | null;
  #age = 0;
  #phaseTime = 0;
  #planning?: Iterator<unknown, ReachPlan | undefined>;
  #plan?: ReachPlan;
  #attempted = false;
  /** Where the thing was touched; it may move away afterwards. */
  #touched?: Vector3;
  /** The director's pose under the reach. */
  #beneath: [Object3D, Quaternion][] = [];

  constructor(options: ReachSessionOptions, room: ReachRoom) {
    this.#options = options;
    this.#room = room;
    this.#arm = createReachArm(options.character);
    this.#root = options.getContext().root;
    this.#revision = room.actionGeometry.getRevision();
    this.#token = options.director.actionRequest;
  }

  snapshot(): EnvironmentActionState {
    return this.#state;
  }

  /** Takes the reach off again: the director must find the pose that it proved. */
  beforeTick(): void {
    for (const [bone, rotation] of this.#beneath.splice(0)) bone.quaternion.copy(rotation);
  }

  /** After the director's tick. */
  update(frame: ReachFrame): EnvironmentActionState {
    if (this.#state.done) return this.#state;
    try {
      const failure = this.#lost(frame) ?? this.#advance(frame);
      if (failure) this.cancel(failure);
    } catch {
      this.cancel("action-error");
    }
    return this.#state;
  }

  cancel(reason: string): void {
    this.#end("cancelled", reason);
  }

  #end(phase: "complete" | "cancelled", reason: string | null): undefined {
    if (this.#state.done) return;
    this.beforeTick();
    this.#options.character.syncAppearance();
    this.#enter(phase, { done: true, reason });
  }

  #enter(
    phase: EnvironmentActionState["phase"],
    more?: Partial<EnvironmentActionState>,
  ): undefined {
    this.#state = { ...this.#state, ...more, phase };
    this.#phaseTime = 0;
    this.#options.onChange?.(this.#state);
  }

  #lost({ dt, active = true }: ReachFrame): Failure {
    const { getContext, director, effect } = this.#options;
    if (!active || getContext().root !== this.#root) return "room-or-visibility-changed";
    if (director.actionRequest !== this.#token) return "request-replaced";
    if (this.#room.actionGeometry.getRevision() !== this.#revision) return "geometry-changed";
    if (!this.#touched && !effect.current()) return "effect-changed";
    if (!(dt >= 0 && dt <= TIMES.longestStep)) return "time-discontinuity";
    this.#age += dt;
    this.#phaseTime += dt;
    return this.#age > TIMES.timeout ? "action-timeout" : undefined;
  }

  #advance({ dt, state }: ReachFrame): Failure {
    // A queued command may still be getting the resident off its furniture.
    if (state.requestToken !== this.#token) return undefined;
    const { phase } = this.#state;
    const plan = this.#plan;
    const isStill = state.phase === "free" && !state.moving;
    if (phase === "exit") return isStill ? this.#beginPlanning() : undefined;
    if (!plan) return this.#search();
    if (phase === "approach") return isStill ? this.#arrive(plan) : undefined;
    if (phase === "stand")
      return isStill && this.#phaseTime >= TIMES.stand ? this.#enter("turn") : undefined;
    if (!isStill) return "routine-interrupted";
    if (phase === "turn") return this.#turn(plan, dt);
    const contact = this.#touched ?? this.#options.effect.target()?.point;
    if (!contact) return "target-unavailable";
    return phase === "reach" ? this.#reach(plan, contact) : this.#recover(plan, contact);
  }

  #standing(point: Vector3, facing: Quaternion) {
    const { motion, room } = this.#options;
    return motion.planStandingStop(roomFloor(room), point, facing);
  }

  #beginPlanning(): Failure {
    const target = this.#options.effect.target();
    if (!target) return "target-unavailable";
    const canStand = ({ point, q }: ReachPlan) => this.#standing(point, q).status === "ready";
    this.#planning = this.#arm.plan(this.#room, target.point, canStand);
    return this.#enter("planning");
  }

  #search(): Failure {
    const begun = performance.now();
    const step = () => this.#room.actionGeometry.batch(() => this.#planning?.next());
    let result = step();
    while (result && !result.done && performance.now() - begun < PLANNING_SLICE_MS) result = step();
    const maxSliceMs = Math.max(this.#state.maxSliceMs, performance.now() - begun);
    this.#state = { ...this.#state, maxSliceMs };
    if (!result?.done) return undefined;
    this.#plan = result.value;
    if (!this.#plan) return "no-safe-reach";
    const walk = { id: "walk", label: LABEL, destination: this.#plan.point.clone() };
    return this.#options.director.command(walk) ? this.#follow("approach") : "route-refused";
  }

  #follow(phase: "approach" | "stand"): undefined {
    this.#token = this.#options.director.actionRequest;
    this.#enter(phase);
  }

  #arrive({ point }: ReachPlan): Failure {
    const { character, director } = this.#options;
    if (flatDistance(character.root.position, point) > ARRIVAL_M) return "arrival-mismatch";
    return director.commandInPlace("idle", "站稳点灯") ? this.#follow("stand") : "stand-refused";
  }

  #turn({ q }: ReachPlan, dt: number): Failure {
    const { position, quaternion } = this.#options.character.root;
    const before = quaternion.clone();
    quaternion.slerp(q, 1 - Math.exp(-12 * dt));
    const { status, reason } = this.#standing(position, quaternion);
    const slipped = status !== "ready";
    if (slipped || !this.#arm.isClear(this.#room.actionGeometry)) {
      quaternion.copy(before);
      return slipped ? (reason ?? "sole-floor") : "turn-obstructed";
    }
    const faces = quaternion.angleTo(q) < FACING_RAD && this.#phaseTime >= TIMES.turn;
    return faces ? this.#enter("reach") : undefined;
  }

  #pose(plan: ReachPlan, contact: Vector3, weight: number): number {
    this.beforeTick();
    this.#beneath = this.#arm.bonesOf(plan.arm).map((bone) => [bone, bone.quaternion.clone()]);
    const handError = this.#arm.pose(plan, contact, weight);
    this.#options.character.syncAppearance();
    return handError;
  }

  #reach(plan: ReachPlan, contact: Vector3): Failure {
    const handError = this.#pose(plan, contact, smooth(this.#phaseTime / TIMES.reach));
    if (!this.#arm.isClear(this.#room.actionGeometry, plan.arm)) return "reach-obstructed";
    if (this.#phaseTime < TIMES.touch) return undefined;
    this.#state = { ...this.#state, handError };
    if (handError > TOUCH_M) return "hand-not-in-contact";
    if (this.#attempted) return "already-attempted";
    this.#attempted = true;
    try {
      if (this.#options.effect.commit() !== true) return "effect-refused";
    } catch {
      return "effect-error";
    }
    this.#touched = contact.clone();
    this.#state = { ...this.#state, committed: true };
    return this.#state.done ? undefined : this.#enter("recover");
  }

  #recover(plan: ReachPlan, contact: Vector3): Failure {
    if (this.#phaseTime >= TIMES.recover) return this.#end("complete", null);
    this.#pose(plan, contact, 1 - smooth(this.#phaseTime / TIMES.recover));
    return undefined;
  }
}

/** Nothing when the resident has no arm or no floor, or can't be brought to stand. */
export function createEnvironmentReachSession(options: ReachSessionOptions) {
  const {
    character,
    director,
    effect,
    room: { graph, actionGeometry },
  } = options;
  if (!graph || !actionGeometry || !armsOf(character).length || !effect.current()) return undefined;
  if (!director.commandInPlace("idle", LABEL)) return undefined;
  return new EnvironmentReachSession(options, { graph, actionGeometry });
}
