/** Turns a stance into the turns of bones. Paws stay where they are put, and the floor is solid. */
import { MathUtils, Matrix4, Quaternion, Vector3 } from "three";
import { clamp, mix } from "../../figures/fields.ts";
import { type Point, type Pose, turn } from "../../figures/rig.ts";
import { type Anatomy, type Leg, tailBone } from "../anatomy.ts";
import { lidAngle, MUZZLE_Y } from "../sculpt/head.ts";
import type { Stance } from "./stance.ts";

const { degToRad, radToDeg } = MathUtils;
const sine = (degrees: number) => Math.sin(degToRad(degrees));
const vector = (point: Point) => new Vector3(...point);
/**
 * Multiplies into a new quaternion, so the arguments stay unchanged. Each turn acts within the
 * frame left by those before it.
 */
const chain = (...turns: Quaternion[]) =>
  turns.reduce((all, next) => all.multiply(next), new Quaternion());

/** Bones placed one by one in the figure's space, parents first. */
class Puppet {
  /**
   * Turns are relative to the parent bone, and slides are offsets along the parent's axes.
   */
  readonly pose: Required<Omit<Pose, "shift">> = { turns: {}, slides: {} };
  /**
   * Holds each placed bone in the figure's space. Only the root is there at first, so a bone
   * placed before its parent fails on the lookup.
   */
  private readonly placed = new Map([
    ["root", { at: new Vector3(), rest: new Vector3(), rotation: new Quaternion() }],
  ]);
  private readonly anatomy: Anatomy;

  constructor(anatomy: Anatomy) {
    this.anatomy = anatomy;
  }

  /**
   * A copy, because callers invert and multiply it in place.
   */
  rotation = (bone: string) => this.placed.get(bone)!.rotation.clone();

  /** Where a bone has taken a point of the figure at rest. */
  carried(bone: string, point: Point): Vector3 {
    // With the bone at rest at height 1, now at 1.2 and not turned, a point at rest at height 1.5
    // is carried to 1.7.
    const { at, rest, rotation } = this.placed.get(bone)!;
    return vector(point).sub(rest).applyQuaternion(rotation).add(at);
  }

  /** Without `at`, the bone stays where its parent carries it. */
  place(bone: string, rotation: Quaternion, at?: Vector3) {
    const joint = this.anatomy.skeleton.find(({ name }) => name === bone)!;
    const carried = this.carried(joint.parent!, joint.at);
    const undone = this.rotation(joint.parent!).invert();
    // This must come before the turn is stored: the multiply on the next line changes `undone`
    // itself.
    if (at) this.pose.slides[bone] = at.clone().sub(carried).applyQuaternion(undone).toArray();
    this.pose.turns[bone] = undone.multiply(rotation);
    // `at` and `rotation` are kept without copying, so a caller must not change them afterwards.
    this.placed.set(bone, { at: at ?? carried, rest: vector(joint.at), rotation });
  }
}

function placeTrunk(puppet: Puppet, anatomy: Anatomy, stance: Stance) {
  const { spine, halfLength, chest: girth, waist } = anatomy;
  const {
    x = 0,
    z = 0,
    chest = 0,
    hips = 0,
    lift = 0,
    squash = 0,
    arch = 0,
    bend = 0,
    yaw = 0,
    roll = 0,
  } = stance;
  const { twist = 0 } = stance;
  const onSide = Math.abs(sine(roll + twist));
  // The floor limit for the shoulders. onBelly asks for exactly this height, since spine * (1 +
  // 1.16 * girth / spine - 1) is 1.16 * girth.
  const front = Math.max(1.16 * girth, spine * (1 + chest + lift));
  // The limit for the hips moves from the waist's thickness towards the girth as the hindquarters
  // roll over.
  const rear = Math.max(mix(1.08 * waist, 1.18 * girth, onSide), spine * (1 + hips + lift));
  const half = halfLength * (1 - squash);
  // Two halves sloping at pitch + arch and pitch - arch differ in height by 2 * half * sin(pitch)
  // * cos(arch), if there is no roll. With half 0.5, no arch, rear 1 and front 0.8, the sine is
  // 0.2 and the pitch about 11.5 degrees, nose down. The clamp keeps asin defined when the back is
  // too short for the heights asked.
  const pitch = radToDeg(
    Math.asin(clamp((rear - front) / (2 * half * Math.cos(degToRad(arch))), -0.98, 0.98)),
  );
  // A share of 1 is the front half of the back and -1 the rear half, so bend and arch turn them in
  // opposite ways.
  const curved = (share: number) =>
    chain(turn(0, yaw + share * bend), turn(pitch, 0, roll), turn(share * arch));
  const behind = (from: Vector3, rotation: Quaternion) =>
    new Vector3(0, 0, -half).applyQuaternion(rotation).add(from);
  // The shoulders are the anchor: positions are worked out from here backwards, so a squashed back
  // draws the hips forward.
  const shoulders = new Vector3(x * spine, front, halfLength + z * spine);
  const middle = behind(shoulders, curved(1));
  // Though its position is found last, the hips bone is placed first, because the bones in front
  // depend on it. The twist stays out of the spine.
  puppet.place("hips", chain(curved(-1), turn(0, 0, twist)), behind(middle, curved(-1)));
  puppet.place("spine", curved(1), middle);
  // The chest takes back part of the slope: pitch 20 and arch 10 turn it by -12 degrees.
  puppet.place("chest", chain(curved(1), turn(-0.35 * pitch - 0.5 * arch)), shoulders);
  return pitch;
}

/** Degrees. Visitors look down on a pet, and should see its face. */
const CHIN_UP = 7;

function placeHead(puppet: Puppet, anatomy: Anatomy, stance: Stance, pitch: number) {
  const { head, skull, muzzle, onHead } = anatomy;
  const {
    yaw = 0,
    bend = 0,
    roll = 0,
    nod = 0,
    look = 0,
    tilt = 0,
    jaw = 0,
    tongue = 0,
    lids = 0,
    ears = 0,
    flick = 0,
  } = stance;
  const chin = onHead([0, MUZZLE_Y - 0.3 * muzzle.girth, muzzle.reach]);
  let neck = (stance.neck ?? 0) + 0.25 * pitch;
  // Raising the neck by an arc only approximates the height needed, so neck and head are placed
  // again until they clear the floor, at most 12 times.
  for (let attempt = 0; attempt < 12; attempt++) {
    puppet.place("neck", chain(turn(0, yaw + bend + 0.5 * look, 0.4 * roll), turn(neck)));
    // This rotation is in the figure's space, so the slope of the body does not tip the head.
    puppet.place("head", chain(turn(0, yaw + bend + look, tilt), turn(nod - CHIN_UP)));
    // The deeper of skull and chin counts. A tilted head and an open jaw need more room.
    const sunk = Math.max(
      head * (0.88 + 0.4 * Math.abs(sine(tilt))) - puppet.carried("head", skull).y,
      head * (1.3 * muzzle.girth + 0.008 * jaw) - puppet.carried("head", chin).y,
    );
    if (sunk < 1e-4) break;
    // Depth over the neck's length is an angle in radians: 0.05 over 0.5 raises the neck by about
    // 5.7 degrees.
    neck -= radToDeg(sunk / anatomy.neck);
  }
  // With ears at 40, pricked ears turn by -28, 20 and -18 degrees on the left, hanging ones by 0,
  // 20 and 22.
  const hang = anatomy.ears.kind === "pricked" ? 0 : 1;
  // Ears that hang swing outwards where others are laid back.
  const ear = (side: number, back: number) =>
    turn(-0.7 * back * (1 - hang), side * 0.5 * back, side * back * (hang - 0.45));
  // These turns are already relative to their parents and bypass `place`. Lids are clamped because
  // acts add up: CARESSED and a blink from `alive` reach 2.
  Object.assign(puppet.pose.turns, {
    jaw: turn(anatomy.species === "cat" ? 0.6 * jaw : jaw),
    lids: turn(radToDeg(lidAngle(anatomy)) * clamp(lids)),
    tongue: turn(24 * tongue),
    ear_l: ear(1, ears + flick),
    ear_r: ear(-1, ears),
  });
  puppet.pose.slides.tongue = [0, 0, 1.05 * tongue * head * muzzle.girth];
}

function placeTail(
  puppet: Puppet,
  { tailKnots: knots, fluff }: Anatomy,
  stance: Stance,
  pitch: number,
) {
  const { droop = 0, wrap = 0, wag = 0, yaw = 0, bend = 0 } = stance;
  knots.slice(1).forEach(([, y, z, radius], index) => {
    const [, fromY, fromZ] = knots[index]!;
    // Each tail bone starts where the one before it ends, so the loop must run from root to tip.
    const root = puppet.carried(index > 0 ? tailBone(index - 1) : "hips", [0, fromY, fromZ]);
    // Degrees above straight back; beyond 90 the tail leans over the body.
    const rest =
      MathUtils.euclideanModulo(radToDeg(Math.atan2(y - fromY, fromZ - z)) + 90, 360) - 90;
    // The lowest angle that keeps the tip off the floor. A root at 0.3, a clearance of 0.1 and a
    // length of 0.4 give a sine of -0.5, or -30 degrees; a high root ends at -90, which is no
    // limit.
    const lowest = radToDeg(
      Math.asin(
        clamp((1.1 * radius + 0.025 * fluff - root.y) / Math.hypot(y - fromY, z - fromZ), -1, 1),
      ),
    );
    // A fully hanging tail starts at -45 degrees and flattens by 7 with each bone, unless the
    // floor holds it higher.
    const raised = Math.max(lowest, mix(rest + 0.5 * pitch, -45 + 7 * index, droop));
    const swung = wag * (0.6 + 0.2 * index);
    // The base follows the rear half of the back, hence yaw - bend. A hanging tail swings about
    // the vertical alone; a raised one also leans over.
    const sideways = chain(
      turn(0, yaw - bend - (wrap * index) / 4 - swung * mix(0.5, 1, droop)),
      turn(0, 0, -0.7 * swung * (1 - droop)),
    );
    puppet.place(tailBone(index), chain(sideways, turn(raised - rest)));
  });
}

/** The turn that takes a bone from its direction at rest to `way`, and its x axis to `hinge`. */
function aimed(rest: Vector3, way: Vector3, hinge: Vector3): Quaternion {
  // `across` must be a unit vector at right angles to `along`, or the basis is no pure rotation.
  const frame = (across: Vector3, along: Vector3) => {
    const unit = along.clone().normalize();
    return new Quaternion().setFromRotationMatrix(
      new Matrix4().makeBasis(across, unit, across.clone().cross(unit)),
    );
  };
  return frame(hinge, way).multiply(frame(new Vector3(1, 0, 0), rest).invert());
}

const rollOf = ({ roll = 0, twist = 0 }: Stance, { front }: Leg) => (front ? roll : roll + twist);

function pawTarget(puppet: Puppet, anatomy: Anatomy, stance: Stance, leg: Leg) {
  const { paw, joints } = leg;
  const { spine, limb, muzzle, onHead } = anatomy;
  const { lift = 0, toMouth = 0, toEar = 0 } = stance;
  // Dials that the stance leaves out become 0 through the defaults.
  const [x = 0, y = 0, z = 0, curl = 0] = (["x", "y", "z", "curl"] as const).map(
    (dial) => stance[`${paw}.${dial}`],
  );
  // `lift` is added here as well as in placeTrunk, so paws leave the floor together with the body.
  const target = vector(joints[3]).addScaledVector(new Vector3(x, y + lift, z), spine);
  if (paw === "fl")
    target.lerp(puppet.carried("head", onHead([0.1, -0.95, muzzle.reach + 0.25])), toMouth);
  // Here `y` also moves the goal on the head.
  if (paw === "bl") target.lerp(puppet.carried("head", onHead([1.05, -0.2 + y * 2, -0.6])), toEar);

  // Keeps the paw above the floor. Lowered toes need more room: curl 30 without roll gives 0.7 +
  // 0.55, or 1.25 times `limb`; a negative curl adds nothing.
  target.y = Math.max(
    target.y,
    limb * (0.7 + 1.1 * Math.max(0, sine(curl)) + 0.45 * Math.abs(sine(rollOf(stance, leg)))),
  );
  return { target, curl };
}

/** The share of the spine's height by which a shoulder or hip gives way to a paw out of reach. */
const GIVE = 0.3;

function placeLeg(puppet: Puppet, anatomy: Anatomy, stance: Stance, leg: Leg) {
  const { bones, joints, front, side } = leg;
  const [upper, lower, pastern] = [0, 1, 2].map((at) =>
    vector(joints[at + 1]!).sub(vector(joints[at]!)),
  ) as [Vector3, Vector3, Vector3];
  const [a, b] = [upper.length(), lower.length()];
  const { target, curl } = pawTarget(puppet, anatomy, stance, leg);
  // Pitch is left out, so the legs do not lean with a sloping back.
  const upright = turn(0, stance.yaw ?? 0, rollOf(stance, leg));
  const folded = chain(upright.clone(), turn(stance[`${leg.paw}.fold`] ?? 0));
  // Works back from the paw to the ankle. It changes `target` and `pastern` in place, so neither
  // can be used below.
  const ankle = target.sub(pastern.applyQuaternion(folded));
  const top = puppet.carried(front ? "chest" : "hips", joints[0]);
  const way = ankle.clone().sub(top).normalize();
  // Just short of straight, so that the joint keeps a slight bend and a clear side to bend to.
  const longest = 0.998 * (a + b);
  // With a + b = 1 and the ankle 1.2 away, the top moves 0.202 towards it, if GIVE allows. Beyond
  // that limit the paw falls short of its target.
  top.addScaledVector(way, clamp(top.distanceTo(ankle) - longest, 0, GIVE * anatomy.spine));
  const span = clamp(top.distanceTo(ankle), 0.25 * longest, longest);
  // The law of cosines finds the middle joint: a = b = 0.5 and span 0.8 put it 0.4 along the line
  // and 0.3 out from it.
  const along = (a * a - b * b + span * span) / (2 * span);
  // The sign sends elbows backwards and knees forwards.
  const out = Math.sqrt(Math.max(0, a * a - along * along)) * (front ? 1 : -1);
  // Made square to `way`, as `aimed` requires.
  const hinge = new Vector3(1, 0, 0).applyQuaternion(upright).projectOnPlane(way).normalize();
  // A function, because the loop below turns `hinge` in place and each step needs the new
  // position.
  const middle = () =>
    way.clone().multiplyScalar(along).addScaledVector(hinge.clone().cross(way), out);
  // An elbow that would sink into the floor turns outwards instead.
  for (let step = 0; step < 40 && top.y + middle().y < 1.15 * anatomy.limb; step++)
    hinge.applyAxisAngle(way, side * Math.sign(out) * 0.035);
  // Only the top bone gets a position, which carries the give of the shoulder or hip; the others
  // follow from their parents.
  puppet.place(bones[0], aimed(upper, middle(), hinge), top);
  puppet.place(bones[1], aimed(lower, way.clone().multiplyScalar(span).sub(middle()), hinge));
  puppet.place(bones[2], folded);
  // The paw leaves out `fold`, so a leaning pastern does not tip it.
  puppet.place(bones[3], chain(upright, turn(curl)));
}

/** The pose of a figure that has `scale` metres for each unit of its anatomy. */
export function solve(anatomy: Anatomy, stance: Stance, scale: number): Pose {
  // The order matters: the trunk yields the pitch for head and tail, and the legs come last
  // because a paw may reach for the placed head.
  const puppet = new Puppet(anatomy);
  const pitch = placeTrunk(puppet, anatomy, stance);
  placeHead(puppet, anatomy, stance, pitch);
  placeTail(puppet, anatomy, stance, pitch);
  for (const leg of anatomy.legs) placeLeg(puppet, anatomy, stance, leg);
  const { turns, slides } = puppet.pose;
  // Slides are lengths and need the scale; turns hold at every size.
  for (const [bone, slide] of Object.entries(slides))
    slides[bone] = vector(slide).multiplyScalar(scale).toArray();
  return { turns, slides };
}
