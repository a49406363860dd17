import { Box3, type Mesh, Vector3 } from "three";
import { between, pick, type Random } from "../../../../../sample-world/random.ts";
import { CATEGORY } from "../../../body/furniture-categories.ts";
import type { Piece, PieceForm } from "./piece.ts";
import { board, cylinder, folded, stick, stuffed } from "./solids.ts";

/** Metres. A bed's head end is at -z, unless its form says otherwise. */
interface Size {
  width: number;
  length: number;
  /** The height of what one lies on. */
  top: number;
}

const TO_HEAD = [new Vector3(0, 0, -1)];
const EITHER_END = [new Vector3(0, 0, -1), new Vector3(0, 0, 1)];
const EITHER_SIDE = [new Vector3(-1, 0, 0), new Vector3(1, 0, 0)];
const NOWHERE: Vector3[] = [];

const single = (random: Random): Size => ({
  width: between(random, 0.9, 1.2),
  length: between(random, 1.95, 2.1),
  top: between(random, 0.4, 0.6),
});

const double = (random: Random): Size => ({
  ...single(random),
  width: between(random, 1.4, 2),
});

function bedPiece(
  form: string,
  names: Piece["names"],
  parts: readonly Mesh[],
  mattress: Box3,
  heads: readonly Vector3[] = TO_HEAD,
): Piece {
  const truth = { kind: "bed", mattress, heads } as const;
  return { form, category: CATEGORY.bed, names, parts, truth };
}

/** What of the mattress is free when so much of its head end is taken. */
const freeOf = ({ width, length, top }: Size, taken = 0) =>
  new Box3(
    new Vector3(-width / 2, top - 0.1, -length / 2 + taken),
    new Vector3(width / 2, top, length / 2),
  );

/** A mattress on a frame with legs. */
function base({ width, length, top }: Size): Mesh[] {
  const [x, z] = [width / 2, length / 2];
  const legs = [-1, 1].flatMap((side) =>
    [-1, 1].map((end) => {
      const [cx, cz] = [side * (x - 0.06), end * (z - 0.06)];
      return board([cx - 0.03, 0, cz - 0.03], [cx + 0.03, top - 0.3, cz + 0.03]);
    }),
  );
  const frame = board([-x - 0.03, top - 0.3, -z - 0.03], [x + 0.03, top - 0.16, z + 0.03]);
  return [...legs, frame, board([-x, top - 0.18, -z], [x, top, z])];
}

/** An upright board behind the head end, and one at the foot end. */
const headboard = ({ width, length, top }: Size, rise: number, thick = 0.06) =>
  board(
    [-width / 2 - 0.03, 0, -length / 2 - thick - 0.01],
    [width / 2 + 0.03, top + rise, -length / 2 - 0.01],
  );
const footboard = ({ width, length, top }: Size, rise: number) =>
  board(
    [-width / 2 - 0.03, 0, length / 2 + 0.01],
    [width / 2 + 0.03, top + rise, length / 2 + 0.06],
  );

const PILLOW_DEPTH = 0.42;

/** One pillow on a narrow bed, two on a broad one. */
function pillows({ width, length, top }: Size, thick: number, depth = PILLOW_DEPTH): Mesh[] {
  const places = width > 1.3 ? [-width / 4, width / 4] : [0];
  const across = Math.min(0.75, width / places.length - 0.08);
  const z = -length / 2 + depth / 2 + 0.02;
  return places.map((x) => stuffed([across, thick, depth], [x, top + thick / 2 - 0.01, z]));
}

const withHeadboard: PieceForm = (random) => {
  const size = double(random);
  const parts = [headboard(size, between(random, 0.35, 0.8)), ...pillows(size, 0.12)];
  const names = ["双人床", "double bed"] as const;
  return bedPiece("double with a headboard", names, [...base(size), ...parts], freeOf(size, 0.45));
};

const withoutHeadboard: PieceForm = (random) => {
  const size = double(random);
  const parts = [...base(size), ...pillows(size, between(random, 0.08, 0.2))];
  return bedPiece("double without a headboard", ["床", "bed"], parts, freeOf(size, 0.45));
};

const lowHeadboard: PieceForm = (random) => {
  const size = double(random);
  const thick = between(random, 0.08, 0.16);
  const parts = [...base(size), ...pillows(size, thick), headboard(size, thick + 0.03)];
  const names = ["矮床头双人床", "bed, low head"] as const;
  return bedPiece("headboard barely above the pillows", names, parts, freeOf(size, 0.45));
};

const bareMattress: PieceForm = (random) => {
  const size = { ...double(random), width: between(random, 1.2, 1.7) };
  return bedPiece("nothing on the mattress", ["床", "bed"], base(size), freeOf(size), EITHER_END);
};

const square: PieceForm = (random) => {
  const size = { ...double(random), width: 2, length: 2 };
  const parts = [...base(size), headboard(size, between(random, 0.12, 0.2))];
  return bedPiece("as broad as long, low headboard", ["大床", "king bed"], parts, freeOf(size));
};

const inCorner: PieceForm = (random) => {
  const size = single(random);
  const [x, z] = [size.width / 2, size.length / 2];
  const rise = between(random, 0.25, 0.5);
  const side = board([-x - 0.07, 0, -z - 0.07], [-x - 0.01, size.top + rise, z]);
  const parts = [...base(size), headboard(size, rise), side, ...pillows(size, 0.1)];
  const names = ["单人床", "corner bed"] as const;
  return bedPiece("boards at head and side", names, parts, freeOf(size, 0.45));
};

const tallFoot: PieceForm = (random) => {
  const size = double(random);
  const rise = between(random, 0.2, 0.4);
  const boards = [headboard(size, rise), footboard(size, rise + between(random, 0.05, 0.2))];
  const parts = [...base(size), ...boards, ...pillows(size, 0.13)];
  const names = ["欧式床", "sleigh bed"] as const;
  return bedPiece("footboard above the headboard", names, parts, freeOf(size, 0.45));
};

/** Its back is at -z, and one lies along x. */
const daybed: PieceForm = (random) => {
  const [x, z] = [between(random, 1, 1.08), between(random, 0.43, 0.5)];
  const top = between(random, 0.38, 0.5);
  const rise = between(random, 0.25, 0.5);
  const arm = (side: number) => {
    const [near, far] = [side * (x + 0.01), side * (x + 0.07)];
    return board([Math.min(near, far), 0, -z], [Math.max(near, far), top + rise, z]);
  };
  const cushions = [-0.62, 0, 0.62].map((at) =>
    stuffed([0.58, 0.4, 0.16], [at, top + 0.19, -z + 0.09]),
  );
  const parts = [
    board([-x, 0.1, -z], [x, top, z]),
    board([-x - 0.07, 0, -z - 0.07], [x + 0.07, top + rise, -z - 0.01]),
    ...[arm(-1), arm(1)],
    ...(random() < 0.6 ? cushions : []),
  ];
  const free = new Box3(new Vector3(-x, top - 0.1, -z + 0.18), new Vector3(x, top, z));
  return bedPiece("daybed", ["坐卧两用床", "daybed"], parts, free, EITHER_SIDE);
};

const wallCushions: PieceForm = (random) => {
  const size = { ...single(random), width: between(random, 0.9, 1) };
  const { width, top } = size;
  const cushions = [-0.6, 0, 0.6].map((z) =>
    stuffed([0.16, 0.42, 0.56], [-width / 2 + 0.08, top + 0.2, z]),
  );
  const free = freeOf(size);
  free.min.x += 0.17;
  const names = ["单人床", "guest bed"] as const;
  const parts = [...base(size), ...cushions];
  return bedPiece("cushions along the wall", names, parts, free, EITHER_END);
};

/** Posts at the corners, up to a height. */
const posts = ({ width, length }: Size, height: number) =>
  [-1, 1].flatMap((side) =>
    [-1, 1].map((end) => {
      const [x, z] = [side * (width / 2 + 0.03), end * (length / 2 + 0.03)];
      return board([x - 0.03, 0, z - 0.03], [x + 0.03, height, z + 0.03]);
    }),
  );

/** A bed high above the floor, with rails and a ladder. */
function loft(size: Size): Mesh[] {
  const { width, length, top } = size;
  const [x, z] = [width / 2, length / 2];
  const rail = (side: number, to: number) =>
    board([side * x - 0.015, top + 0.2, -z], [side * x + 0.015, top + 0.3, to]);
  const ends = [-z, z].map((end) =>
    board([-x, top + 0.2, end - 0.015], [x, top + 0.3, end + 0.015]),
  );
  const rungs = Array.from({ length: Math.floor(top / 0.28) }, (_, i) =>
    stick([x + 0.05, 0.28 * (i + 1), z - 0.45], [x + 0.05, 0.28 * (i + 1), z - 0.05], 0.015),
  );
  return [
    board([-x, top - 0.2, -z], [x, top, z]),
    ...posts(size, top + 0.3),
    ...[rail(-1, z), rail(1, z - 0.5), ...ends, ...rungs],
    ...pillows(size, 0.1),
  ];
}

const bunk: PieceForm = (random) => {
  const low = { ...single(random), width: between(random, 0.9, 1), top: between(random, 0.3, 0.4) };
  const parts = [...loft({ ...low, top: low.top + between(random, 1.05, 1.2) }), ...base(low)];
  const names = ["上下床", "bunk bed"] as const;
  return bedPiece("bunk bed", names, [...parts, ...pillows(low, 0.1)], freeOf(low, 0.45));
};

const high: PieceForm = (random) => {
  const size = { ...single(random), top: between(random, 1.45, 1.8) };
  return bedPiece("loft bed", ["高架床", "loft bed"], loft(size), freeOf(size), NOWHERE);
};

const fourPoster: PieceForm = (random) => {
  const size = double(random);
  const [x, z] = [size.width / 2 + 0.06, size.length / 2 + 0.06];
  const height = between(random, 1.95, 2.2);
  const roof = board([-x, height, -z], [x, height + 0.04, z]);
  const head = random() < 0.6 ? [headboard(size, 0.5)] : [];
  const parts = [...base(size), ...posts(size, height), roof, ...head, ...pillows(size, 0.13)];
  const names = ["四柱床", "four-poster"] as const;
  return bedPiece("four-poster with a roof", names, parts, freeOf(size, 0.45));
};

/** Cloth falls from a ring under the ceiling to both sides of the head end. */
const canopy: PieceForm = (random) => {
  const size = double(random);
  const [x, z] = [size.width / 2, -size.length / 2];
  const veils = [-1, 1].map((side) => {
    const veil = board([-0.01, 0, -0.35], [0.01, 1.9, 0.35]);
    veil.position.set(side * (x + 0.12), 1.1, z + 0.3);
    veil.rotation.z = side * 0.25;
    return veil;
  });
  const ring = board([-0.3, 2.05, z], [0.3, 2.1, z + 0.5]);
  const parts = [...base(size), ...veils, ring, headboard(size, 0.45), ...pillows(size, 0.12)];
  return bedPiece("canopy of cloth", ["公主床", "canopy bed"], parts, freeOf(size, 0.45));
};

/** Bars all around: for a baby. */
const cot: PieceForm = (random) => {
  const size = { width: 0.65, length: between(random, 1.2, 1.3), top: between(random, 0.3, 0.5) };
  const [x, z] = [size.width / 2, size.length / 2];
  const height = size.top + between(random, 0.35, 0.6);
  const bars = Array.from({ length: 12 }, (_, i) => -z + ((i + 0.5) * size.length) / 12).flatMap(
    (at) => [-x, x].map((side) => stick([side, 0.2, at], [side, height, at], 0.008)),
  );
  const rails = [-x, x].map((side) =>
    board([side - 0.015, height, -z], [side + 0.015, height + 0.03, z]),
  );
  const ends = [headboard(size, height - size.top), footboard(size, height - size.top)];
  const parts = [board([-x, size.top - 0.1, -z], [x, size.top, z]), ...bars, ...rails, ...ends];
  return bedPiece("cot", ["婴儿床", "cot"], parts, freeOf(size), NOWHERE);
};

/** Too short for an adult between its boards. */
const childBed: PieceForm = (random) => {
  const size = { width: 0.75, length: between(random, 1.4, 1.5), top: between(random, 0.3, 0.4) };
  const parts = [
    ...base(size),
    headboard(size, 0.3),
    footboard(size, 0.25),
    ...pillows(size, 0.07),
  ];
  return bedPiece("child's bed", ["儿童床", "kids bed"], parts, freeOf(size, 0.4), NOWHERE);
};

const futon: PieceForm = (random) => {
  const size = { ...double(random), top: between(random, 0.1, 0.22) };
  const [x, z] = [size.width / 2, size.length / 2];
  const parts = [
    board([-x, 0, -z], [x, size.top, z]),
    ...pillows(size, between(random, 0.08, 0.14)),
  ];
  return bedPiece("futon on the floor", ["榻榻米床垫", "futon"], parts, freeOf(size, 0.45));
};

const round: PieceForm = (random) => {
  const radius = between(random, 1.05, 1.2);
  const top = between(random, 0.4, 0.5);
  const rim = Array.from({ length: 7 }, (_, i) => {
    const angle = ((i - 3) * Math.PI) / 12;
    const part = board([-0.16, 0, -0.04], [0.16, top + 0.35, 0.04]);
    part.position.x = -Math.sin(angle) * (radius + 0.05);
    part.position.z = -Math.cos(angle) * (radius + 0.05);
    part.rotation.y = angle;
    return part;
  });
  const size = { width: radius, length: radius * 2, top };
  const parts = [cylinder(radius, 0, top, 32), ...pillows(size, 0.12)];
  const backrest = random() < 0.5 ? rim : [];
  return bedPiece("round bed", ["圆床", "round bed"], [...parts, ...backrest], freeOf(size, 0.45));
};

/** Pulled out: three cushions in a row before the sofa's back, with a seam between them. */
const sofaBed: PieceForm = (random) => {
  const size = { width: between(random, 1.3, 1.6), length: 2, top: between(random, 0.38, 0.45) };
  const x = size.width / 2;
  const sections = [-1, -0.3, 0.35].map((from, i, all) =>
    board([-x, 0.12, from], [x, size.top, (all[i + 1] ?? 1) - 0.012]),
  );
  const arms = [-1, 1].map((side) => {
    const middle = side * (x + 0.11);
    return board([middle - 0.1, 0, -1.2], [middle + 0.1, size.top + 0.2, -0.3]);
  });
  const back = board([-x, 0, -1.2], [x, size.top + between(random, 0.3, 0.45), -1.01]);
  const parts = [...sections, ...arms, back, ...(random() < 0.5 ? pillows(size, 0.1) : [])];
  return bedPiece("sofa bed, pulled out", ["沙发床", "sofa bed"], parts, freeOf(size, 0.45));
};

const twin: PieceForm = (random) => {
  const size = { ...single(random), width: 0.9 };
  const gap = between(random, 0.01, 0.04);
  const parts = [-1, 1].flatMap((side) => {
    const own = [...base(size), headboard(size, 0.4), ...pillows(size, 0.11)];
    for (const part of own) part.position.x += side * (size.width / 2 + 0.03 + gap / 2);
    return own;
  });
  const both = freeOf({ ...size, width: size.width * 2 + 0.06 + gap }, 0.45);
  return bedPiece("two single beds side by side", ["双床", "twin beds"], parts, both);
};

const drawers: PieceForm = (random) => {
  const size = { ...double(random), top: between(random, 0.5, 0.68) };
  const [x, z] = [size.width / 2, size.length / 2];
  const knobs = [-0.5, 0.5].flatMap((at) =>
    [-1, 1].map((side) => stick([side * x, 0.2, at], [side * (x + 0.04), 0.2, at], 0.015)),
  );
  const mattress = board([-x, size.top - 0.2, -z], [x, size.top, z]);
  const chest = board([-x, 0, -z], [x, size.top - 0.2, z]);
  const parts = [chest, mattress, ...knobs, headboard(size, 0.45), ...pillows(size, 0.12)];
  return bedPiece("storage bed", ["储物床", "storage bed"], parts, freeOf(size, 0.45));
};

/** Its headboard is a shelf with books on it, over which one can't lie. */
const shelfHead: PieceForm = (random) => {
  const size = double(random);
  const [z, shelf] = [-size.length / 2, size.top + 0.4];
  const books = board([-0.3, shelf, z - 0.22], [0.1, shelf + 0.22, z - 0.06]);
  const parts = [...base(size), headboard(size, 0.4, 0.26), books, ...pillows(size, 0.12)];
  const names = ["书架床", "bookcase bed"] as const;
  return bedPiece("shelf as a headboard", names, parts, freeOf(size, 0.45));
};

/** Folded out of a cabinet, whose upper part hangs over the pillows. */
const wallBed: PieceForm = (random) => {
  const size = double(random);
  const [x, z] = [size.width / 2, -size.length / 2];
  const depth = between(random, 0.3, 0.4);
  const sides = [-1, 1].map((side) => {
    const middle = side * (x + 0.05);
    return board([middle - 0.02, 0, z - 0.06], [middle + 0.02, 2.2, z + depth]);
  });
  const over = board([-x, size.top + between(random, 0.9, 1.1), z], [x, 2.2, z + depth]);
  const parts = [...base(size), ...sides, over, headboard(size, 1.2), ...pillows(size, 0.12)];
  return bedPiece("bed out of a cabinet", ["壁床", "wall bed"], parts, freeOf(size, 0.45));
};

const thrownOver: PieceForm = (random) => {
  const size = double(random);
  const { width, length, top } = size;
  const x = width / 2 + 0.04;
  const duvet = folded(
    [-x, top - 0.2, -length / 2 + 0.55],
    [x, top + 0.03, length / 2 + 0.04],
    0.03,
    1,
  );
  const skew = folded([-x, top - 0.1, -0.25], [x, top + 0.07, 0.25], 0.04, between(random, 0, 6));
  skew.position.z = length / 2 - 0.45;
  skew.rotation.y = between(random, -0.3, 0.3);
  const parts = [...base(size), duvet, skew, ...pillows(size, 0.13)];
  const boards = random() < 0.5 ? [headboard(size, 0.4)] : [];
  const free = freeOf({ ...size, top: top + 0.03 }, 0.45);
  return bedPiece("blanket thrown over", ["床", "bed"], [...parts, ...boards], free);
};

/** Two rows of cushions, the second one leaning on the first. */
const manyCushions: PieceForm = (random) => {
  const size = double(random);
  const { length, top } = size;
  const second = [-0.35, 0, 0.35].map((x) => {
    const cushion = stuffed([0.42, 0.42, 0.13], [x, top + 0.16, -length / 2 + 0.44]);
    cushion.rotation.x = -between(random, 0.5, 0.9);
    return cushion;
  });
  const parts = [...base(size), headboard(size, 0.5), ...pillows(size, 0.16, 0.38), ...second];
  const names = ["软包床", "upholstered bed"] as const;
  return bedPiece("many cushions", names, parts, freeOf(size, 0.66));
};

/** A single bed whose frame ends in bars, higher at the head. */
const ironBed: PieceForm = (random) => {
  const size = pick(random, [single, double])(random);
  const { width, length, top } = size;
  const bars = ([end, height]: readonly [number, number]) => {
    const z = end * (length / 2 + 0.03);
    const upright = Array.from({ length: 8 }, (_, i) => (i / 7 - 0.5) * width).map((x) =>
      stick([x, 0, z], [x, height, z], 0.012),
    );
    return [...upright, stick([-width / 2, height, z], [width / 2, height, z], 0.015)];
  };
  const ends = (
    [
      [-1, top + 0.6],
      [1, top + 0.25],
    ] as const
  ).flatMap(bars);
  const parts = [...base(size), ...ends, ...pillows(size, 0.12)];
  return bedPiece("iron bars", ["铁艺床", "iron bed"], parts, freeOf(size, 0.45));
};

export const BED_FORMS: readonly PieceForm[] = [
  ...[withHeadboard, withoutHeadboard, lowHeadboard, bareMattress, square, inCorner, tallFoot],
  ...[daybed, wallCushions, bunk, high, fourPoster, canopy, cot, childBed, futon, round, sofaBed],
  ...[twin, drawers, shelfHead, wallBed, thrownOver, manyCushions, ironBed],
];
