/** Floor that the resident can't walk to until it has been prepared, and what becomes of the tap there. */
import {
  createLegacyGroundRequests,
  type GroundRequest,
  type GroundRequests,
} from "../../../legacy-human/requests/legacy-ground-requests.ts";
import { changed, type Host } from "../../host/host.ts";
import type { TapRecord } from "../../host/tap-reports.ts";
import { CANNOT_GET_THERE } from "../../taps/tap-target.ts";
import { requestHost } from "./legacy-resident.ts";

/** Travels with a floor point that has to be prepared first. */
interface GroundTap {
  tap: TapRecord;
  groundEvidence?: object;
}

export type Ground = GroundRequests<GroundTap>;

/** Only the latest tap is told of. */
function reportGround(host: Host, request: GroundRequest<GroundTap>) {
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

export const createGround = (getHost: () => Host): Ground =>
  createLegacyGroundRequests<GroundTap>({
    ...requestHost(getHost),
    dispatch: (director, request, { tap }) =>
      getHost().routeInputs.run("ground-dispatch", tap.sequence, () => director.dispatch(request)),
    onChange: (request) => reportGround(getHost(), request),
  });
