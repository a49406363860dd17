/** Bends chest and neck of a lying body until its head rests on the bed's own pillow or mattress. */
import { type Object3D, Quaternion, Vector3 } from "three";
import { worldRotation } from "../../../../lib/game/character/rig-space.ts";
import type { MeasuredActor } from "../../../../lib/game/character/skin-samples.ts";
import { clamp, type Triple } from "../../../../lib/numbers.ts";
import { locateSkin, type SkinRef } from "../../../body/pose/anatomical-sole.ts";
import { unsupported } from "../../../body/pose/verdict.ts";
import { DEFAULT_HEIGHT, UP } from "../../../body/standing.ts";
import type { FurnitureContactSurface } from "../../../body/surfaces/furniture-contact-surface.ts";
import {
  measureContactFootprint,
  type PatchRejection,
} from "../../../body/surfaces/presence-contact-pose.ts";
import { moveBone, setWorldRotation, turnBone, worldPoint } from "../../../body/two-bone.ts";
import type { ContactAnchor } from "../anchors.ts";
import { gapOverBed } from "../bed/bed-skin.ts";
import type { ContactDiagnostic } from "../components.ts";
import type { ContactTransition } from "../motion-frame.ts";
import {
  type BedWork,
  HEAD_MARGIN,
  type HeadFit,
  type HeadSearch,
  MIN_HEAD_HITS,
  maxHeadGap,
  recheckAngle,
  searchAngle,
} from "./head-angle.ts";
import {
  type BasisTransport,
  createHeadSignature,
  type HeadBasis,
  HINGE_SHARE,
  isSameBasis,
} from "./head-memo.ts";
import { measureHeadSupport } from "./head-samples.ts";

type RejectedCore = PatchRejection & { centre: Triple };

export interface BedHeadDiagnostic extends ContactDiagnostic {
  type: "bed";
  /** Metres: how far the pelvis was raised, and the head's least clearance with and without a bend. */
  bodyLift?: number;
  gap?: number;
  before?: number;
  angle?: number;
  samples?: number;
  rejectedSupport?: RejectedCore[];
  support?: { sourceInstance: string; samples: number } | null;
  cache?: "warm" | "refit" | "cold";
  basisTransport?: BasisTransport;
  work?: BedWork;
}

interface BedMemo extends HeadBasis {
  surface: FurnitureContactSurface;
  owner: string;
  angle: number;
  before: number;
  /** Seconds towards the next try at a lower angle. */
  settle: number;
  wasContact: boolean;
}

/** What one lying frame leaves to the next. Its values are replaced, never changed. */
export interface BedHeadState {
  /** Radians. */
  headAngle: number;
  bedMemo: BedMemo | null;
  bedWork: Readonly<BedWork>;
}

export interface BedHeadFrame {
  surface: FurnitureContactSurface;
  anchor: ContactAnchor;
  dt: number;
  transition: ContactTransition | null;
}

interface HeadRig extends MeasuredActor {
  height: number;
  hinge: Object3D;
  head: Object3D;
  samples: readonly SkinRef[];
  signature: ReturnType<typeof createHeadSignature>;
}

/** How far the chest must look up for the body to lie. */
const LYING = 0.65;
const NECK_SHARE = 0.35;
const LEAST_GAP = -0.002;
/** In body heights. */
const [MAX_LIFT, CORE_RADIUS] = [0.025, 0.025];

function ownerKey(transition: ContactTransition | null): string {
  if (!transition) return "contact";
  const { entering, support } = transition;
  return [entering, support?.kind, support?.requestedPhase, Boolean(support?.finalLying)].join();
}

/** Takes the pose as it is for angle 0. At every angle the head keeps its rotation in the world. */
function openSearch(rig: HeadRig, { anchor, dt }: BedHeadFrame, work: BedWork) {
  const { root, bones, hinge, head, samples, height } = rig;
  const [neck, hips] = [bones.Neck === head ? undefined : bones.Neck, bones.Hips];
  const [hingeBasis, headBasis] = [hinge, head].map((at) => worldRotation(at, new Quaternion()));
  const [neckBasis, hipsBasis] = [neck?.quaternion.clone(), hips?.position.clone()];
  const lateral = new Vector3(1, 0, 0).transformDirection(root.matrixWorld);
  const about = (angle: number) => new Quaternion().setFromAxisAngle(lateral, angle);
  const search: HeadSearch = {
    ...{ height, dt, work },
    bend(angle) {
      setWorldRotation(hinge, about(HINGE_SHARE * angle).multiply(hingeBasis));
      if (neck && neckBasis) {
        neck.quaternion.copy(neckBasis);
        turnBone(neck, about(NECK_SHARE * angle));
      }
      setWorldRotation(head, headBasis);
      return { ...gapOverBed(anchor, samples), angle, lift: 0 };
    },
    liftPelvis(fit) {
      const lift = hips ? clamp(HEAD_MARGIN - fit.minGap, 0, MAX_LIFT * height) : 0;
      if (hips && lift > 0) moveBone(hips, UP, lift);
      return { ...fit, ...gapOverBed(anchor, samples), lift };
    },
  };
  function lowerPelvis(): void {
    if (hipsBasis) hips?.position.copy(hipsBasis);
    hips?.updateMatrixWorld(true);
  }
  return { search, hingeBasis, lateral, lowerPelvis };
}

/** A solid patch of bed under the middle of the head's skin, or nearer to its joint. */
function findCore({ head, samples, height }: HeadRig, { surface, anchor }: BedHeadFrame) {
  const skinCentre = locateSkin(samples)
    .reduce((sum, point) => sum.add(point), new Vector3())
    .divideScalar(samples.length);
  const radius = CORE_RADIUS * height;
  const square = { minX: -radius, maxX: radius, minZ: -radius, maxZ: radius };
  const rejectedSupport: RejectedCore[] = [];
  for (const share of [1, 0.5, 0]) {
    const centre = worldPoint(head).lerp(skinCentre, share);
    const diagnostics: RejectedCore = { centre: centre.toArray() };
    const options = {
      reference: anchor.surface,
      minNormalY: 0.72,
      maxDeviation: 0.24,
      diagnostics,
    };
    const patch = measureContactFootprint(surface, centre, new Quaternion(), square, options);
    if (patch) {
      return { support: { sourceInstance: patch.sourceInstance, samples: patch.samples.length } };
    }
    rejectedSupport.push(diagnostics);
  }
  return { rejectedSupport, support: null };
}

function verdictOn({ hits, minGap }: HeadFit, hasCore: boolean, height: number) {
  if (!hasCore) return unsupported("missing-head-core-support");
  return hits >= MIN_HEAD_HITS && minGap >= LEAST_GAP && minGap <= maxHeadGap(height)
    ? { status: "contact" }
    : { status: "unreachable", reason: "head-envelope-outside-contact-band" };
}

function layHead(rig: HeadRig, state: BedHeadState, frame: BedHeadFrame): BedHeadDiagnostic {
  const { surface } = frame;
  const work = { ...state.bedWork, frames: state.bedWork.frames + 1 };
  state.bedWork = work;
  const { search, hingeBasis, lateral, lowerPelvis } = openSearch(rig, frame, work);
  const basis = { signature: rig.signature.read(surface.getRevision()), hingeBasis };
  const owner = ownerKey(frame.transition);
  const { bedMemo } = state;
  const memo = bedMemo?.owner === owner && bedMemo.surface === surface ? bedMemo : null;
  const isUnchanged = memo && isSameBasis(memo, basis);
  const basisTransport = memo && !isUnchanged && rig.signature.transport(memo, basis, lateral);
  const last = basisTransport
    ? { ...memo, angle: basisTransport.proposedAngle }
    : isUnchanged && memo;
  if (basisTransport) work.basisRebases += 1;

  const warm = last ? recheckAngle(search, last) : { fit: null, settle: bedMemo?.settle ?? 0 };
  let { fit } = warm;
  let core = fit && findCore(rig, frame);
  let before = last ? last.before : 0;
  let cache: BedHeadDiagnostic["cache"] = "warm";
  const counts = { samples: rig.samples.length, work };
  if (!fit || !core || (!core.support && memo?.wasContact)) {
    work.cacheMisses += 1;
    work.fullSolves += 1;
    cache = last ? "refit" : "cold";
    lowerPelvis();
    const unbent = search.bend(0);
    if (!unbent.hits) {
      state.bedMemo = null;
      return { type: "bed", ...unsupported("missing-head-envelope-support"), ...counts, cache };
    }
    before = unbent.minGap;
    fit = searchAngle(search, fit?.angle ?? (last ? last.angle : 0));
    core = findCore(rig, frame);
  }
  const { angle, lift: bodyLift, minGap: gap } = fit;
  const verdict = verdictOn(fit, core.support !== null, rig.height);
  const wasContact = verdict.status === "contact";
  state.headAngle = angle;
  state.bedMemo = { ...basis, surface, owner, angle, before, settle: warm.settle, wasContact };
  return {
    type: "bed",
    ...{ bodyLift, ...verdict, gap, before, angle, ...core, cache, ...counts },
    ...(basisTransport && { basisTransport }),
  };
}

/** The actor must stand in its neutral pose. */
export function createBedHeadSupport(character: MeasuredActor) {
  const { root, model, bones, height = DEFAULT_HEIGHT } = character;
  const [hinge, head] = [bones.Spine ?? bones.Spine1, bones.Head];
  const samples = measureHeadSupport(character);
  const signature = hinge && createHeadSignature(root, hinge, samples);
  const rig = signature && head && { root, model, bones, height, hinge, head, samples, signature };
  return {
    /** How many points of the head were measured. */
    samples: samples.length,
    /** Null unless the body lies on its back. */
    solve(state: BedHeadState, frame: BedHeadFrame): BedHeadDiagnostic | null {
      if (!rig || !samples.length) {
        return { type: "bed", ...unsupported("missing-head-contact-structure") };
      }
      const up = new Vector3(0, 0, 1).transformDirection(root.matrixWorld).y;
      if (up >= LYING) return layHead(rig, state, frame);
      state.bedMemo = null;
      return null;
    },
  };
}
