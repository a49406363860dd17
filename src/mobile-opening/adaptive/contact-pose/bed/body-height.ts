/** The searches for the root's height at which the pelvis rests on the bedding. Metres. */
import type { MeasuredActor } from "../../../../lib/game/character/skin-samples.ts";
import { clamp } from "../../../../lib/numbers.ts";
import { type Diagnostic, unsupported } from "../../../body/pose/verdict.ts";
import type { BodySupport } from "../components.ts";
import { LYING_GAP, MIN_BODY_HITS, raiseRoot } from "./bed-skin.ts";

/** One frame's hold on the root's height. */
export interface HeightSearch {
  actor: Pick<MeasuredActor, "root">;
  /** The height on entry, and how far from it the root may be put. */
  baseY: number;
  budget: { min: number; max: number };
  measure(): BodySupport;
  refresh(): void;
}

export const ANY_OFFSET = Object.freeze({ min: -Infinity, max: Infinity });
export const COUPLED_PASSES = 4;
const PASSES = 3;
const MAX_CORRECTION = 0.14;
const NEAR_ENOUGH = 0.001;

export const offsetOf = ({ actor, baseY }: HeightSearch) => actor.root.position.y - baseY;

const hasBedding = ({ hits, minGap }: BodySupport) =>
  hits >= MIN_BODY_HITS && Number.isFinite(minGap);

const correctionFor = ({ targetGap = LYING_GAP, minGap }: BodySupport) =>
  clamp(targetGap - minGap, -MAX_CORRECTION, MAX_CORRECTION);

export function isSupported(support: BodySupport): boolean {
  const { minGap, minAllowed = -0.004, maxAllowed = 0.045, loadSupported } = support;
  return (
    hasBedding(support) && loadSupported !== false && minGap >= minAllowed && minGap <= maxAllowed
  );
}

/** Whether the root moved. */
export function moveTowardsBedding(search: HeightSearch, support: BodySupport): boolean {
  if (!hasBedding(support)) return false;
  const [offset, { min, max }] = [offsetOf(search), search.budget];
  const move = clamp(offset + correctionFor(support), min, max) - offset;
  if (Math.abs(move) <= 1e-9) return false;
  raiseRoot(search.actor, move);
  search.refresh();
  return true;
}

export function settleHeight(search: HeightSearch): { passes: number; support: BodySupport } {
  for (let passes = 0; ; passes += 1) {
    const support = search.measure();
    const isDone = passes === PASSES || Math.abs(correctionFor(support)) < NEAR_ENOUGH;
    if (isDone || !moveTowardsBedding(search, support)) return { passes, support };
  }
}

/** The legs change the skin that the body rests on, so feet and height are fitted in turn. */
export function settleWithFeet(
  search: HeightSearch,
  fitFeet: () => Diagnostic,
  isCurrent: () => boolean,
) {
  const trace: { pass: number; rootY: number; body: BodySupport; feetStatus: string }[] = [];
  let feetTransfer: Diagnostic | undefined;
  const end = (verdict: Diagnostic) => ({
    ...verdict,
    support: trace.at(-1)?.body,
    feetTransfer,
    trace,
  });
  const changed = unsupported("bed-transfer-coupling-source-changed");
  for (let pass = 0; ; pass += 1) {
    if (!isCurrent()) return end(changed);
    feetTransfer = fitFeet();
    if (feetTransfer.status !== "contact") {
      return end(
        unsupported(feetTransfer.reason ?? "bed-transfer-original-leg-target-unreachable"),
      );
    }
    const body = search.measure();
    trace.push({
      pass,
      rootY: search.actor.root.position.y,
      body,
      feetStatus: feetTransfer.status,
    });
    if (!isCurrent()) return end(changed);
    if (!hasBedding(body)) return end(unsupported("bed-transfer-coupling-body-surface-missing"));
    const hasConverged = body.loadSupported ?? Math.abs(correctionFor(body)) < NEAR_ENOUGH;
    if (!hasConverged && pass + 1 < COUPLED_PASSES && moveTowardsBedding(search, body)) continue;
    if (isSupported(body)) return end({ status: "contact" });
    return end(unsupported("bed-transfer-coupled-body-feet-not-converged"));
  }
}
