/** Whether the right forearm and hand, as they are posed, pass through a leaf or anything else. */
import type { Box3, Mesh, Object3D, SkinnedMesh, Vector3 } from "three";
import { skinnedMeshes } from "../../../../lib/game/character/character-rig.ts";
import { updateWorld } from "../../../../lib/game/character/rig-space.ts";
import { subtreeOf } from "../../../../lib/game/character/skin-samples.ts";
import type { Triple } from "../../../../lib/numbers.ts";
import { locateSkin, type SkinRef, skinOf } from "../../../body/pose/anatomical-sole.ts";
import { weightOnBones } from "../../../body/pose/body-skin.ts";
import { createPresenceStateChannel } from "../../../body/pose/presence-pose-state.ts";
import { type PinnedActor, pinRig } from "../../../body/pose/rig-pins.ts";
import { type Diagnostic, unsupported } from "../../../body/pose/verdict.ts";
import { worldPoint } from "../../../body/two-bone.ts";
import { finish, type GeometryQueries } from "../../../geometry/presence-geometry-runtime.ts";
import type { ContactAnchor } from "../anchors.ts";
import type { PlanningSteps, PlantSkinResult, PlantSkinSafety } from "../components.ts";
import { measureOverlap } from "../proof/skin-overlap.ts";

interface SkinPart {
  mesh: SkinnedMesh;
  bones: Object3D[];
  vertices: number[];
  edges: [number, number][];
}

interface SkinCapture {
  geometry: GeometryQueries;
  revision: number;
  key: string;
  sampled: { part: SkinPart; points: Map<number, Vector3> }[];
  obstacles: { source: object; bounds: Box3; nodes: readonly Mesh[] }[];
}

const OWNED_WEIGHT = 0.5;
const EDGES_A_STEP = 256;
/** One crossing refuses a pose; a few more tell where. */
const MAX_CROSSINGS = 8;

export const skinAllowsContact = (result: Diagnostic | null | undefined) =>
  result?.status === "clear";

function measurePart(mesh: SkinnedMesh, arm: ReadonlySet<Object3D>): SkinPart | [] {
  const weights = weightOnBones(mesh, arm);
  const { index, attributes } = mesh.geometry;
  const corner = (entry: number) => index?.getX(entry) ?? entry;
  const edges = new Map<number, [number, number]>();
  for (let entry = 0; entry < (index ?? attributes.position).count; entry += 1) {
    const [a, b] = [corner(entry), corner(entry % 3 === 2 ? entry - 2 : entry + 1)];
    if (weights[a] < OWNED_WEIGHT || weights[b] < OWNED_WEIGHT) continue;
    edges.set(Math.min(a, b) * weights.length + Math.max(a, b), [a, b]);
  }
  if (!edges.size) return [];
  const vertices = [...new Set([...edges.values()].flat())];
  const joints = vertices.flatMap((vertex) =>
    [0, 1, 2, 3].map((slot) => attributes.skinIndex.getComponent(vertex, slot)),
  );
  const bones = [...new Set(joints)].map((joint) => mesh.skeleton.bones[joint]);
  return { mesh, bones, vertices, edges: [...edges.values()] };
}

/** Skin that crosses no face is inside or outside as a whole, so one point of a part tells which. */
function interiorsOf({ sampled, obstacles }: SkinCapture): Triple[] {
  const isInside = (point: Vector3) =>
    obstacles.some(
      ({ bounds, nodes }) =>
        bounds.containsPoint(point) &&
        measureOverlap(point.toArray(), { nodes, bounds: () => bounds }),
    );
  const probes = sampled.map(({ part, points }) => points.get(part.vertices[0])!);
  return probes.filter(isInside).map((point) => point.toArray());
}

/** Reads only the captured points, never the live pose. */
function* judge(capture: SkinCapture): PlanningSteps<PlantSkinResult> {
  const { geometry, revision } = capture;
  const crossings: Triple[] = [];
  for (const { part, points } of capture.sampled) {
    for (
      let at = 0;
      at < part.edges.length && crossings.length < MAX_CROSSINGS;
      at += EDGES_A_STEP
    ) {
      geometry.batch(() => {
        for (const [a, b] of part.edges.slice(at, at + EDGES_A_STEP)) {
          const from = points.get(a)!;
          if (geometry.rayDistance(from, points.get(b)!) !== null) crossings.push(from.toArray());
        }
      });
      yield { stage: "plant-skin-crossings" };
    }
  }
  if (geometry.getRevision() !== revision) return unsupported("plant-geometry-changed");
  const interiors = crossings.length ? [] : interiorsOf(capture);
  const status = crossings.length || interiors.length ? "crossing" : "clear";
  return { status, crossings, interiors };
}

/** The actor must stand in its neutral pose. */
export function createPlantSkinSafety(character: PinnedActor): PlantSkinSafety {
  const { root, model, bones } = character;
  const arm = subtreeOf(bones.RightForeArm);
  const identity = pinRig(character);
  const joints = Object.values(bones).flatMap((bone) => bone ?? []);
  const readScales = () => joints.map(({ scale }) => scale.clone());
  let parts: SkinPart[] | undefined;
  let scales = readScales();
  let last: { capture: SkinCapture; result: PlantSkinResult } | null = null;

  function capture(anchor: ContactAnchor): SkinCapture | { result: PlantSkinResult } {
    const { poseGeometry: geometry, plantObstacles = [] } = anchor;
    if (!identity()) return { result: unsupported("plant-skin-or-rig-identity-changed") };
    parts ??= skinnedMeshes(model).flatMap((mesh) => measurePart(mesh, arm));
    if (!parts.length) return { result: unsupported("missing-forearm-hand-skin") };
    if (!geometry) return { result: unsupported("missing-current-triangle-ray") };
    updateWorld(root);
    const revision = geometry.getRevision();
    const key = parts
      .flatMap((part) => [part.mesh, ...part.bones].flatMap((node) => node.matrixWorld.elements))
      .join();
    const before = last?.capture;
    if (
      last &&
      before?.geometry === geometry &&
      before.revision === revision &&
      before.key === key
    ) {
      return { result: last.result };
    }
    const sampled = parts.map((part) => {
      const located = locateSkin(part.vertices.map((index) => ({ mesh: part.mesh, index })));
      return { part, points: new Map(part.vertices.map((index, at) => [index, located[at]])) };
    });
    const obstacles = plantObstacles.map((source) => ({
      source,
      bounds: source.bounds.clone(),
      nodes: source.nodes,
    }));
    return { geometry, revision, key, sampled, obstacles };
  }

  function* inspection(taken: ReturnType<typeof capture>): PlanningSteps<PlantSkinResult> {
    if ("result" in taken) return taken.result;
    const result = yield* judge(taken);
    last = { capture: taken, result };
    return result;
  }

  return {
    ...createPresenceStateChannel(
      () => scales,
      (snapshot) => {
        scales = snapshot;
      },
    ),
    identity,
    inspect: (anchor) => finish(inspection(capture(anchor))),
    prepareInspection: (anchor) => inspection(capture(anchor)),
    measureHandTip: (hand, forearm) => farthestSkin(character, hand, forearm),
    recordControlledPoseScales() {
      if (joints.some(({ scale }, at) => !scale.equals(scales[at]))) scales = readScales();
    },
    restoreMeasuredPoseScales() {
      for (const [at, { scale }] of joints.entries()) scale.copy(scales[at]);
    },
  };
}

/** The vertex of the hand that is farthest from the elbow. */
function farthestSkin(character: PinnedActor, hand: string, forearm: string): SkinRef | null {
  const joint = character.bones[forearm];
  if (!joint) return null;
  updateWorld(character.root);
  const elbow = worldPoint(joint);
  const refs = skinOf(character, hand);
  const distances = locateSkin(refs).map((point) => point.distanceTo(elbow));
  return refs[distances.indexOf(Math.max(...distances))] ?? null;
}
