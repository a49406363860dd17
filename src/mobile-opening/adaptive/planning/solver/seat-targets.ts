/** Where on a seat a pelvis could rest. */
import { type Box3, Quaternion, Vector3 } from "three";
import { sameItems } from "../../../../lib/same-items.ts";
import { CATEGORY } from "../../../body/furniture-categories.ts";
import { LOAD_NORMAL_Y } from "../../../body/surfaces/furniture-contact-surface.ts";
import {
  enumerateSeatSurfaceLayers,
  type SeatLayer,
} from "../../../body/surfaces/presence-seat-surface-guard.ts";
import type { ContactAnchor } from "../../contact-pose/anchors.ts";
import { DENSE_PASS } from "./entry-passes.ts";
import { bodyMeasures, type EntrySearch, leftOf } from "./entry-search.ts";
import type { Steps } from "./solver-types.ts";

const DEPTHS = [0, 0.05, -0.05, 0.1, -0.1, 0.15, -0.15];
/** Shares of the seat's half width. */
const LATERALS = [1 / 3, -1 / 3, 2 / 3, -2 / 3, 1, -1];
const DENSE_STEP = 0.02;
const DENSE_SAMPLES = 2500;
/** How far a layer may lie from the seat's height, and a face above the cushion; metres. */
const LAYER_TOLERANCE = 0.05;
const COVER_TOLERANCE = 0.006;

interface SupportFacts {
  signature: readonly unknown[];
  /** By the place of the pelvis. */
  layers: Map<string, SeatLayer[]>;
  dense?: Vector3[];
}

const seatSupportCache = new WeakMap<ContactAnchor, SupportFacts>();

/** Those of an earlier search, while seat and body are the same. */
function supportFacts({ source, anchor, character }: EntrySearch): SupportFacts {
  const { seatSurface: surface } = anchor;
  if (!source.seatFrame || !surface?.isCurrent()) return { signature: [], layers: new Map() };
  const measured = character.contactMeasurements;
  const signature = [
    ...[surface, surface.getRevision(), source.surface, anchor.surface, measured],
    ...(anchor.quaternion ?? []),
    ...(measured?.hip ?? []),
    ...Object.values(measured?.seatFootprint ?? {}),
  ];
  const known = seatSupportCache.get(source);
  if (known && sameItems(known.signature, signature)) return known;
  const facts = { signature, layers: new Map() };
  seatSupportCache.set(source, facts);
  return facts;
}

function* grid({ min, max }: Box3, halfWidth: number, halfDepth: number) {
  let left = DENSE_SAMPLES;
  for (let x = min.x + halfWidth; x <= max.x - halfWidth; x += DENSE_STEP) {
    for (let z = min.z + halfDepth; z <= max.z - halfDepth; z += DENSE_STEP) {
      if (left-- === 0) return;
      yield [x, z];
    }
  }
}

/** `forward` and `bounds` are known only of a seat whose frame was measured. */
export function createSeatTargets(search: EntrySearch, forward?: Vector3, bounds?: Box3) {
  const { source, anchor, ledger } = search;
  const { position = anchor.approach, quaternion = new Quaternion(), seatSurface } = anchor;
  const [seatHeight, reference] = [anchor.surface ?? Number.NaN, source.surface ?? Number.NaN];
  const { hip, footprint } = bodyMeasures(search);
  const shift = hip.clone().applyQuaternion(quaternion);
  const facts = supportFacts(search);

  /** Whether a whole pelvis finds an open layer there, near each of the heights. */
  function bears(centre: Vector3, ...heights: number[]): boolean {
    const key = `${centre.x},${centre.z}`;
    const pelvis = { centre, quaternion, ...footprint, reference };
    const layers =
      facts.layers.get(key) ?? enumerateSeatSurfaceLayers(seatSurface, pelvis).candidates;
    facts.layers.set(key, layers);
    return layers.some(
      (layer) =>
        layer.status === "candidate" &&
        heights.every((height) => Math.abs(layer.reference - height) <= LAYER_TOLERANCE),
    );
  }

  const inDepth = (middle: Vector3) =>
    forward ? DEPTHS.map((depth) => middle.clone().addScaledVector(forward, depth)) : [middle];

  function across(left: Vector3, box: Box3): Vector3[] {
    const { min, max } = box;
    const size = box.getSize(new Vector3());
    const extent =
      (Math.abs(left.x) * size.x + Math.abs(left.z) * size.z) / 2 - footprint.halfWidth;
    if (extent <= footprint.halfWidth) return [];
    return LATERALS.flatMap((share) =>
      inDepth(position.clone().addScaledVector(left, extent * share)),
    ).filter(({ x, z }) => x >= min.x && x <= max.x && z >= min.z && z <= max.z);
  }

  function isOpenCushion(x: number, z: number): boolean {
    const near = { reference, maxRise: LAYER_TOLERANCE, minDrop: LAYER_TOLERANCE };
    const cushion = seatSurface?.sample(x, z, { ...near, minNormalY: LOAD_NORMAL_Y });
    const top = cushion && seatSurface?.sample(x, z, { minNormalY: LOAD_NORMAL_Y });
    return Boolean(cushion && top && top.y <= cushion.y + COVER_TOLERANCE);
  }

  function* allOver(box: Box3): Steps<Vector3[]> {
    const targets: Vector3[] = [];
    for (const [x, z] of grid(box, footprint.halfWidth, footprint.halfDepth)) {
      if (isOpenCushion(x, z) && bears(new Vector3(x, seatHeight, z), reference)) {
        targets.push(new Vector3(x - shift.x, position.y, z - shift.z));
      }
      yield { stage: "seat-dense-support" };
    }
    return targets;
  }

  return {
    /** Places of the seated root. Nothing when there is no such pass for this seat. */
    *list(pass: number): Steps<Vector3[] | undefined> {
      if (pass === 0) return inDepth(position.clone());
      if (!forward || !bounds || bounds.isEmpty()) return undefined;
      if (pass !== DENSE_PASS) return across(leftOf(forward), bounds);
      const isOpen = ledger.candidates.some(({ point }) => !ledger.blocked.has(point));
      if (source.category !== CATEGORY.sofa || !isOpen) return undefined;
      facts.dense ??= yield* allOver(bounds);
      return facts.dense;
    },
    supports: (target: Vector3) => bears(target.clone().add(shift), reference, seatHeight),
  };
}
