/** Trunk and legs as one skin, the tail, and a collar. */
import { Vector3 } from "three";
import {
  ball,
  blend,
  cone,
  ease,
  ellipsoid,
  type Field,
  grown,
  type Knot,
  mirrored,
  mix,
  softMax,
  tube,
  within,
} from "../../figures/fields.ts";
import type { Part } from "../../figures/figure.ts";
import type { Point } from "../../figures/rig.ts";
import { flowingSkin, type Handover } from "../../figures/skin.ts";
import { type Anatomy, type Leg, tailBone } from "../anatomy.ts";
import { BARE } from "../coat/markings.ts";

/** How far a place lies beyond `from`, on the way to `to`. */
function beyond(from: Point | Knot, to: Point | Knot): Field {
  // The direction has length 1, so the result is a true distance along it: zero at `from`,
  // negative behind it.
  const way = new Vector3(to[0] - from[0], to[1] - from[1], to[2] - from[2]).normalize();
  return (x, y, z) => (x - from[0]) * way.x + (y - from[1]) * way.y + (z - from[2]) * way.z;
}

const past =
  (distance: Field, width: number): Field =>
  (x, y, z) =>
    ease(-width, width, distance(x, y, z));

/**
 * A rib cage, a barrel that narrows towards the hips, and a neck that ends inside the head so that
 * no gap shows between the two skins.
 */
function trunkShape({ spine, halfLength, chest, waist, head, neckRoot, onHead }: Anatomy): Field {
  return blend(
    0.4 * chest,
    ellipsoid(
      [0, spine - 0.08 * chest, 0.72 * halfLength],
      [0.98 * chest, 1.1 * chest, 1.3 * chest],
    ),
    cone([0, spine, 0.4 * halfLength, 0.95 * chest], [0, spine + 0.02, -0.92 * halfLength, waist]),
    cone([...neckRoot, 0.76 * chest], [...onHead([0, -0.25, -0.2]), 0.6 * head]),
  );
}

/** A mane round the neck that ends in a point on the chest. */
function ruff({ spine, halfLength, chest, fluff }: Anatomy): Field {
  // Places are given in chest radii from the front end of the spine, so the mane keeps its
  // proportions on a build of any size.
  const at = (x: number, y: number, z: number, radius: number): Knot => [
    x * chest,
    spine + y * chest,
    halfLength + z * chest,
    radius * chest,
  ];
  // More fluff pushes the locks further out and forward.
  const out = 0.16 * fluff;
  const locks = [
    cone(at(0, 0.5, 0.42 + out, 0.72), at(0, -0.85, 0.66 + 0.5 * out, 0.2)),
    cone(at(0.18 + out, 0.75, 0.3 + out, 0.58), at(0.15, -0.3, 0.6 + out, 0.3)),
    cone(at(0.15 + out, 0.95, 0.15, 0.58), at(0.66 + out, 0.2, -0.05, 0.14)),
  ];
  return mirrored(blend(0.12 * chest, ...locks));
}

function legShape({ chest, limb, waist, fluff }: Anatomy, { front, joints }: Leg): Field {
  // The joints run from the top of the leg down, and the fourth belongs to the paw.
  const [top, middle, ankle, [x, y, z]] = joints;
  const radii = front ? [0.5 * chest, 1.22 * limb, limb] : [0.72 * waist, 1.5 * limb, 0.98 * limb];
  const shank = blend(
    0,
    cone([...top, radii[0]!], [...middle, radii[1]!]),
    cone([...middle, radii[1]!], [...ankle, radii[2]!]),
    cone([...ankle, radii[2]!], [x, y + 0.3 * limb, z, 0.95 * limb]),
  );
  // The middle toe reaches furthest: it lies 1.25 limb radii ahead of the joint, the outer two
  // 1.002. The balls dip 0.04 radii below the floor, which `bodyParts` cuts flat.
  const toes = [-0.62, 0, 0.62].map((off) =>
    ball([x + off * limb, 0.5 * limb, z + (1.25 - 0.4 * Math.abs(off)) * limb], 0.54 * limb),
  );
  const paw = blend(
    0.12 * limb,
    ellipsoid([x, 0.6 * limb, z + 0.3 * limb], [1.13 * limb, 0.85 * limb, 1.25 * limb]),
    ...toes,
  );
  const haunch = ellipsoid(
    [x, mix(top[1], middle[1], 0.45), mix(top[2], middle[2], 0.3)],
    [0.58 * waist, 1.1 * waist, (0.82 + 0.12 * fluff) * waist],
  );
  return blend(0.5 * limb, shank, paw, ...(front ? [] : [haunch]));
}

function legHandovers(
  { spine, chest, limb }: Anatomy,
  leg: Leg,
  trunk: Field,
  shape: Field,
): Handover[] {
  const { bones, joints, side, front } = leg;
  // A place goes to a leg as far as four conditions hold together: it is nearer to the leg than to
  // the trunk, on the leg's own side, low enough, and in the right half of the body. The test of
  // the side is needed because `shape` is mirrored and can't tell left from right.
  const share: Field = (x, y, z) =>
    ease(-0.45 * chest, 0.35 * chest, trunk(x, y, z) - shape(x, y, z)) *
    ease(0, 0.25 * chest, side * x) *
    ease(spine + 0.6 * chest, spine - 0.5 * chest, y) *
    ease(0, 0.1, front ? z : -z);
  const below = (index: number, width: number): Handover => {
    const height = joints[index]![1] + (index === 3 ? 0.75 * limb : 0);
    // Passes the skin from the upper bone to the lower one around the joint's height. With a limb
    // radius of 0.04 and an ankle at 0.1, the change runs from 0.132 down to 0.068.
    return [bones[index - 1]!, bones[index]!, (_x, y) => ease(height + width, height - width, y)];
  };
  return [
    ["hips", bones[0], share],
    below(1, 1.2 * limb),
    below(2, 0.8 * limb),
    below(3, 0.45 * limb),
  ];
}

export function bodyParts(anatomy: Anatomy): Part[] {
  const { halfLength, chest, legs, neckRoot, skull, fluff } = anatomy;
  const bare = trunkShape(anatomy);
  const trunk = fluff > 0.5 ? blend(0.16 * chest, bare, ruff(anatomy)) : bare;
  // One leg of each pair is shaped and mirrored, so `legs` must keep a front leg at index 0 and a
  // hind leg at index 2.
  const [fore, hind] = [legs[0]!, legs[2]!].map((leg) => mirrored(legShape(anatomy, leg)));
  // Each place is measured against one pair of legs, the front pair ahead of the middle and the
  // hind pair behind it.
  const whole = blend(0.3 * chest, trunk, (x, y, z) => (z > 0 ? fore! : hind!)(x, y, z));
  // The trunk's handovers form a chain from hips to head, each starting at the bone where the
  // previous one ends.
  const skin = flowingSkin("hips", [
    ...legs.flatMap((leg) => legHandovers(anatomy, leg, trunk, leg.front ? fore! : hind!)),
    ["hips", "spine", (_x, _y, z) => ease(-1.1 * halfLength, 0.1 * halfLength, z)],
    ["spine", "chest", (_x, _y, z) => ease(-0.1 * halfLength, 0.9 * halfLength, z)],
    ["chest", "neck", (x, y, z) => ease(0, 0.9 * chest, beyondNeck(x, y, z))],
    [
      "neck",
      "head",
      (x, y, z) => ease(-1.1 * anatomy.head, -0.3 * anatomy.head, beyondSkull(x, y, z)),
    ],
  ]);
  // The skin's fields above already refer to this constant and the next, so they must not be run
  // before both are set.
  const beyondNeck = beyond(neckRoot, skull);
  const beyondSkull: Field = (x, y, z) => beyondNeck(x, y, z) - beyondNeck(...skull);
  // `-y` is positive under the floor, so the larger of the two removes what the paws have there
  // and leaves flat soles.
  const shape: Field = (x, y, z) => softMax(whole(x, y, z), -y, 0.01);
  const body: Part = {
    material: "body",
    shape,
    skin,
    ramp: BARE,
    cell: 0.0125,
    triangles: 5600,
    shade: 1,
  };
  return [body, tail(anatomy), ...collar(anatomy, trunk, body)];
}

function tail({ tailKnots: knots, fluff }: Anatomy): Part {
  // Locks stand off the outer side of the tail's curve.
  const locks = knots.slice(1, -1).map(([, y, z, radius], index) => {
    // `index` counts from the second knot, so the current knot is `index + 1` and the next is
    // `index + 2`.
    const [, nextY, nextZ] = knots[index + 2]!;
    const [up, ahead] = [nextY - y, nextZ - z];
    // Turning the direction (up, ahead) by a right angle gives (ahead, -up), and dividing by its
    // length leaves an offset of 1.25 radii times the fluff. On a tail that runs straight back
    // `ahead` is negative, so the locks hang down.
    const out = (fluff * 1.25 * radius) / Math.hypot(up, ahead);
    return cone([0, y, z, 0.85 * radius], [0, nextY + out * ahead, nextZ - out * up, 0.012]);
  });
  const handovers = knots.slice(1, -1).map((knot, index): Handover => {
    const along = beyond(knot, knots[index + 2]!);
    return [tailBone(index), tailBone(index + 1), past(along, 0.045)];
  });
  // A tail counts as curled when its last knot is lower than the one before and further forward
  // than the second. It then has no handovers and follows its first bone whole.
  return {
    material: "tail",
    shape: blend(0.012, tube(knots, 12), ...(fluff > 0.5 ? locks : [])),
    // A curled tail is carried as one piece: no plane parts its end from its root.
    skin: flowingSkin(
      tailBone(0),
      knots.at(-1)![1] < knots.at(-2)![1] && knots.at(-1)![2] > knots[1]![2] ? [] : handovers,
    ),
    ramp: BARE,
    cell: 0.009,
    triangles: 700,
    shade: 0.6,
  };
}

function collar(
  { collar: colour, neckRoot, skull, head, chest }: Anatomy,
  trunk: Field,
  { skin }: Part,
): Part[] {
  if (!colour) return [];
  const along = beyond(neckRoot, skull);
  // The strap sits 0.98 head radii short of the skull's middle, measured along the neck.
  const place = along(...skull) - 0.98 * head;
  // Keeps a band 0.034 wide from a trunk thickened by 0.016, so the strap follows the neck and
  // stands off it evenly.
  const strap = within(
    0.008,
    grown(trunk, 0.016),
    (x, y, z) => Math.abs(along(x, y, z) - place) - 0.017,
  );
  const throat = new Vector3(...skull).sub(new Vector3(...neckRoot)).setLength(place);
  // At a right angle to the neck: for a neck that rises forwards this points forwards and down. It
  // must be taken before the neck's root is added, while `throat` is still a direction.
  const forward = new Vector3(0, -throat.z, throat.y).normalize();
  throat.add(new Vector3(...neckRoot));
  // Walks out from inside the neck in small steps until it is 0.02 clear of the trunk, so the tag
  // hangs in front of the strap on a neck of any thickness.
  while (trunk(throat.x, throat.y, throat.z) < 0.02) throat.addScaledVector(forward, 0.003);
  const tag = ellipsoid(
    [0, throat.y - 0.028, throat.z + 0.008],
    [0.16 * chest, 0.16 * chest, 0.011],
  );
  return [
    {
      material: "trim",
      shape: strap,
      cover: grown(trunk, -0.004),
      skin,
      ramp: colour,
      cell: 0.008,
      triangles: 640,
      shade: 0.4,
    },
    {
      material: "trim",
      shape: tag,
      skin,
      ramp: "#f6c850",
      cell: 0.005,
      triangles: 120,
      shade: 0.2,
    },
  ];
}
