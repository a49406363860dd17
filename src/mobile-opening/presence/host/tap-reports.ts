/** How each tap of the visitor's ends, as told in the status attributes. */
import type { GroundRequest } from "../../legacy-human/requests/legacy-ground-requests.ts";
import type { Director } from "../engines/engine.ts";
import { changed, type Host } from "./host.ts";
import type { Resident, ResidentFrame, TapObservation } from "./resident.ts";
import type { PresenceStatus } from "./status.ts";

export const CANNOT_GET_THERE = "那里暂时走不过去";

const REFUSALS = new Map([
  ["relax", "这里暂时坐不下，试试换个座位"],
  ["read", "这里暂时坐不下，试试换个座位"],
  ["sleep", "这里暂时无法躺下"],
]);

/** What the resident says when a piece that was tapped turns out to be of no use. */
export const refusalOf = (id: string) => REFUSALS.get(id) ?? CANNOT_GET_THERE;

const ARRIVAL_M = 0.035;

export interface TapRecord {
  sequence: number;
  x: number;
  y: number;
  target: number[] | null;
}

/** Travels with a floor point that has to be prepared first. */
export interface GroundTap {
  tap: TapRecord;
  groundEvidence?: object;
}

function walkOutcome(
  { token, target }: TapObservation,
  { character }: Resident,
  { actionRequest, actionRejection }: Director,
  frame: ResidentFrame,
): { state: string; reason?: string | null } | undefined {
  const owns = frame.requestToken === token;
  if (actionRequest !== token) return { state: "superseded" };
  if (actionRejection && actionRejection.requestToken === token)
    return { state: "blocked", reason: actionRejection.reason };
  if (owns && frame.blocked) return { state: "blocked", reason: frame.reason };
  if (owns && character.root.position.distanceTo(target) < ARRIVAL_M) return { state: "arrived" };
  return !owns && !frame.moving && frame.phase === "free" ? { state: "stopped" } : undefined;
}

/** Called every frame; tells once how the last tap's walk has ended. */
export function followTap(
  status: PresenceStatus,
  resident: Resident,
  director: Director,
  frame: ResidentFrame,
) {
  const { observation } = resident;
  const outcome = observation && walkOutcome(observation, resident, director, frame);
  if (!outcome) return;
  resident.observation = undefined;
  status.json("presenceTapResult", {
    sequence: observation.sequence,
    state: outcome.state,
    position: resident.character.root.position.toArray(),
    reason: outcome.reason ?? null,
  });
}

/** Only the latest tap is told of. */
export function reportGround(host: Host, request: GroundRequest<GroundTap>) {
  const { status, resident } = host;
  const { tap, groundEvidence = null } = request.metadata ?? {};
  if (!resident || tap?.sequence !== resident.tapSequence) return;
  const { sequence } = tap;
  const { phase, destination, reason = null } = request;
  status.json("presenceGroundPreparation", {
    sequence,
    phase,
    reason,
    wallMs: performance.now() - request.startedAt,
    candidate: request.candidate.toArray(),
    destination: destination?.toArray() ?? null,
  });
  if (phase === "cancelled") status.json("presenceTapResult", { sequence, state: "cancelled" });
  if (phase !== "admitted" && phase !== "rejected") return;
  const accepted = phase === "admitted";
  status.json("presenceLastTap", {
    ...tap,
    target: destination?.toArray() ?? tap.target,
    accepted,
    reason: accepted ? null : reason,
    groundEvidence,
  });
  status.json("presenceTapResult", { sequence, state: accepted ? "pending" : "blocked" });
  resident.observation =
    accepted && destination
      ? { sequence, token: request.requestToken, target: destination.clone() }
      : undefined;
  if (!accepted) host.speech.say(CANNOT_GET_THERE);
  changed(host);
}
