/** Asking the room about one small piece of a walk. The port is foreign code and may do anything. */
import { Quaternion, Vector3 } from "three";
import { updateWorld } from "../../../lib/game/character/rig-space.ts";
import { isFinitePoint, MAX_DROP, MAX_STEP } from "../../room-model/floor-graph-port.ts";
import type { MovementStepReceipt } from "../../room-model/resident-room.ts";
import { type Director, isOwnerCurrent, SOURCE_UNAVAILABLE } from "./director-state.ts";

export type StepVerdict =
  | { status: "supported"; position: Vector3 }
  | { status: "blocked"; reason: string }
  | { status: "interrupted" };

/** Metres. */
const TOLERANCE = 1e-8;

const blocked = (reason: string) => ({ status: "blocked", reason }) as const;

function judge(answer: unknown, to: Vector3, startY: number): StepVerdict {
  const pending = answer as PromiseLike<unknown> | null | undefined;
  if (typeof pending?.then === "function") {
    pending.then(undefined, () => {});
    return blocked("legacy-movement-inspector-async");
  }
  const receipt = answer as MovementStepReceipt | null | undefined;
  if (receipt?.status !== "supported") {
    const reason = receipt?.reason;
    return blocked(typeof reason === "string" ? reason : "legacy-movement-inspector-empty");
  }
  const position = receipt.position ?? to;
  const rise = position.y - startY;
  const isValid =
    isFinitePoint(position) &&
    position.x === to.x &&
    position.z === to.z &&
    rise <= MAX_STEP + TOLERANCE &&
    rise >= -MAX_DROP - TOLERANCE;
  if (!isValid) return blocked("legacy-movement-step-position-invalid");
  return { status: "supported", position: to.copy(position) };
}

export function createStepInspector(director: Director) {
  const { character, room, state, admitMovementStep } = director;
  const { root } = character;
  const before = {
    position: new Vector3(),
    quaternion: new Quaternion(),
    scale: new Vector3(),
    waypoint: new Vector3(),
  };

  /** Whether the root had been moved. */
  function putRootBack(): boolean {
    const { position, quaternion, scale } = before;
    const isSame =
      root.position.equals(position) &&
      root.quaternion.equals(quaternion) &&
      root.scale.equals(scale);
    if (isSame) return false;
    root.position.copy(position);
    root.quaternion.copy(quaternion);
    root.scale.copy(scale);
    updateWorld(root);
    return true;
  }

  /** An admitted position is written into `to`. */
  return (to: Vector3, waypoint: Vector3, dt: number, remainingBudget: number): StepVerdict => {
    if (!isOwnerCurrent(director)) return blocked(SOURCE_UNAVAILABLE);
    if (typeof admitMovementStep !== "function") {
      return blocked("legacy-movement-inspector-unavailable");
    }
    const { current, desired, request, path } = state;
    const { graph, geometryRoot } = room;
    before.position.copy(root.position);
    before.quaternion.copy(root.quaternion);
    before.scale.copy(root.scale);
    before.waypoint.copy(waypoint);
    const inspection = (state.inspection = { reentered: false });
    let answer: unknown;
    try {
      answer = admitMovementStep({
        character,
        room,
        request: current,
        from: root.position.clone(),
        to: to.clone(),
        waypoint,
        dt,
        remainingBudget,
      });
    } catch {
      answer = blocked("legacy-movement-inspector-failed");
    }
    state.inspection = null;

    const isSameIntent =
      state.current === current && state.desired === desired && state.request === request;
    if (!isSameIntent || state.path !== path) return { status: "interrupted" };
    if (!isOwnerCurrent(director) || room.graph !== graph || room.geometryRoot !== geometryRoot) {
      return blocked(SOURCE_UNAVAILABLE);
    }
    if (putRootBack()) return blocked("legacy-movement-inspector-mutated-root");
    if (inspection.reentered) return blocked("legacy-movement-step-reentrant");
    if (path[0] !== waypoint || !waypoint.equals(before.waypoint)) {
      return blocked("legacy-movement-waypoint-changed");
    }
    try {
      return judge(answer, to, before.position.y);
    } catch {
      return blocked("legacy-movement-inspector-invalid");
    }
  };
}
