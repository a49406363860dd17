/** Furniture that nobody asks the resident to use: it stands in the way, as things do. */
import type { Mesh } from "three";
import { between, pick, type Random } from "../../../../../sample-world/random.ts";
import { CATEGORY } from "../../../body/furniture-categories.ts";
import type { Piece, PieceForm } from "./piece.ts";
import { board, cylinder, stuffed } from "./solids.ts";

/** Four legs under a top of this size. */
function legs(width: number, depth: number, height: number): Mesh[] {
  // Leg centres sit 5 cm inside the edges and legs are 5 cm thick, so their outer faces stay 2.5
  // cm in. For a width of 1 m, one leg spans 0.425 to 0.475.
  const [x, z] = [width / 2 - 0.05, depth / 2 - 0.05];
  return [-1, 1].flatMap((side) =>
    [-1, 1].map((end) => {
      const [middle, back] = [side * x, end * z];
      return board([middle - 0.025, 0, back - 0.025], [middle + 0.025, height, back + 0.025]);
    }),
  );
}

/**
 * Sets neither `truth` nor `companions`, so `furnish` places these pieces without keeping a way to
 * them free.
 */
const plain = (
  form: string,
  category: string,
  names: Piece["names"],
  parts: readonly Mesh[],
): Piece => ({ form, category, names, parts });

function cabinet(random: Random, [width, height, depth]: [number, number, number]): Mesh[] {
  // Centred on the origin with the back at -z, the side that `atWall` turns to the wall. The front
  // is therefore at `-back`.
  const [half, back] = [width / 2, -depth / 2];
  // One in three stands on feet 12 cm high; 0 puts the body straight on the floor and leaves the
  // legs out below.
  const feet = pick(random, [0, 0, 0.12]);
  const body = board([-half, feet, back], [half, height, -back]);
  // Marks the front and sticks out by 2 cm, which counts towards the piece's box and thus moves
  // the strip before it.
  const knob = board([-0.02, height / 2, -back], [0.02, height / 2 + 0.1, -back + 0.02]);
  return feet ? [body, knob, ...legs(width, depth, feet)] : [body, knob];
}

/**
 * The depth is fixed, so with its knob it takes up 0.62 m from back to front, whatever its width.
 */
const wardrobe: PieceForm = (random) =>
  plain(
    "wardrobe",
    "柜子",
    ["衣柜", "Wardrobe"],
    cabinet(random, [between(random, 0.8, 2.2), between(random, 1.8, 2.3), 0.6]),
  );

const sideboard: PieceForm = (random) =>
  plain(
    "sideboard",
    "柜子",
    ["边柜", "Sideboard"],
    cabinet(random, [between(random, 0.9, 1.8), between(random, 0.45, 0.95), 0.42]),
  );

const bookcase: PieceForm = (random) => {
  const [half, height] = [between(random, 0.3, 0.6), between(random, 1.2, 2.1)];
  // Boards come every 0.35 m from the floor up, and the cap keeps the highest inside the sides. At
  // a height of 1.3 there are five, the last at 1.28 instead of 1.4; at 1.2 there are four, the
  // last at 1.05.
  const boards = Array.from({ length: Math.round(height / 0.35) + 1 }, (_, at) => {
    const y = Math.min(at * 0.35, height - 0.02);
    return board([-half, y, -0.14], [half, y + 0.02, 0.14]);
  });
  const sides = [-half, half - 0.02].map((x) => board([x, 0, -0.14], [x + 0.02, height, 0.14]));
  // A single block for a row of books. It starts at 0.37, the top of the second board, and ends
  // below the third at 0.7.
  const books = board([-half + 0.05, 0.37, -0.12], [half - 0.15, 0.6, 0.08]);
  return plain("bookcase", "柜子", ["书架", "Bookcase"], [...boards, ...sides, books]);
};

const table: PieceForm = (random) => {
  const [width, depth] = [between(random, 0.8, 1.8), between(random, 0.7, 0.95)];
  const height = between(random, 0.72, 0.77);
  const top = board([-width / 2, height - 0.03, -depth / 2], [width / 2, height, depth / 2]);
  // The legs end where the top begins, 3 cm below the table's height, so the two meet without
  // overlapping.
  const under = legs(width, depth, height - 0.03);
  return plain("table", CATEGORY.table, ["餐桌", "Dining table"], [top, ...under]);
};

const roundTable: PieceForm = (random) => {
  // Ranges from a low side table to one of dining height. Foot, stem and top share their end
  // heights, so no gap opens between them whatever is drawn.
  const [radius, height] = [between(random, 0.25, 0.55), between(random, 0.4, 0.74)];
  return plain(
    "round table",
    CATEGORY.table,
    ["圆桌", "Round table"],
    [
      cylinder(radius / 2, 0, 0.03),
      cylinder(0.03, 0.03, height - 0.03),
      cylinder(radius, height - 0.03, height),
    ],
  );
};

const floorLamp: PieceForm = (random) => {
  // Height of the pole, not of the lamp: the shade goes 0.18 m higher, so the tallest comes close
  // to 1.98 m.
  const height = between(random, 1.3, 1.8);
  return plain(
    "floor lamp",
    CATEGORY.lamp,
    ["落地灯", "Floor lamp"],
    [
      cylinder(0.14, 0, 0.02),
      cylinder(0.012, 0.02, height),
      cylinder(0.18, height - 0.1, height + 0.18),
    ],
  );
};

const rug: PieceForm = (random) => {
  // Both numbers are halves, `depth` too: the board runs from `-depth` to `depth`, which makes
  // rugs 0.8 to 1.8 m deep.
  const [half, depth] = [between(random, 0.6, 1.3), between(random, 0.4, 0.9)];
  // From nearly flat to a rim of 3 cm, so the floor underfoot is not always at the area's own
  // height.
  const thickness = pick(random, [0.004, 0.012, 0.03]);
  return plain(
    "rug",
    "地毯",
    ["地毯", "Rug"],
    [board([-half, 0, -depth], [half, thickness, depth])],
  );
};

const wallShelf: PieceForm = (random) => {
  // Has to stay above 1 m: `decorate` tells hanging things from lying ones by the height of their
  // lowest point, and a lower shelf would be strewn about the room like a rug.
  const [half, y] = [between(random, 0.3, 0.7), between(random, 1.2, 1.9)];
  const shelf = board([-half, y, -0.11], [half, y + 0.03, 0.11]);
  const vase = stuffed([0.12, 0.2, 0.12], [half / 2, y + 0.13, 0]);
  return plain("wall shelf", "装饰", ["搁板", "Wall shelf"], [shelf, vase]);
};

/** What stands on the floor with its back to a wall or free in the room. */
export const STANDING_FORMS: readonly PieceForm[] = [
  wardrobe,
  sideboard,
  bookcase,
  table,
  roundTable,
  floorLamp,
];
/** What one can walk over or under, and so may lie or hang where something stands. */
export const LIGHT_FORMS: readonly PieceForm[] = [rug, wallShelf];
