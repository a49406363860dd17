/** A settled body's skin against seat and neighbours: a few hundred points first, then all. */
import type { Mesh } from "three";
import { skinnedMeshes } from "../../../../lib/game/character/character-rig.ts";
import type { SkinVertex } from "../../../body/pose/body-skin.ts";
import { createFurnitureContactSurface } from "../../../body/surfaces/furniture-contact-surface.ts";
import type { EnvelopePoint } from "../../../body/surfaces/seat-envelope.ts";
import {
  evaluateCurvedEnvelopeSteps,
  pointsNear,
  type ScannedSolid,
  SLICE_MS,
  snapshotCompleteCurvedEnvelopeSteps,
} from "./curved-envelope.ts";
import type { CurvedCandidate, Steps } from "./curved-records.ts";
import { influencesOf } from "./lower-leg-sampler.ts";
import type { EnvelopeObservation, SeatLoad } from "./seat-contact-policy.ts";
import { prepareObstacle, refuse, type Trial } from "./trial-state.ts";

type Vertex = EnvelopePoint & Pick<SkinVertex, "meshId" | "index">;

interface ObservedSkin {
  points: readonly Vertex[];
  observation: EnvelopeObservation;
}

export type SeatTest = ReturnType<typeof testSeat> extends Steps<infer Result> ? Result : never;

const COMPLETE = { sliceMs: SLICE_MS, stage: "curved-complete-envelope-triangles" };

/** With a `load`, the skin that bears it is no intersection. An invalid scan is blocked, and null. */
function* testSkin(
  { policy }: Trial,
  { points, observation }: ObservedSkin,
  solid: ScannedSolid,
  { load, ...slices }: { load?: SeatLoad; sliceMs?: number; stage?: string } = {},
) {
  const result = yield* evaluateCurvedEnvelopeSteps(points, solid, {
    ...slices,
    observeIntersection: observation.observe,
    createClassifier: load && (() => policy.classifier(load.samePoseLoadProof)),
  });
  const skinPolicy = observation.result(result);
  const scan = result.status === "invalid" ? null : result;
  const findings = {
    skinPolicy,
    intersections: scan?.intersectionCount,
    maxDepth: scan?.maxDepth,
    worst: scan?.intersections.slice(0, 1),
  };
  return { scan, findings, isSoft: skinPolicy.status === "soft-contact" };
}

export function* testSeat(trial: Trial, { seatSurface }: CurvedCandidate, load: SeatLoad) {
  yield { stage: "curved-envelope-start" };
  const points = trial.body.envelope.snapshot();
  const skin: ObservedSkin = { points, observation: trial.policy.observation(points) };
  return { skin, ...(yield* testSkin(trial, skin, seatSurface, { load })) };
}

/** Nothing for a refused trial. */
export function* clearsNeighbours(
  trial: Trial,
  { bodyObstacles = [] }: CurvedCandidate,
  skin: ObservedSkin,
): Steps<true | undefined> {
  for (const obstacle of bodyObstacles) {
    if (!pointsNear(skin.points, obstacle.bounds()).length) continue;
    yield* prepareObstacle(obstacle);
    const { isSoft, findings } = yield* testSkin(trial, skin, obstacle);
    if (!isSoft) {
      return refuse(trial, "posed-neighbor-skin-penetration", {
        ...findings,
        obstacle: obstacle.key,
      });
    }
  }
  return true;
}

function withInfluences({ body }: Trial, row: Vertex) {
  const mesh = skinnedMeshes(body.character.model).find(({ uuid }) => uuid === row.meshId);
  return { ...row, influences: mesh ? influencesOf(mesh, row.index) : [] };
}

/** Every vertex against every mesh. Nothing for a refused trial. */
export function* testCompleteSkin(trial: Trial, candidate: CurvedCandidate, load: SeatLoad) {
  const { body, policy } = trial;
  const { seatSurface, poseGeometry, bodyObstacles = [] } = candidate;
  const current = () => body.feet.isCurrent() && seatSurface.isCurrent();
  const points = yield* snapshotCompleteCurvedEnvelopeSteps(body.character, { current });
  if ("reason" in points) return refuse(trial, points.reason);
  const skin = { points, observation: policy.observation(points) };
  const tested = new Set<Mesh>();
  const totals = { exactCandidates: 0, intersectionCount: 0, intendedContactCount: 0 };
  let intendedMaxDepth = 0;

  for (const piece of [seatSurface, ...bodyObstacles]) {
    if (!piece.nodes.length) return refuse(trial, "complete-original-envelope-mesh-unavailable");
    const isSeat = piece === seatSurface;
    for (const mesh of piece.nodes.filter((node) => !tested.has(node))) {
      tested.add(mesh);
      const solid = createFurnitureContactSurface({ key: mesh.uuid, nodes: [mesh] }, poseGeometry);
      if (!solid || solid.bounds().isEmpty()) {
        return refuse(trial, "complete-original-envelope-source-unavailable");
      }
      if (!pointsNear(points, solid.bounds()).length) continue;
      yield* prepareObstacle(solid);
      const options = { ...COMPLETE, ...(isSeat && { load }) };
      const { scan, isSoft, findings } = yield* testSkin(trial, skin, solid, options);
      if (!scan || !isSoft) {
        return refuse(trial, "complete-original-seat-skin-penetration", {
          ...findings,
          source: isSeat ? "target" : "neighbor",
          obstacle: piece.key,
          vertices: points.length,
          worst: scan?.intersections.slice(0, 2).map((row) => withInfluences(trial, row)),
        });
      }
      for (const name of Object.keys(totals) as (keyof typeof totals)[]) totals[name] += scan[name];
      intendedMaxDepth = Math.max(intendedMaxDepth, scan.intendedMaxDepth);
    }
  }
  return {
    schema: "all-original-target-and-listed-obstacles-v1",
    skinPolicy: skin.observation.summary(),
    sampleCount: points.length,
    ...totals,
    intendedMaxDepth,
    continuousTrajectory: false,
  };
}
