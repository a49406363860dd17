/** What becomes of a furniture command that has to be prepared, as told in the status attributes. */
import { CATEGORY } from "../../../body/furniture-categories.ts";
import type { LegacyHumanMotion } from "../../../legacy-human/motion/motion-types.ts";
import { publishedPointFallback } from "../../../legacy-human/placement/legacy-published-point-fallback.ts";
import {
  isPointPlacementRoom,
  type PlacementDiagnostics,
} from "../../../legacy-human/placement/placement-types.ts";
import {
  BED_LIFT,
  BODY_INTERSECTS,
} from "../../../legacy-human/placement/validation/bed-contact.ts";
import type { ManualFurnitureRequest } from "../../../legacy-human/requests/request-types.ts";
import type { ResidentRoom } from "../../../room-model/resident-room.ts";
import { changed, type Host } from "../../host/host.ts";
import { rebuildPicker } from "../../host/resident.ts";
import { tellRefusal } from "../../host/tap-reports.ts";
import { legacyResident } from "./legacy-resident.ts";

type Facts = Record<string, unknown>;

const notesOf = (room: ResidentRoom) => (room.diagnostics ?? {}) as Partial<PlacementDiagnostics>;
const pick = (facts: Facts, ...names: string[]) =>
  Object.fromEntries(names.map((name) => [name, facts[name]]));
/** The note, if it is one about this furniture. */
const about = (key: string, note: object | undefined) =>
  (note as Facts | undefined)?.key === key ? (note as Facts) : undefined;
const between = (from: number | null, to: number | null) =>
  from === null || to === null ? null : to - from;

/** The room that judged the pose: a walking room has a private one for that. */
function actionRoomOf({ room, anchor, id, key }: ManualFurnitureRequest, bodyFailed: boolean) {
  const fallback = publishedPointFallback(room);
  const target = anchor ?? (bodyFailed ? fallback?.preparedAnchor(id, key) : null);
  const own = target ? fallback?.roomFor(target, id) : null;
  return { actionRoom: own ?? room, judged: Boolean(own) || !fallback };
}

function bodyContactDetails({ id, key, room }: ManualFurnitureRequest, actionRoom: ResidentRoom) {
  const notes = notesOf(actionRoom);
  const eligibility = about(key, notes.lastBedContactEligibility);
  const proposal = about(key, notes.lastBedContactProposal);
  const attempted = id === "sleep" && eligibility?.id === "sleep";
  return {
    bedPlacement: about(key, notes.lastBedPlacement ?? notesOf(room).lastBedPlacement),
    bedContactAttempt: attempted
      ? { eligibility, proposal: proposal && pick(proposal, "key", "status", "reason") }
      : undefined,
  };
}

/** Told only of the command in force, and only when the lift is what let the resident lie down. */
function bedLift(host: Host, item: ManualFurnitureRequest, actionRoom: ResidentRoom) {
  const resident = legacyResident(host);
  const { room, key } = item;
  const director = resident?.room === room ? resident.director : undefined;
  const inForce = director === item.director && director.actionRequest === item.requestToken;
  const placed = isPointPlacementRoom(room) || actionRoom !== room;
  const live = room.isCurrent?.() && actionRoom.isCurrent?.();
  if (item.contactAt === null || !inForce || !placed || !live) return undefined;
  const { last } = (director.diagnostics.bedContactRetry ?? {}) as { last?: object };
  const retry = about(key, last);
  if (retry?.status !== "contact" || retry.appliedOffsetY !== BED_LIFT) return undefined;
  const fit = director.motion.diagnostics.bedPlacement;
  return {
    bedContactRetry: {
      ...pick(retry, "key", "status", "requestedOffsetY", "appliedOffsetY", "localOffsetY"),
      bodySegment: Array.isArray(retry.bodySegment) ? retry.bodySegment.slice(0, 2) : null,
    },
    bedPlacement:
      fit?.contactOffsetY === BED_LIFT
        ? { ...fit, position: fit.position.toArray(), samples: undefined }
        : undefined,
  };
}

function reportPlacement(host: Host, item: ManualFurnitureRequest, phase: string) {
  const { status } = host;
  const { id, key, room, preparationReason } = item;
  const command = { id, key, preparationSequence: item.preparationToken.sequence };
  const { loadGeneration } = host.options.getContext();
  const subject = { ...command, generation: host.startup.generation, loadGeneration };
  const bodyFailed = phase === "rejected" && preparationReason === BODY_INTERSECTS;
  const { actionRoom, judged } = actionRoomOf(item, bodyFailed);
  const bodyContact =
    bodyFailed && judged ? about(key, notesOf(actionRoom).lastBodyContact) : undefined;
  const failure = phase === "rejected" && {
    reason: preparationReason ?? "legacy-point-preparation-failed",
    stage: item.preparationFailure?.stage ?? "preparation",
    phase: item.preparationFailure?.phase ?? "prepare",
  };
  if (phase === "preparing")
    status.clear("presencePlacementLastBodyContact", "presencePlacementLastFailure");
  if (failure) status.json("presencePlacementLastFailure", { ...subject, ...failure });
  if (bodyContact) {
    const details = bodyContactDetails(item, actionRoom);
    status.json("presencePlacementLastBodyContact", { ...subject, bodyContact, ...details });
  }
  const report = {
    phase,
    ...command,
    movementPolicy: item.movementPolicy ?? null,
    wallMs: performance.now() - item.startedAt,
    targetPreparationMs: between(item.startedAt, item.preparedAt),
    dispatchMs: between(item.preparedAt, item.dispatchedAt),
    contact: item.contactAt !== null,
    geometryPreparation: isPointPlacementRoom(room) ? room.geometryPreparationStatus() : null,
    ...(failure && { reason: failure.reason, stage: failure.stage, failurePhase: failure.phase }),
    bodyContact,
    ...(phase === "prepared" && bedLift(host, item, actionRoom)),
  };
  status.json("presencePlacement", report);
  host.traceStartup(`point-target-${phase}`, { ...report, phase: `point-target-${phase}` });
}

export function onPlacementChange(
  host: Host,
  request: ManualFurnitureRequest | null,
  dropped?: ManualFurnitureRequest,
) {
  const { resident } = host;
  const item = request ?? dropped;
  if (item) reportPlacement(host, item, request?.preparationStatus ?? "cancelled");
  if (resident && (request || resident.manual === dropped)) resident.manual = request ?? undefined;
  tellRefusal(host, request);
  host.furnitureRevision++;
  rebuildPicker(resident);
  host.menu.update();
  changed(host);
}

/** Notes in the room how the last lying body was fitted, for the report of a refusal. */
export function observeLegacyBedPreparation(host: Host, motion: LegacyHumanMotion) {
  const prepare = motion.preparePlacement;
  motion.preparePlacement = (anchor, id) => {
    const result = prepare.call(motion, anchor, id);
    const room = host.resident?.motion === motion ? host.resident.room : undefined;
    if (!room) return result;
    const notes = notesOf(room);
    const lies = id === "sleep" && anchor.category === CATEGORY.bed;
    const fit = lies && result.status === "supported" ? result.bedPlacement : null;
    delete notes.lastBedPlacement;
    if (fit)
      notes.lastBedPlacement = {
        key: String(anchor.key),
        source: fit.source,
        position: fit.position.toArray(),
        correctionY: fit.correctionY,
        sampleCount: fit.samples.length,
        samples: fit.samples.slice(0, 12),
      };
    return result;
  };
}
