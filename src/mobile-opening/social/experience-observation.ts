/** Describes what really happened on screen. Nothing here throws into the action it describes. */
import { type ObservationProperties, observeSocial, socialId } from "./social-observation.ts";

export type SendObservation = (name: string, properties: ObservationProperties) => void;

export const stagedExperienceNames: ReadonlySet<string> = new Set([
  "roam_visit",
  "character_action",
  "space_object_interaction",
  "space_photo",
  "space_recording",
  "space_dance",
]);

const words = (list: string) => list.split(" ");

const TERMINAL_STAGES = words(
  "accepted refused exited saved unsaved stopped canceled failed unconfirmed",
);

export interface Experience {
  /** Each stage is sent at most once, and nothing follows a terminal one. */
  stage(value: string, measured?: ObservationProperties): void;
}

function quietly(send: () => void): void {
  try {
    send();
  } catch {
    // A failed observation is dropped.
  }
}

/** One operation through its stages, of which "requested" is sent at once. */
export function beginExperience(
  name: string,
  fields: ObservationProperties,
  send: SendObservation = observeSocial,
): Experience {
  const operation_id = socialId();
  const sent = new Set<string>();
  let isClosed = !operation_id;
  function stage(value: string, measured: ObservationProperties = {}) {
    if (isClosed || sent.has(value)) return;
    sent.add(value);
    isClosed = TERMINAL_STAGES.includes(value);
    quietly(() => send(name, { ...fields, ...measured, operation_id, stage: value }));
  }
  stage("requested");
  return { stage };
}

export function instantExperience(
  name: string,
  fields: ObservationProperties,
  send: SendObservation = observeSocial,
): void {
  const view_id = socialId();
  if (view_id) quietly(() => send(name, { ...fields, view_id }));
}

// Actions of residents and pets

export interface ObservedAction {
  id?: string;
  kind?: string;
  type?: string;
}

export interface ActionTarget {
  pet?: unknown;
  /** False once the character is no longer the one in front of the visitor. */
  current?(): boolean;
}

function isCurrent(target: ActionTarget): boolean {
  try {
    return target.current?.() !== false;
  } catch {
    return false;
  }
}

const isThenable = (value: unknown): value is PromiseLike<unknown> =>
  typeof (value as PromiseLike<unknown> | undefined)?.then === "function";

/** A copy of the action whose `run` reports how it went; `notRun` ends one that never ran. */
export function traceCharacterAction<
  Action extends ObservedAction & { run(...args: never[]): unknown },
>(action: Action, target: ActionTarget): { wrapped: Action; notRun(stage: string): void } {
  const experience = beginExperience("character_action", {
    surface: "opening",
    target: target.pet ? "pet" : "person",
    action_kind: actionGroup(action),
    action_code: actionCode(action),
  });
  let hasRun = false;

  function finish(value: unknown) {
    if (!isCurrent(target)) experience.stage("canceled");
    else if (typeof value !== "boolean") experience.stage("unconfirmed");
    else experience.stage(value ? "accepted" : "refused");
    return value;
  }
  function fail(error: unknown): never {
    experience.stage("failed");
    throw error;
  }
  function run(...args: never[]) {
    hasRun = true;
    try {
      const result = action.run(...args);
      return isThenable(result) ? Promise.resolve(result).then(finish, fail) : finish(result);
    } catch (error) {
      return fail(error);
    }
  }
  return {
    wrapped: { ...action, run },
    notRun(stage) {
      if (!hasRun) experience.stage(stage);
    },
  };
}

/** Finds the group that lists a word. */
function groups(table: Record<string, string>): (word?: string) => string | undefined {
  const pairs = Object.entries(table).flatMap(([group, list]) =>
    words(list).map((word) => [word, group] as const),
  );
  const byWord = new Map<string | undefined, string>(pairs);
  return (word) => byWord.get(word);
}

const groupOfId = groups({
  dance: "dance",
  greeting: "wave hello heart cheer shy clap",
  posture: "sit sleep lie stand stretch",
  movement: "walk follow run",
});
const groupOfType = groups({ pet_behavior: "behavior", pet_motion: "motion" });
const groupOfKind = groups({ gesture: "signature micro" });
const ACTION_CODES = words(
  "wave heart cheer clap shy hug hold_hands nod shrug follow sit lie sleep stretch dance plant read idle",
);

export function actionGroup({ id, kind, type }: ObservedAction): string {
  if (kind === "dance") return "dance";
  return groupOfId(id) ?? groupOfType(type) ?? groupOfKind(kind) ?? "other";
}

export function actionCode({ id, kind, type }: ObservedAction): string {
  if (kind === "dance") return "dance";
  return ACTION_CODES.find((code) => code === id) ?? groupOfType(type) ?? "other";
}

// Furniture

const OBJECT_CODES = words(
  "inspect sit lie plant glass water kettle bath radio computer tv lamp curtain canvas album",
);
const groupOfObject = groups({
  seat: "sit chair sofa seat",
  bed: "lie sleep bed",
  water: "water kettle sink",
  plant: "plant",
  glass: "glass",
  media: "tv radio computer album speaker screen",
  lighting: "lamp light",
  display: "inspect",
});

export function objectCode(kind: string | undefined): string {
  return OBJECT_CODES.find((code) => code === kind) ?? "other";
}

export function objectGroup(kind: string | undefined): string {
  return groupOfObject(kind) ?? "other";
}

/** For a page inside the roam frame, whose observations leave through its same-origin parent. */
export function sendRoamExperience(name: string, properties: ObservationProperties): void {
  quietly(() => {
    const scene = new URLSearchParams(location.search).get("scene");
    if (window.parent === window || !scene || document.visibilityState !== "visible") return;
    const message = { source: "marquil-roam", type: "experience-observation", scene };
    window.parent.postMessage({ ...message, name, properties }, location.origin);
  });
}
