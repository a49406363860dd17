/*
 * Builds plants in pots, boxes and vases, each with the truth about where water may land in it. A
 * form draws its sizes from the `Random` it gets, takes the level of the soil from `soilOf`, lays
 * leaves around the middle with `around` and hands its meshes and pot to `plantPiece`, which
 * derives the truth from that same pot. Meshes and pot must therefore be changed together. Nothing
 * is kept between calls, but each draw advances the random source, so adding or reordering draws
 * changes what a seed yields.
 */
import { type Mesh, Vector3 } from "three";
import { between, type Random } from "../../../../../sample-world/random.ts";
import { CATEGORY } from "../../../body/furniture-categories.ts";
import type { Piece, PieceForm, PlantTruth } from "./piece.ts";
import { board, cylinder, foliage, type Leaf, stick, stuffed, turned } from "./solids.ts";

/**
 * Metres. `radius` is the outer one at the rim, since `emptyPot` narrows towards the bottom; a
 * missing `from` counts as 0, the floor.
 */
interface Pot {
  radius: number;
  height: number;
  /** What it stands on. */
  from?: number;
}

const PLANT = ["植物", "plant"] as const;

/**
 * Leaves `from` out, so the pot stands on the floor unless a form adds a height, as `onSaucer`
 * does.
 */
const somePot = (random: Random): Pot => ({
  radius: between(random, 0.11, 0.2),
  height: between(random, 0.2, 0.38),
});

/**
 * The soil ends 12% of the pot's height below the rim: a pot 0.25 high that stands at 0.02 has its
 * soil at 0.24.
 */
const soilOf = ({ height, from = 0 }: Pot) => from + height * 0.88;

/** Wider above than below, and hollow down to a thin floor. */
function emptyPot({ radius: r, height: h, from = 0 }: Pot): Mesh {
  // Pairs of radius and height, from the middle of the underside out, up the outer wall, over the
  // rim and down the inner wall to the floor at 0.02. Reversing the order would turn the surface
  // inside out.
  const mesh = turned([
    [0, 0],
    [r * 0.75, 0],
    [r, h],
    [r * 0.92, h],
    [r * 0.7, 0.02],
    [0, 0.02],
  ]);
  // The profile starts at y = 0, so this shift alone puts the pot on its stand. `soilOf` adds the
  // same `from`; the two have to agree.
  mesh.position.y = from;
  return mesh;
}

/** Its soil is a little higher in the middle. */
function filledPot(pot: Pot): Mesh[] {
  // The edge at 0.9 of the radius ends inside the wall, so no gap shows: in a pot 0.3 high, the
  // wall at soil level reaches from about 0.89 to 0.97 of the radius. The points run inwards, like
  // those of the rim, so that the soil faces up as the rim does.
  const soil = turned([
    [pot.radius * 0.9, 0],
    [pot.radius * 0.4, 0.012],
    [0, 0.015],
  ]);
  soil.position.y = soilOf(pot);
  return [emptyPot(pot), soil];
}

/**
 * Adds category and truth to a form's meshes. `pot` is only measured here, never drawn, so a form
 * may pass one that merely describes its opening. Give `height` where water is to be aimed at
 * something other than `soilOf(pot)`, such as a rim.
 */
function plantPiece(
  form: string,
  parts: readonly Mesh[],
  pot: Pot,
  names: Piece["names"] = PLANT,
  height = soilOf(pot),
): Piece {
  const soil = new Vector3(0, height, 0);
  // The same 0.9 as the edge of the soil in `filledPot`, so water on the rim itself doesn't count.
  const truth: PlantTruth = { kind: "plant", soil, radius: pot.radius * 0.9 };
  return { form, category: CATEGORY.plant, names, parts, truth };
}

/**
 * Radians, about 137.5 degrees: leaves that follow each other never line up, whatever their count.
 */
const GOLDEN_ANGLE = 2.4;

/** Leaves all around: each starts `near` the stem, ends `far` from it, and rises from one height to another. */
const around = (
  count: number,
  leafAt: (share: number) => { near: number; far: number; from: number; to: number; width: number },
): Leaf[] =>
  Array.from({ length: count }, (_, i) => {
    // Runs from 0 for the first leaf to 1 for the last. The `Math.max` keeps a single leaf at 0
    // instead of dividing by zero.
    const { near, far, from, to, width } = leafAt(i / Math.max(1, count - 1));
    const [x, z] = [Math.cos(i * GOLDEN_ANGLE), Math.sin(i * GOLDEN_ANGLE)];
    return {
      from: new Vector3(x * near, from, z * near),
      to: new Vector3(x * far, to, z * far),
      width,
    };
  });

/**
 * The first leaves lie low and wide, the last stand high and close: from 1.1 of `spread` at 0.12
 * above the soil to half of it at 0.62.
 */
const bushy: PieceForm = (random) => {
  const pot = somePot(random);
  const [soil, spread] = [soilOf(pot), between(random, 0.2, 0.4)];
  const leaves = around(40, (share) => ({
    near: 0.02,
    far: spread * (1.1 - share * 0.6),
    from: soil + share * 0.1,
    to: soil + 0.12 + share * 0.5,
    width: 0.07,
  }));
  return plantPiece("bushy leaves", [...filledPot(pot), foliage(leaves)], pot);
};

/** The crown hides all soil and sinks a little into it. */
const boxBall: PieceForm = (random) => {
  const pot = somePot(random);
  // At least 2.1 radii, so the ball is always wider than the pot, whose rim measures 2 across.
  const across = pot.radius * between(random, 2.1, 3);
  const ball = stuffed([across, across, across], [0, soilOf(pot) + across / 2 - 0.04, 0], 2);
  return plantPiece("box ball", [...filledPot(pot), ball], pot, ["黄杨球", "box ball"]);
};

const ballTree: PieceForm = (random) => {
  const pot = somePot(random);
  const [stem, across] = [between(random, 0.4, 0.9), between(random, 0.3, 0.55)];
  const soil = soilOf(pot);
  // Begins 0.02 below the soil and ends 0.05 inside the ball, so that no gap opens at either end.
  const trunk = stick([0, soil - 0.02, 0], [0, soil + stem + 0.05, 0], 0.014);
  const ball = stuffed([across, across, across], [0, soil + stem + across / 2, 0], 2);
  return plantPiece("ball tree", [...filledPot(pot), trunk, ball], pot, ["棒棒糖树", "ball tree"]);
};

const fiddleLeaf: PieceForm = (random) => {
  const pot = somePot(random);
  // `height` counts from the floor, not from the soil. The lowest leaves start 0.3 above the soil
  // and the last at the top of the trunk: with soil at 0.3 and a height of 1.5, from 0.6 to 1.5.
  const [soil, height] = [soilOf(pot), between(random, 1.2, 1.9)];
  const trunk = stick([0, soil - 0.02, 0], [0, height, 0], 0.013);
  const leaves = around(45, (share) => {
    const from = soil + 0.3 + (height - soil - 0.3) * share;
    return { near: 0.02, far: 0.36 - share * 0.12, from, to: from + 0.14, width: 0.2 };
  });
  const parts = [...filledPot(pot), trunk, foliage(leaves)];
  return plantPiece("fiddle-leaf tree", parts, pot, ["琴叶榕", "fiddle-leaf fig"]);
};

const cactus: PieceForm = (random) => {
  const pot = somePot(random);
  const [soil, height] = [soilOf(pot), between(random, 0.25, 0.9)];
  // Half of this is 0.45 to 0.75 of the pot's radius, which leaves a ring of open soil around the
  // body.
  const across = pot.radius * between(random, 0.9, 1.5);
  const body = stuffed([across, height, across], [0, soil + height / 2 - 0.02, 0], 3);
  const arm = stuffed([0.07, 0.2, 0.07], [across / 2 + 0.04, soil + height * 0.6, 0], 3);
  // Only a body taller than 0.5 gets an arm.
  const parts = [...filledPot(pot), body, ...(height > 0.5 ? [arm] : [])];
  return plantPiece("cactus", parts, pot, ["仙人掌", "cactus"]);
};

/** Too high for a watering can. */
const hanging: PieceForm = (random) => {
  const pot = { radius: 0.12, height: 0.15, from: between(random, 1.8, 2) };
  const soil = soilOf(pot);
  // `around` serves here for its end points alone: three cords rise from the wall of the pot and
  // nearly meet 0.4 above the soil. The width of 0 is never read.
  const cords = around(3, () => ({ near: 0.12, far: 0.01, from: soil, to: soil + 0.4, width: 0 }));
  const leaves = around(30, (share) => ({
    near: 0.1,
    far: 0.2,
    from: soil + 0.03,
    to: soil - 0.1 - share * 0.4,
    width: 0.05,
  }));
  const strings = cords.map(({ from, to }) => stick(from.toArray(), to.toArray(), 0.003));
  const parts = [...filledPot(pot), ...strings, foliage(leaves)];
  const truth: PlantTruth = { kind: "plant", radius: 0 };
  // `truth` comes after the spread to replace the one from `plantPiece`; without `soil` it says
  // that the plant can't be watered.
  return { ...plantPiece("hanging plant", parts, pot, ["吊兰", "hanging plant"]), truth };
};

const planterBox: PieceForm = (random) => {
  // Half the length and half the depth of the box, measured to the outside of its walls.
  const [x, z] = [between(random, 0.35, 0.6), between(random, 0.12, 0.18)];
  const height = between(random, 0.25, 0.6);
  // No such pot is drawn. It gives `soilOf` the height, and the truth a circle that the narrow
  // side limits.
  const pot = { radius: z, height };
  const soil = soilOf(pot);
  const walls = [
    ...[-1, 1].map((side) => {
      const middle = side * (x - 0.01);
      return board([middle - 0.01, 0, -z], [middle + 0.01, height, z]);
    }),
    ...[-1, 1].map((side) => {
      const middle = side * (z - 0.01);
      return board([-x, 0, middle - 0.01], [x, height, middle + 0.01]);
    }),
  ];
  const earth = board([-x + 0.02, 0.02, -z + 0.02], [x - 0.02, soil, z - 0.02]);
  const plants = [-0.6, 0, 0.6].map((at) => {
    const tall = between(random, 0.2, 0.5);
    const plant = foliage(
      around(16, (share) => ({
        near: 0.01,
        far: 0.16,
        from: soil,
        to: soil + tall * share,
        width: 0.05,
      })),
    );
    // `around` lays leaves about the origin, so each plant is moved as a whole, to 0.6 of the half
    // length on either side or not at all.
    plant.position.x = at * x;
    return plant;
  });
  const names = ["花箱", "planter"] as const;
  return plantPiece("box with several plants", [...walls, earth, ...plants], pot, names);
};

/** The inner pot stands deep in a wider one. */
const cachepot: PieceForm = (random) => {
  const inner = {
    radius: between(random, 0.09, 0.13),
    height: between(random, 0.17, 0.24),
    from: 0.02,
  };
  // The hollow floor of this pot lies at 0.02, just where the inner one stands, and its rim ends
  // 0.06 above the inner rim. The truth is taken from `inner`, so water in the gap between the two
  // is a miss.
  const outer = { radius: inner.radius * 1.35, height: inner.height + 0.08 };
  const soil = soilOf(inner);
  const leaves = around(24, (share) => ({
    near: 0.02,
    far: 0.2,
    from: soil,
    to: soil + 0.2 + share * 0.3,
    width: 0.06,
  }));
  const parts = [emptyPot(outer), ...filledPot(inner), foliage(leaves)];
  return plantPiece("pot in a wider pot", parts, inner);
};

/** One sees into an empty pot, from whose floor the leaves grow. */
const withoutSoil: PieceForm = (random) => {
  const pot = somePot(random);
  const leaves = around(14, (share) => ({
    near: 0.01,
    far: pot.radius * 0.6 + share * 0.1,
    from: 0.03,
    to: pot.height + 0.2 + share * 0.3,
    width: 0.05,
  }));
  // With no soil to aim at, the truth names the middle of the rim.
  return plantPiece("pot without soil", [emptyPot(pot), foliage(leaves)], pot, PLANT, pot.height);
};

const tallGrass: PieceForm = (random) => {
  const pot = somePot(random);
  const [soil, height] = [soilOf(pot), between(random, 0.6, 1.3)];
  // The square root spreads the roots evenly over the area instead of crowding them in the middle:
  // a quarter of the blades stand within half of the outermost distance. Outer blades are shorter
  // and lean out further.
  const blades = around(120, (share) => ({
    near: pot.radius * 0.8 * Math.sqrt(share),
    far: pot.radius * (0.6 + share),
    from: soil - 0.01,
    to: soil + height * (1 - share * 0.3),
    width: 0.012,
  }));
  return plantPiece("tall grass", [...filledPot(pot), foliage(blades)], pot, ["芦苇", "grass"]);
};

const onStool: PieceForm = (random) => {
  const from = between(random, 0.3, 0.6);
  const pot = { radius: between(random, 0.09, 0.14), height: between(random, 0.14, 0.2), from };
  // The legs spread towards the floor, and their upper ends reach 0.01 into the seat, which is
  // 0.03 thick.
  const legs = [-1, 1].flatMap((x) =>
    [-1, 1].map((z) => stick([x * 0.13, 0, z * 0.13], [x * 0.1, from - 0.02, z * 0.1], 0.012)),
  );
  const soil = soilOf(pot);
  const leaves = around(30, (share) => ({
    near: 0.02,
    far: 0.22,
    from: soil + 0.03,
    to: soil + 0.35 * share - 0.05,
    width: 0.06,
  }));
  const parts = [...legs, cylinder(0.16, from - 0.03, from), ...filledPot(pot), foliage(leaves)];
  return plantPiece("plant on a stool", parts, pot, ["花架绿植", "plant stand"]);
};

/** A wide saucer lies under the pot. */
const onSaucer: PieceForm = (random) => {
  // Lifts the pot 3 mm clear of the saucer's inner floor at 0.012, so that the two surfaces don't
  // coincide.
  const pot = { ...somePot(random), from: 0.015 };
  const saucer = turned([
    [0, 0],
    [pot.radius * 1.1, 0],
    [pot.radius * 1.25, 0.04],
    [pot.radius * 1.2, 0.04],
    [pot.radius * 1.05, 0.012],
    [0, 0.012],
  ]);
  const soil = soilOf(pot);
  // Nearly upright, and tallest in the middle. Even the outermost tip, at 0.8 of the radius plus
  // 0.02, stays within the rim of the smallest pot: 0.108 of 0.11.
  const swords = around(14, (share) => ({
    near: pot.radius * 0.6 * share,
    far: pot.radius * 0.8 * share + 0.02,
    from: soil,
    to: soil + 0.9 - share * 0.4,
    width: 0.06,
  }));
  const names = ["虎尾兰", "snake plant"] as const;
  return plantPiece("pot on a saucer", [saucer, ...filledPot(pot), foliage(swords)], pot, names);
};

/** Shoots hang over the rim on all sides. */
const trailing: PieceForm = (random) => {
  const pot = somePot(random);
  const rim = pot.height;
  // Each shoot starts above the rim and ends 0.06 beyond 1.1 radii, the first level with the rim
  // and the last 0.18 below it.
  const leaves = around(60, (share) => ({
    near: pot.radius * (0.4 + 0.7 * share),
    far: pot.radius * 1.1 + 0.06,
    from: rim + 0.06 - share * 0.03,
    to: rim - share * 0.18,
    width: 0.06,
  }));
  return plantPiece("shoots over the rim", [...filledPot(pot), foliage(leaves)], pot);
};

const palm: PieceForm = (random) => {
  const pot = somePot(random);
  const [soil, height] = [soilOf(pot), between(random, 1, 1.8)];
  // There is no trunk: all fronds rise from one place, the inner ones steep up to `height`, the
  // outer ones to 0.7 of it and as far out as 0.65.
  const fronds = around(14, (share) => ({
    near: 0.02,
    far: 0.25 + 0.4 * share,
    from: soil + 0.1,
    to: height * (1 - 0.3 * share),
    width: 0.18,
  }));
  return plantPiece("palm", [...filledPot(pot), foliage(fronds)], pot, ["散尾葵", "palm"]);
};

const bonsai: PieceForm = (random) => {
  const pot = { radius: between(random, 0.14, 0.2), height: 0.08, from: between(random, 0.4, 0.7) };
  const soil = soilOf(pot);
  const stand = cylinder(0.2, 0, pot.from, 6);
  const trunk = stick([-0.04, soil - 0.01, 0], [0.06, soil + 0.28, 0.02], 0.02);
  // Three flat crowns climb in steps of 0.09; the lowest leaves 0.16 free above the soil.
  const clouds = [-0.13, 0.02, 0.15].map((x, i) =>
    stuffed([0.24, 0.08, 0.2], [x, soil + 0.2 + i * 0.09, 0], 2),
  );
  const parts = [stand, ...filledPot(pot), trunk, ...clouds];
  return plantPiece("bonsai on a stand", parts, pot, ["盆景", "bonsai"]);
};

/** A tall vase whose mouth is narrower than its belly. */
const vase: PieceForm = (random) => {
  const [mouth, height] = [between(random, 0.04, 0.07), between(random, 0.35, 0.6)];
  const glass = turned([
    [0, 0],
    [mouth * 1.6, 0.02],
    [mouth * 2.2, height * 0.4],
    [mouth, height],
    [mouth * 0.85, height],
    [mouth * 2, height * 0.4],
    [0, 0.03],
  ]);
  // The lengths are drawn inside the callback, so each twig gets its own. They start just above
  // the inner floor, at 0.03.
  const twigs = around(9, () => ({
    near: 0.01,
    far: between(random, 0.1, 0.25),
    from: 0.05,
    to: height + between(random, 0.3, 0.6),
    width: 0,
  }));
  const sticks = twigs.map(({ from, to }) => stick(from.toArray(), to.toArray(), 0.004));
  // Once through the mouth, water may land anywhere in the belly.
  const pot = { radius: 2.2 * mouth, height };
  // Water is to be aimed at the mouth, hence `height` in place of a soil level.
  return plantPiece("branches in a vase", [glass, ...sticks], pot, ["花瓶", "vase"], height);
};

/** Its lowest branches hang as low as the rim, far out. */
const conifer: PieceForm = (random) => {
  const pot = somePot(random);
  const [soil, height] = [soilOf(pot), between(random, 1, 1.7)];
  const spread = between(random, 0.3, 0.45);
  const trunk = stick([0, soil - 0.02, 0], [0, height, 0], 0.02);
  // A cone of drooping twigs: each ends 0.08 below its start, and their reach shrinks from 1.05 of
  // `spread` to almost nothing at the top.
  const twigs = around(90, (share) => {
    const from = soil + 0.15 + (height - soil - 0.15) * share;
    return { near: 0.02, far: spread * (1.05 - share), from, to: from - 0.08, width: 0.1 };
  });
  const parts = [...filledPot(pot), trunk, foliage(twigs)];
  return plantPiece("conifer", parts, pot, ["圣诞树", "christmas tree"]);
};

/**
 * The forms aren't exported one by one, so a new one takes effect only once it is listed here.
 */
export const PLANT_FORMS: readonly PieceForm[] = [
  ...[bushy, boxBall, ballTree, fiddleLeaf, cactus, hanging, planterBox, cachepot, withoutSoil],
  ...[tallGrass, onStool, onSaucer, trailing, palm, bonsai, vase, conifer],
];
