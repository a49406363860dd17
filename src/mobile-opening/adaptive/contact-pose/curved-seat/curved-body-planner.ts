/** Seats a body on a seat's real triangles. What it finds is a proposal: the way there is unproved. */
import { Quaternion, Vector3 } from "three";
import { sameItems } from "../../../../lib/same-items.ts";
import { MIXED_SEAT, PELVIS_SEAT } from "../../../body/pose/presence-seat-load-mode.ts";
import { pinBones } from "../../../body/pose/rig-pins.ts";
import { blocked } from "../../../body/pose/verdict.ts";
import { getSeatSurfaceQuery } from "../../../body/surfaces/presence-seat-surface-guard.ts";
import type { ContactAnchor } from "../anchors.ts";
import type { PosedCharacter } from "../motion-types.ts";
import type { SeatedRig } from "../seat/body/seated-pose.ts";
import { type CurvedBody, createCurvedBody } from "./curved-body.ts";
import type {
  CurvedBodyProposal,
  CurvedFit,
  CurvedFitOptions,
  CurvedSeat,
  Steps,
} from "./curved-records.ts";
import { UNQUALIFIED } from "./curved-trial.ts";
import { createOriginalCurvedLowerLegSampler } from "./lower-leg-sampler.ts";
import { nominate } from "./nomination.ts";
import { endCall, OWNER_CHANGED, type PlannerCall, runTrial, timed } from "./planner-call.ts";
import { createPresenceSeatContactPolicy, type SeatContactPolicy } from "./seat-contact-policy.ts";

export type CurvedSeatedBodyPlanner = ReturnType<typeof createCurvedSeatedBodyPlanner>;

interface Planner {
  body: CurvedBody;
  policy: SeatContactPolicy;
  /** The last winner on each of the room's seats, and the question that it answered. */
  curvedPlans: WeakMap<ContactAnchor, { question: readonly unknown[]; spec: CurvedBodyProposal }>;
}

const hasContext = (anchor: ContactAnchor): anchor is CurvedSeat =>
  Boolean(anchor.poseGeometry && anchor.seatSurface && anchor.seatFrame) &&
  Boolean(anchor.position && anchor.quaternion) &&
  Number.isFinite(anchor.floorY);

/** What a fit is measured with; only compared. */
function sourcesOf({ character }: CurvedBody, { seatSurface, poseGeometry }: CurvedSeat) {
  const { root, model, height, contactMeasurements } = character as PosedCharacter;
  return [
    ...[model, model.parent, root.parent, height, contactMeasurements, model.userData.rigRevision],
    ...[seatSurface, seatSurface.getRevision(), poseGeometry, poseGeometry.getRevision()],
  ];
}

function pinOwner(body: CurvedBody, seat: CurvedSeat, current?: () => boolean): () => boolean {
  const { character, nodes, feet } = body;
  const pins = () => [...sourcesOf(body, seat), ...nodes.map(({ parent }) => parent)];
  const rotation = () => character.root.getWorldQuaternion(new Quaternion());
  const scale = () => character.root.getWorldScale(new Vector3());
  const [hasBones, pinned, facing, size] = [pinBones(character), pins(), rotation(), scale()];
  return () =>
    current?.() !== false &&
    hasBones() &&
    feet.isCurrent() &&
    seat.seatSurface.isCurrent() &&
    sameItems(pins(), pinned) &&
    1 - Math.abs(rotation().dot(facing)) < 1e-10 &&
    scale().distanceTo(size) < 1e-10;
}

function openCall({ body, policy }: Planner, seat: CurvedSeat, options: CurvedFitOptions) {
  const current = () => body.feet.isCurrent() && seat.seatSurface.isCurrent();
  const call: PlannerCall = {
    body,
    policy,
    seat,
    isValid: pinOwner(body, seat, options.current),
    lowerLegs: createOriginalCurvedLowerLegSampler(body.character, { current }),
    arrivalFloorFeet: options.arrivalFloorFeet ?? null,
    rejected: [],
    counters: { trials: 0, cpuMs: 0, maxTrialMs: 0, chunks: 0, maxChunkMs: 0 },
    scratch: { visible: body.snapshot(), trial: body.snapshot() },
  };
  return call;
}

const questionOf = ({ body, seat, arrivalFloorFeet }: PlannerCall, id: string) => [
  ...[id, ...seat.position, ...seat.quaternion, JSON.stringify(arrivalFloorFeet?.feet)],
  ...body.character.root.getWorldScale(new Vector3()),
  ...sourcesOf(body, seat),
];

/** Why the seat has no index, or null. */
function* indexSeat(call: PlannerCall): Steps<string | null> {
  const steps = getSeatSurfaceQuery(call.seat.seatSurface)?.prepareSteps({ current: call.isValid });
  while (call.isValid()) {
    if (!steps) return null;
    const { value: step, progress } = timed(call, () => steps.next());
    if (step.done) return step.value.status === "prepared" ? null : step.value.reason;
    yield { ...step.value, ...progress };
  }
  return OWNER_CHANGED;
}

function* tryInTurn(
  call: PlannerCall,
  domain: readonly CurvedBodyProposal[],
  keepWinner: (spec: CurvedBodyProposal) => void,
): Steps<CurvedFit> {
  const { rejected, counters } = call;
  for (const spec of domain) {
    const { result, trialMs } = yield* runTrial(call, spec);
    const newest = rejected.at(-1);
    if (result?.status !== "ready" && newest && spec.material) newest.material = spec.material;
    if (!call.isValid()) return endCall(call, OWNER_CHANGED);
    if (result?.status === "ready") {
      keepWinner(spec);
      return { ...result, rejected, ...counters };
    }
    const outcome = { trialMs, rejection: newest?.reason ?? null, actualPoseRestored: true };
    yield { stage: "curved-body-trial", ...spec, ...counters, ...outcome };
  }
  return blocked("no-current-posed-seat-body-fit", { rejected, ...counters });
}

function* planSteps(
  planner: Planner,
  anchor: ContactAnchor,
  id: string,
  options: CurvedFitOptions = {},
): Steps<CurvedFit & { ms?: number }> {
  if (!hasContext(anchor)) return blocked("missing-current-seated-body-context");
  const started = performance.now();
  const call = openCall(planner, anchor, options);
  const { rejected, counters } = call;
  const [source, question] = [anchor.environmentSource ?? anchor, questionOf(call, id)];
  const known = options.nominateOnly ? undefined : planner.curvedPlans.get(source);
  const given = known && sameItems(known.question, question) ? [known.spec] : options.proposals;
  const failure = yield* indexSeat(call);
  if (failure) return blocked(failure, { rejected });

  const places = given?.length ? given : yield* nominate(call);
  if ("status" in places) return places;
  const modes = given?.length ? [MIXED_SEAT] : [PELVIS_SEAT, MIXED_SEAT];
  const domain = places.flatMap((spec) =>
    spec.supportMode ? [spec] : modes.map((supportMode) => ({ ...spec, supportMode })),
  );
  if (!options.nominateOnly) {
    const keepWinner = (spec: CurvedBodyProposal) =>
      planner.curvedPlans.set(source, { question, spec });
    return { ...(yield* tryInTurn(call, domain, keepWinner)), ms: performance.now() - started };
  }
  if (!call.isValid()) return blocked(OWNER_CHANGED, { rejected });
  const origin = { source: "current-original-curved-source-cloud-v1" };
  const budget = { bodyTrialBudget: domain.length, ...counters };
  return { status: "proposal", ...origin, proposals: domain, ...budget, ...UNQUALIFIED };
}

export function createCurvedSeatedBodyPlanner(rig: SeatedRig) {
  const body = createCurvedBody(rig);
  const policy = createPresenceSeatContactPolicy(body);
  return { planSteps: planSteps.bind(null, { body, policy, curvedPlans: new WeakMap() }) };
}
