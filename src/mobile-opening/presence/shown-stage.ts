import type { PresenceContext } from "./presence-context.ts";

const MEMBERS = ["root", "scene", "renderer", "camera", "loadGeneration"] as const;

/** One load of one room on one canvas. Work that was begun on another is dropped. */
export type Stage = Pick<PresenceContext, (typeof MEMBERS)[number]>;

export const sameStage = (one: Stage, other: Stage) =>
  MEMBERS.every((member) => one[member] === other[member]);

export const pageShown = () => document.visibilityState !== "hidden";

export const messageOf = (error: unknown) =>
  (error as Partial<Error> | undefined)?.message ?? String(error);
