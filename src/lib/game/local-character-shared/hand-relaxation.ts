/** Curls a local character's fingers to suit what its body does, whatever the clips do to them. */
import { Box3, MathUtils, type Object3D, PropertyBinding, Quaternion, Vector3 } from "three";
import type { LocalCharacterKey } from "./local-keys.ts";

type HandSide = "l" | "r";
type Finger = "index" | "middle" | "ring" | "pinky" | "thumb";

interface HandProfile {
  /** `segment` counts from 1 at the palm. */
  boneName(finger: Finger, segment: number, side: HandSide): string;
  strength: number;
  /** The curl of a waving hand; below 0 it is straighter than at rest. */
  open(phase: number): number;
}

const CAPITALISED = { index: "Index", middle: "Mid", ring: "Ring", pinky: "Pinky", thumb: "Thumb" };

const PROFILES: Record<LocalCharacterKey, HandProfile> = {
  "dazoziva-casual": {
    boneName: (finger, segment, side) => `${segment > 1 ? "c_" : ""}${finger}${segment}.${side}`,
    strength: 1.05,
    open: (phase) => 0.12 + 0.02 * Math.sin(4 * Math.PI * phase),
  },
  "nitro-preview": {
    boneName: (finger, segment, side) =>
      `CC_Base_${side.toUpperCase()}_${CAPITALISED[finger]}${segment}`,
    strength: 0.5,
    open: () => -0.55,
  },
};

const FINGERS = [
  ["index", 0.86],
  ["middle", 1],
  ["ring", 1.06],
  ["pinky", 1.12],
] as const;
/** Radians of a full curl, from the palm outwards. */
const FINGER_CURL = [0.36, 0.52, 0.28];
const THUMB_CURL = [0.12, 0.13, 0.08];
/** Straighter fingers don't tell which way they bend. */
const MIN_CURVATURE = 0.015;
const STEADY_CURLS = new Map([
  ["rest", 0],
  ["idle", 0.57],
  ["walk", 0.65],
  ["run", 0.88],
]);

export interface FingerCurlEntry {
  bone: Object3D;
  side: HandSide;
  finger: Finger;
  segment: number;
  base: Quaternion;
  /** In the bone's own frame. */
  axis: Vector3;
  /** Radians of a full curl. */
  amount: number;
}

interface Hand {
  side: HandSide;
  restCurvature: number;
  sign: number;
  wrist: Object3D;
  entries: FingerCurlEntry[];
}

export interface FingerRelaxation {
  entries: readonly FingerCurlEntry[];
  count: number;
  diagnostics: Pick<Hand, "side" | "restCurvature" | "sign">[];
  height: number;
  update(action: string, time?: number, duration?: number): void;
}

const direction = (from: Object3D, to: Object3D) =>
  to.getWorldPosition(new Vector3()).sub(from.getWorldPosition(new Vector3())).normalize();

function findChain(root: Object3D, profile: HandProfile, finger: Finger, side: HandSide) {
  const bones = [1, 2, 3].flatMap((segment) => {
    const name = profile.boneName(finger, segment, side);
    return (
      root.getObjectByName(name) ??
      root.getObjectByName(PropertyBinding.sanitizeNodeName(name)) ??
      []
    );
  });
  return bones.length === 3 ? bones : undefined;
}

function captureHand(root: Object3D, profile: HandProfile, side: HandSide): Hand[] {
  const chains = FINGERS.map(([finger]) => findChain(root, profile, finger, side));
  if (!chains.every((chain) => chain !== undefined)) return [];
  const [[index], [middle], , [pinky]] = chains;
  const radial = direction(pinky, index);
  const restCurvature = chains.reduce(
    (sum, [a, b, c]) => sum + direction(a, b).cross(direction(b, c)).dot(radial),
    0,
  );
  const sign = Math.abs(restCurvature) > MIN_CURVATURE ? Math.sign(restCurvature) : 0;
  const hand: Hand = { side, restCurvature, sign, wrist: middle.parent!, entries: [] };
  if (!sign) return [hand];

  const add = (
    finger: Finger,
    chain: Object3D[],
    worldAxis: Vector3,
    curls: number[],
    factor: number,
  ) => {
    for (const [segment, bone] of chain.entries()) {
      const axis = worldAxis
        .clone()
        .applyQuaternion(bone.getWorldQuaternion(new Quaternion()).invert());
      hand.entries.push({
        bone,
        side,
        finger,
        segment,
        base: bone.quaternion.clone(),
        axis,
        amount: curls[segment] * factor,
      });
    }
  };
  radial.multiplyScalar(sign);
  for (const [at, [finger, factor]] of FINGERS.entries())
    add(finger, chains[at], radial, FINGER_CURL, profile.strength * factor);
  const thumb = findChain(root, profile, "thumb", side);
  if (thumb) {
    const axis = direction(thumb[0], thumb[2]).cross(direction(thumb[0], middle)).normalize();
    add("thumb", thumb, axis, THUMB_CURL, Math.min(1, profile.strength));
  }
  return [hand];
}

function curlOf(action: string, phase: number): number {
  if (action === "dance") return 0.5 + 0.08 * Math.sin(4 * Math.PI * phase);
  if (action === "stretch") return 0.57 - 0.35 * Math.sin(Math.PI * phase) ** 2;
  return STEADY_CURLS.get(action) ?? 0.55;
}

const place = new Vector3();
const turn = new Quaternion();

/** Metres by which a hand is above the other one; 0 when there is no other. */
function raiseOf(hand: Hand, hands: readonly Hand[]): number {
  const other = hands.find((each) => each !== hand) ?? hand;
  return hand.wrist.getWorldPosition(place).y - other.wrist.getWorldPosition(place).y;
}

function curlHand({ entries }: Hand, curl: number, thumbCurl: number): void {
  for (const { bone, finger, base, axis, amount } of entries) {
    turn.setFromAxisAngle(axis, amount * (finger === "thumb" ? thumbCurl : curl));
    bone.quaternion.multiplyQuaternions(base, turn);
  }
}

export function captureHandRelaxation(root: Object3D, key: LocalCharacterKey): FingerRelaxation {
  const profile = PROFILES[key];
  root.updateMatrixWorld(true);
  const height = new Box3().setFromObject(root).getSize(new Vector3()).y;
  const hands = [...captureHand(root, profile, "l"), ...captureHand(root, profile, "r")];
  const entries = hands.flatMap((hand) => hand.entries);
  return {
    entries,
    count: entries.length,
    diagnostics: hands.map(({ side, restCurvature, sign }) => ({ side, restCurvature, sign })),
    height,
    update(action, time = 0, duration = 1) {
      const phase = duration > 0 ? (time % duration) / duration : 0;
      for (const hand of hands) {
        if (action === "wave") {
          const raised = MathUtils.smoothstep(raiseOf(hand, hands) / height, 0.015, 0.08);
          const curl = MathUtils.lerp(0.64, profile.open(phase), raised);
          curlHand(hand, curl, Math.max(0.25, curl));
        } else {
          const curl = curlOf(action, phase);
          curlHand(hand, curl, curl);
        }
      }
    },
  };
}
