/*
 * Builds things to sit on, each with the truth about where one can sit and which way one may look.
 * A form draws its sizes, makes meshes from them and passes both to `seatPiece`, which turns
 * width, depth and top of the seat into the cushion that the judge reads. `sofaParts` and
 * `chairParts` make the common shapes around a seat centred at the origin, with the backrest
 * behind -depth / 2. Sizes that a form draws and then replaces still advance the random source, so
 * leaving out such a draw changes whatever the same seed yields afterwards.
 */
import { Box3, type Mesh, Vector3 } from "three";
import { between, pick, type Random } from "../../../../../sample-world/random.ts";
import { CATEGORY } from "../../../body/furniture-categories.ts";
import type { Piece, PieceForm } from "./piece.ts";
import { ball, board, padding, turned } from "./upholstery.ts";

/**
 * These directions go into the truth of many pieces as the same objects, so clone one before
 * turning it.
 */
const AHEAD = new Vector3(0, 0, 1);
const BACK = new Vector3(0, 0, -1);
/**
 * As seen by a sitter who looks ahead, towards +z: the left hand is then at +x.
 */
const [LEFT, RIGHT] = [new Vector3(1, 0, 0), new Vector3(-1, 0, 0)];
/**
 * Every 22.5 degrees, for seats without a back. `applyAxisAngle` changes the vector it is called
 * on, hence the clone.
 */
const ALL_ROUND = Array.from({ length: 16 }, (_, step) =>
  AHEAD.clone().applyAxisAngle(new Vector3(0, 1, 0), (step * Math.PI) / 8),
);

/** Whatever bears a sitter lies this near to the highest point of the seat. */
const HOLLOW = 0.1;

/**
 * What a form hands to `seatPiece`. Without `fronts` one looks ahead; an empty list is something
 * else and means that nobody can sit here.
 */
interface SeatPlan {
  form: string;
  names: readonly [string, string];
  category?: string;
  /**
   * In the piece's own frame, with the front towards +z.
   */
  parts: readonly Mesh[];
  /** Width and depth of what can be sat on, and the height of its top. */
  seat: { width: number; depth: number; top: number; x?: number; z?: number };
  fronts?: readonly Vector3[];
  companions?: readonly Piece[];
}

/**
 * Replaces the measures of the seat by the truth and passes the rest of the plan on. The defaults
 * apply only to missing values, so an empty `fronts` from `chairAtTable` is kept. Forms may pass a
 * whole size as `seat`, since further fields such as `arm` are ignored.
 */
function seatPiece({
  seat,
  fronts = [AHEAD],
  category = CATEGORY.chair,
  ...piece
}: SeatPlan): Piece {
  const { width, depth, top, x = 0, z = 0 } = seat;
  // Puts the upper face of the box exactly at `top`: a seat 0.45 high gives a cushion from 0.35 to
  // 0.45.
  const middle = new Vector3(x, top - HOLLOW / 2, z);
  const cushion = new Box3().setFromCenterAndSize(middle, new Vector3(width, HOLLOW, depth));
  return { ...piece, category, truth: { kind: "seat", cushion, fronts } };
}

/** Four legs below the corners of a seat. */
const legs = (width: number, depth: number, height: number, z = 0): Mesh[] =>
  [-1, 1].flatMap((side) =>
    [-1, 1].map((end) =>
      board([0.04, height, 0.04], 0, {
        x: side * (width / 2 - 0.03),
        z: z + end * (depth / 2 - 0.03),
      }),
    ),
  );

/**
 * `width` is that of the seat alone, as the arms are added outside it. An `arm` of 0 means no
 * arms.
 */
interface SofaSize {
  width: number;
  /** From the front to the backrest. */
  depth: number;
  top: number;
  arm: number;
  back: number;
}

/** A sofa whose seat is centred at the origin. */
function sofaParts({ width, depth, top, arm, back }: SofaSize): Mesh[] {
  const base = 0.22;
  // The frame reaches 0.22 behind the seat to carry the backrest, so its middle lies at -0.11: for
  // a depth of 0.6 it runs from z = 0.3 to -0.52.
  const whole = depth + 0.22;
  return [
    board([width + 2 * arm, base - 0.06, whole], 0.06, { z: -0.11 }),
    padding([width, top - base, depth], base),
    padding([width, back, 0.2], base, { z: -depth / 2 - 0.1, lean: 0.14 }),
    ...(arm ? [-1, 1] : []).map((side) =>
      padding([arm, top - base + 0.18, whole], base, { x: (side * (width + arm)) / 2, z: -0.11 }),
    ),
  ];
}

/**
 * One sofa in three, on average, gets no arms. `depth` is left to the caller because it is what
 * sets the forms of sofa apart.
 */
const sofaSize = (random: Random, depth: readonly [number, number]): SofaSize => ({
  width: between(random, 1.2, 2.4),
  depth: between(random, ...depth),
  top: between(random, 0.36, 0.48),
  arm: pick(random, [0, 0.08, 0.2]),
  back: between(random, 0.5, 0.75),
});

const sofa =
  (form: string, depth: readonly [number, number]): PieceForm =>
  (random) => {
    // The range of the depth is fixed when the list of forms is made, the sizes anew for each
    // piece.
    const size = sofaSize(random, depth);
    const parts = sofaParts(size);
    const names = ["布艺沙发", "Sofa"] as const;
    return seatPiece({ form, names, category: CATEGORY.sofa, parts, seat: size });
  };

/** Loose pillows stand along the back, so that less of the seat is left. */
const sofaWithPillows: PieceForm = (random) => {
  const size = sofaSize(random, [0.62, 0.75]);
  // One pillow for each full 0.55 of width: two on a sofa of 1.2, four on one of 2.4. The row is
  // centred, so three stand at -0.55, 0 and 0.55.
  const count = Math.floor(size.width / 0.55);
  const pillows = Array.from({ length: count }, (_, at) =>
    padding([0.48, 0.42, 0.14], size.top - 0.02, {
      x: (at - (count - 1) / 2) * 0.55,
      z: -size.depth / 2 + 0.12,
      lean: 0.2,
      crown: 0,
    }),
  );
  return seatPiece({
    form: "sofa with pillows",
    names: ["三人位沙发", "Couch with cushions"],
    category: CATEGORY.sofa,
    parts: [...sofaParts(size), ...pillows],
    seat: size,
  });
};

/** The long end lies at one side, ahead of the rest. With a rest at its side it is a corner sofa. */
const longSofa =
  (form: string, hasSideRest: boolean): PieceForm =>
  (random) => {
    // Without arms, as the long end and the rest lie flush with the sides of the seat, where an
    // arm would be in their way.
    const size = { ...sofaSize(random, [0.55, 0.7]), width: between(random, 1.8, 2.6), arm: 0 };
    const side = pick(random, [-1, 1]);
    const [width, depth] = [0.8, between(random, 0.7, 1.1)];
    // Flush with the end of the sofa on the chosen side, and beginning where the seat's front
    // ends: with depths of 0.6 and 0.9, the long end runs from z = 0.3 to 1.2.
    const x = (side * (size.width - width)) / 2;
    const z = (size.depth + depth) / 2;
    // Runs from the backrest to the tip of the long end; half its thickness, 0.09, puts its inner
    // face at the edge of the seat.
    const rest = padding([0.18, size.back, size.depth + depth], 0.22, {
      x: side * (size.width / 2 + 0.09),
      z: depth / 2,
    });
    // One cushion encloses the seat and the long end together, hence the added depth and the shift
    // by half of it. With a rest at the side, a sitter may also lean against that and look away
    // from it: a rest at -x gives `LEFT`, which is +x.
    return seatPiece({
      form,
      names: hasSideRest ? ["转角沙发", "Corner sofa"] : ["贵妃沙发", "Sofa with chaise"],
      category: CATEGORY.sofa,
      parts: [
        ...sofaParts(size),
        board([width, 0.16, depth], 0.06, { x, z }),
        padding([width, size.top - 0.22, depth], 0.22, { x, z }),
        ...(hasSideRest ? [rest] : []),
      ],
      seat: { ...size, depth: size.depth + depth, z: depth / 2 },
      fronts: hasSideRest ? [AHEAD, side < 0 ? LEFT : RIGHT] : [AHEAD],
    });
  };

/** A long narrow couch with a raised end at -z; one sits along it or at its side. */
const chaiseLongue: PieceForm = (random) => {
  // The seat is far deeper than wide, so besides looking along it one may sit across it, to either
  // side.
  const [width, depth, top] = [between(random, 0.6, 0.75), between(random, 1.3, 1.6), 0.4];
  return seatPiece({
    form: "chaise longue",
    names: ["贵妃椅", "Chaise longue"],
    category: CATEGORY.sofa,
    parts: [
      ...legs(width, depth, 0.2),
      padding([width, top - 0.2, depth], 0.2),
      padding([width, 0.6, 0.14], 0.2, { z: -depth / 2 - 0.05, lean: 0.4 }),
    ],
    seat: { width, depth, top },
    fronts: [AHEAD, LEFT, RIGHT],
  });
};

const armchair: PieceForm = (random) => {
  const size = { ...sofaSize(random, [0.48, 0.65]), width: between(random, 0.48, 0.62) };
  // Drawn apart from `sofaSize`, whose arm may be 0, so that an armchair always has arms. Only the
  // meshes need it; the truth reads nothing of arms.
  const arm = between(random, 0.08, 0.18);
  const parts = sofaParts({ ...size, arm });
  return seatPiece({ form: "armchair", names: ["单人沙发", "Armchair"], parts, seat: size });
};

/** Its back goes round to the front at one height. */
const tubChair: PieceForm = (random) => {
  const radius = between(random, 0.3, 0.36);
  const [top, rise] = [between(random, 0.4, 0.46), between(random, 0.24, 0.4)];
  // Nine upright panels on an arc from about -103 to 103 degrees, where 0 is straight behind the
  // sitter. They stand some 0.15 apart but are 0.3 wide, so they overlap into a closed shell that
  // is open in front.
  const shell = Array.from({ length: 9 }, (_, at) => {
    const angle = ((at - 4) * Math.PI) / 7;
    const panel = padding([0.3, top + rise - 0.15, 0.08], 0.15);
    panel.position.x = Math.sin(angle) * radius;
    panel.position.z = -Math.cos(angle) * radius;
    // The opposite sign of the angle turns the flat side of each panel towards the middle.
    panel.rotation.y = -angle;
    return panel;
  });
  // The seat's box ends 0.05 inside the circle of the panels, just clear of their inner faces at
  // 0.04.
  return seatPiece({
    form: "tub chair",
    names: ["圈椅", "Tub chair"],
    parts: [turned(radius, top - 0.15, 0.15), turned(0.2, 0.15, 0), ...shell],
    seat: { width: 2 * radius - 0.1, depth: 2 * radius - 0.1, top },
  });
};

/**
 * Metres; `top` is the upper face of the seat, above the floor.
 */
interface ChairSize {
  width: number;
  depth: number;
  top: number;
  /** How far the rest rises above the seat. */
  back: number;
}

const chairSize = (random: Random): ChairSize => ({
  width: between(random, 0.38, 0.5),
  depth: between(random, 0.38, 0.46),
  top: between(random, 0.42, 0.48),
  back: between(random, 0.3, 0.55),
});

/**
 * Half the thickness behind the seat, so that before it leans the front face stands right at the
 * rear edge and takes nothing from the depth.
 */
const restOf = ({ width, depth, top, back }: ChairSize, lean = 0.12) =>
  board([width, back, 0.03], top, { z: -depth / 2 - 0.015, lean });

/**
 * The rest has to stay last: `rockingChair` cuts off the last part to put in one that leans more.
 */
const chairParts = (size: ChairSize): Mesh[] => [
  ...legs(size.width, size.depth, size.top - 0.03),
  board([size.width, 0.03, size.depth], size.top - 0.03),
  restOf(size),
];

const diningChair: PieceForm = (random) => {
  const size = chairSize(random);
  const parts = chairParts(size);
  return seatPiece({ form: "dining chair", names: ["餐椅", "Dining chair"], parts, seat: size });
};

const slattedChair: PieceForm = (random) => {
  const size = chairSize(random);
  // Six slats at equal steps around the middle. For a depth of 0.42 they lie 0.07 apart and, being
  // 0.055 deep, leave gaps of 0.015.
  const slats = Array.from({ length: 6 }, (_, at) =>
    board([size.width, 0.02, 0.055], size.top - 0.02, { z: ((at - 2.5) * size.depth) / 6 }),
  );
  const rails = [0.1, 0.22, 0.34].map((above) =>
    board([size.width, 0.06, 0.02], size.top + above, { z: -size.depth / 2 }),
  );
  const posts = [-1, 1].map((side) =>
    board([0.04, 0.42, 0.04], size.top, { x: (side * size.width) / 2, z: -size.depth / 2 }),
  );
  return seatPiece({
    form: "slatted garden chair",
    names: ["户外木椅", "Garden chair"],
    parts: [...legs(size.width, size.depth, size.top - 0.02), ...slats, ...rails, ...posts],
    seat: size,
  });
};

/** A sitter's belly and back need this much between a table's edge and the backrest. */
const SITTER_DEPTH = 0.22;

/**
 * `edge` is the z of the side nearest to the chair and `height` that of the table's upper face.
 * The table stays in the chair's frame, so both are turned and moved as one.
 */
function tableAt(edge: number, height: number): Piece {
  const [width, depth] = [1.4, 0.8];
  const z = edge + depth / 2;
  return {
    form: "table",
    category: CATEGORY.table,
    names: ["餐桌", "Dining table"],
    parts: [board([width, 0.035, depth], height - 0.035, { z }), ...legs(width, depth, height, z)],
  };
}

/** A chair with its table's edge as far over the seat as people leave it. */
const chairAtTable =
  (form: string, under: readonly [number, number]): PieceForm =>
  (random) => {
    const size = chairSize(random);
    // Where the table begins: the further it reaches over the seat, the nearer this comes to the
    // backrest.
    const edge = size.depth / 2 - between(random, ...under);
    // The sum is the seat's depth less the part under the table. A depth of 0.42 with 0.15 under
    // it leaves 0.27, enough to sit; with 0.3 under it, 0.12 is left and `fronts` is empty. Up to
    // 0.15 under the table always leaves room, as no seat is less than 0.38 deep.
    const isFree = edge + size.depth / 2 >= SITTER_DEPTH;
    return seatPiece({
      form,
      names: ["餐椅", "Kitchen chair"],
      parts: chairParts(size),
      seat: size,
      fronts: isFree ? [AHEAD] : [],
      companions: [tableAt(edge, between(random, 0.72, 0.77))],
    });
  };

const officeChair: PieceForm = (random) => {
  const size = { ...chairSize(random), width: 0.48, depth: 0.46 };
  // Each foot is 0.3 long with its middle 0.15 out, so it reaches from the column outwards; turned
  // by its own angle, it points away from the middle.
  const feet = Array.from({ length: 5 }, (_, at) => {
    const foot = board([0.05, 0.04, 0.3], 0.03);
    const angle = (at * Math.PI * 2) / 5;
    foot.position.set(Math.sin(angle) * 0.15, 0.05, Math.cos(angle) * 0.15);
    foot.rotation.y = angle;
    return foot;
  });
  const arms = [-1, 1].map((side) => board([0.05, 0.03, 0.26], size.top + 0.2, { x: side * 0.28 }));
  // The column ends 0.05 below the top, inside the cushion, which is 0.07 thick. About three in
  // five have arms.
  return seatPiece({
    form: "office chair",
    names: ["办公椅", "Swivel chair"],
    parts: [
      ...feet,
      turned(0.03, size.top - 0.1, 0.05),
      padding([size.width, 0.07, size.depth], size.top - 0.07),
      restOf({ ...size, back: 0.55 }),
      ...(random() < 0.6 ? arms : []),
    ],
    seat: size,
  });
};

const stool =
  (form: string, names: readonly [string, string], height: readonly [number, number]): PieceForm =>
  (random) => {
    const top = between(random, ...height);
    const width = between(random, 0.3, 0.4);
    const isRound = random() < 0.5;
    // Both shapes are 0.04 thick and end at `top`, so legs and truth are the same for either.
    const seat = isRound
      ? turned(width / 2, 0.04, top - 0.04)
      : board([width, 0.04, width], top - 0.04);
    const rails = [-1, 1].map((side) =>
      board([width * 0.7, 0.02, 0.02], top * 0.35, { z: side * width * 0.3 }),
    );
    return seatPiece({
      form,
      names,
      parts: [seat, ...legs(width * 0.8, width * 0.8, top - 0.04), ...rails],
      seat: { width, depth: width, top },
      fronts: ALL_ROUND,
    });
  };

/**
 * The extra board is a footrest at the front, 0.25 above the floor.
 */
const barChair: PieceForm = (random) => {
  const size = { width: 0.4, depth: 0.38, top: between(random, 0.65, 0.75), back: 0.25 };
  return seatPiece({
    form: "bar stool with a back",
    names: ["吧椅", "Bar chair"],
    parts: [...chairParts(size), board([size.width, 0.03, 0.03], 0.25, { z: size.depth / 2 })],
    seat: size,
  });
};

const bench =
  (form: string, hasBack: boolean): PieceForm =>
  (random) => {
    const size = {
      width: between(random, 0.9, 1.6),
      depth: between(random, 0.3, 0.42),
      top: between(random, 0.4, 0.48),
      back: 0.4,
    };
    // Without a back nothing tells front from rear, so one may look either way.
    return seatPiece({
      form,
      names: ["长凳", "Bench"],
      parts: [
        ...legs(size.width, size.depth, size.top - 0.04),
        board([size.width, 0.04, size.depth], size.top - 0.04),
        ...(hasBack ? [restOf(size)] : []),
      ],
      seat: size,
      fronts: hasBack ? [AHEAD] : [AHEAD, BACK],
    });
  };

/** A soft drop with a hollow to sit in and more behind it. */
const beanbag: PieceForm = (random) => {
  // The lower ball starts 0.04 below the floor, as if flattened by its weight, and so ends at
  // 0.38, the `top` of the seat. The one behind it rises to 0.68 as a backrest.
  const width = between(random, 0.75, 0.95);
  return seatPiece({
    form: "beanbag",
    names: ["懒人沙发", "Beanbag"],
    category: CATEGORY.sofa,
    parts: [
      ball([width, 0.42, width], -0.04),
      ball([width * 0.8, 0.5, width * 0.45], 0.18, { z: -width * 0.28 }),
    ],
    seat: { width, depth: width, top: 0.38 },
  });
};

const pouf: PieceForm = (random) => {
  const [width, top] = [between(random, 0.4, 0.6), between(random, 0.3, 0.45)];
  // Round or padded, it ends at the same `top`.
  return seatPiece({
    form: "pouf",
    names: ["脚凳", "Pouf"],
    parts: [random() < 0.5 ? ball([width, top, width], 0) : padding([width, top, width], 0)],
    seat: { width, depth: width, top },
    fronts: ALL_ROUND,
  });
};

/**
 * Draws nothing, so each one is alike and the random source stays where it was.
 */
const rockingChair: PieceForm = () => {
  const size = { width: 0.5, depth: 0.46, top: 0.42, back: 0.7 };
  // For each side a runner, a slightly raised piece that continues it to the rear, and an armrest
  // above the seat.
  const runners = [-1, 1].flatMap((side) => [
    board([0.03, 0.03, 0.5], 0, { x: side * 0.24 }),
    board([0.03, 0.03, 0.26], 0.02, { x: side * 0.24, z: -0.36, lean: 0 }),
    board([0.05, 0.03, 0.45], size.top + 0.2, { x: side * 0.27 }),
  ]);
  // The upright rest, last of the chair's parts, makes way for one that leans by 0.3 instead of
  // 0.12.
  return seatPiece({
    form: "rocking chair",
    names: ["摇椅", "Rocking chair"],
    parts: [...chairParts(size).slice(0, -1), restOf(size, 0.3), ...runners],
    seat: size,
  });
};

/** A basket that hangs from a stand behind it, with nothing below the seat. */
const swingChair: PieceForm = (random) => {
  const top = between(random, 0.42, 0.52);
  // The pole stands behind the basket, and the beam at 1.95 reaches from it forward over the seat.
  // The foot is a disc only 0.03 high.
  return seatPiece({
    form: "swing chair",
    names: ["吊篮", "Hanging chair"],
    parts: [
      padding([0.7, 0.12, 0.6], top - 0.12, { crown: 0.03 }),
      padding([0.75, 0.9, 0.08], top - 0.1, { z: -0.34, lean: 0.12 }),
      ...[-1, 1].map((side) => board([0.06, 0.5, 0.5], top, { x: side * 0.38, z: -0.05 })),
      turned(0.03, 2, 0, { z: -0.62 }),
      turned(0.45, 0.03, 0, { z: -0.35 }),
      board([0.05, 0.05, 0.7], 1.95, { z: -0.3 }),
    ],
    seat: { width: 0.64, depth: 0.6, top },
  });
};

const childsChair: PieceForm = (random) => {
  // Goes through the same parts and truth as a grown-up's chair, only smaller: one can sit here,
  // looking ahead.
  const size = { width: 0.28, depth: 0.26, top: between(random, 0.26, 0.32), back: 0.25 };
  const parts = chairParts(size);
  return seatPiece({ form: "child's chair", names: ["儿童椅", "Kids chair"], parts, seat: size });
};

const floorCushion: PieceForm = (random) => {
  // May be thinner than `HOLLOW`: with a top of 0.08, the truth's box reaches 0.02 below the
  // floor.
  const [width, top] = [between(random, 0.45, 0.6), between(random, 0.08, 0.16)];
  return seatPiece({
    form: "floor cushion",
    names: ["坐垫", "Floor cushion"],
    parts: [padding([width, top, width], 0)],
    seat: { width, depth: width, top },
    fronts: ALL_ROUND,
  });
};

/** Low, deep, and sloping back. */
const loungeChair: PieceForm = (random) => {
  const size = { width: 0.55, depth: 0.52, top: between(random, 0.34, 0.4), back: 0.6 };
  const seat = padding([size.width, 0.08, size.depth], size.top - 0.08);
  // A negative turn about x lifts the front: over a depth of 0.52 it ends up about 0.06 higher
  // than the rear.
  seat.rotation.x = -0.12;
  return seatPiece({
    form: "lounge chair",
    names: ["休闲椅", "Lounge chair"],
    parts: [...legs(size.width, size.depth, size.top - 0.1), seat, restOf(size, 0.45)],
    seat: size,
  });
};

/** Everything that people sit on, each form once. */
export const SEAT_FORMS: readonly PieceForm[] = [
  sofa("sofa", [0.5, 0.7]),
  sofa("deep sofa", [0.75, 0.9]),
  sofa("very deep sofa", [0.95, 1.1]),
  sofaWithPillows,
  longSofa("corner sofa", true),
  longSofa("sofa with chaise", false),
  chaiseLongue,
  armchair,
  tubChair,
  loungeChair,
  diningChair,
  slattedChair,
  chairAtTable("chair at a table", [0, 0.15]),
  chairAtTable("chair pushed in", [0.15, 0.35]),
  officeChair,
  stool("stool", ["凳子", "Stool"], [0.4, 0.5]),
  stool("bar stool", ["吧台凳", "Bar stool"], [0.65, 0.75]),
  barChair,
  bench("bench", true),
  bench("bench without a back", false),
  beanbag,
  pouf,
  rockingChair,
  swingChair,
  childsChair,
  floorCushion,
];
