/** Walls, floors, ceilings and ledges around a plan, as different hands model them. */
import { Mesh, PlaneGeometry } from "three";
import { mergeGeometries } from "three/examples/jsm/utils/BufferGeometryUtils.js";
import { between, pick, type Random } from "../../../../../sample-world/random.ts";
import { type Area, type Plan, sizeOf } from "./plan.ts";
import { board } from "./solids.ts";

/**
 * The finished shell of one home. `build` fills it, `furnishHome` asks `taken` and `headroom`
 * before it puts anything down, and `makeHome` wraps the meshes one by one and numbers them by
 * their place in the list.
 */
export interface Building {
  meshes: readonly Mesh[];
  /** Where something of the building stands on the floor. */
  taken: readonly Pick<Area, "x" | "z">[];
  /** How high something may be that stands here. */
  headroom(x: number, z: number): number;
  traits: readonly string[];
}

/**
 * Always ascending: `without` and `split` subtract `from` from `to` and would lose or invert a
 * range that ran the other way.
 */
type Range = readonly [from: number, to: number];

/**
 * One unbroken stretch of wall. An edge with a doorway in it gives several of these, one for each
 * stretch that is left.
 */
interface Side {
  /** The wall's footprint, outside the area. */
  x: Range;
  z: Range;
  /** The wall's length runs along this axis. */
  along: "x" | "z";
  /** 1 where the wall stands at the area's far end, else -1. */
  outwards: number;
  /**
   * Floor height of the area this side belongs to. Window sill and window head are measured from
   * it, while the wall itself starts at the plan's lowest floor.
   */
  y: number;
}

const DOOR_HEIGHT = 2.05;
const SEAM = 0.002;

/** What is left of a range when others are taken out. */
const without = (range: Range, others: readonly Range[]): Range[] =>
  others.reduce<Range[]>(
    (rest, [from, to]) =>
      rest
        .flatMap(([low, high]): Range[] => [
          [low, Math.min(high, from)],
          [Math.max(low, to), high],
        ])
        .filter(([low, high]) => high - low > 1e-6),
    [range],
  );

/** The edges of an area behind which no other begins. */
function sidesOf(area: Area, { areas, wall }: Plan): Side[] {
  const across = { x: "z", z: "x" } as const;
  return (["x", "z"] as const).flatMap((along) =>
    [0, 1].flatMap((end) => {
      // `end` picks the near (0) or far (1) edge on the other axis. A neighbour touches it with
      // its opposite edge, hence `1 - end` below; the tolerance absorbs rounding in the plan's
      // sums.
      const edge = area[across[along]][end];
      const beyond: Range = end ? [edge, edge + wall] : [edge - wall, edge];
      const neighbours = areas.filter(
        (other) => Math.abs(other[across[along]][1 - end] - edge) < 1e-6,
      );
      // Where a neighbour touches, the floor goes on and no wall may stand. An edge over [0, 4]
      // with a doorway at [1, 2] leaves walls over [0, 1] and [2, 4].
      const rests = without(
        area[along],
        neighbours.map((other) => other[along]),
      );
      return rests.map((rest): Side => {
        const [x, z] = along === "x" ? [rest, beyond] : [beyond, rest];
        return { x, z, along, outwards: end ? 1 : -1, y: area.y };
      });
    }),
  );
}

const solid = ({ x, z }: Pick<Side, "x" | "z">, low: number, high: number) =>
  board([x[0], low, z[0]], [x[1], high, z[1]]);

/** A wall with a window, and the ledge inside it. */
function windowWall(random: Random, side: Side, low: number, height: number) {
  const [from, to] = side[side.along];
  // Keeps at least 0.2 m of wall on both sides of the window. On a wall of 2.2 m the cap is 0.9,
  // so a draw of 1.2 becomes 0.9 and the window is 1.8 m wide.
  const half = Math.min((to - from) / 2 - 0.2, between(random, 0.7, 1.3));
  const [left, right] = [(from + to) / 2 - half, (from + to) / 2 + half];
  const part = (range: Range) => ({ ...side, [side.along]: range });
  const sill = side.y + between(random, 0.4, 0.95);
  const across = side.along === "x" ? "z" : "x";
  // The wall's face towards the room: its lower bound at a far end, its upper bound at a near one.
  const inner = side[across][side.outwards > 0 ? 0 : 1];
  const depth = between(random, 0.15, 0.55);
  // The ledge grows from that face into the room, so at a far end the second number is the smaller
  // one. With `inner` 4 and a depth of 0.3, [4, 3.7] has to be sorted into [3.7, 4].
  const reach = [inner, inner - side.outwards * depth].sort((a, b) => a - b) as unknown as Range;
  const ledge = { ...part([left, right]), [across]: reach };
  const meshes = [
    solid(part([from, left]), low, height),
    solid(part([right, to]), low, height),
    solid(part([left, right]), low, sill),
    solid(part([left, right]), side.y + DOOR_HEIGHT, height),
    solid(ledge, sill - 0.04, sill),
  ];
  // Closes the space under the ledge down to the floor, like a built-in bench. The ledge's
  // footprint is reported as taken in either case.
  if (random() < 0.4) meshes.push(solid(ledge, side.y, sill - 0.04));
  return { meshes, ledge };
}

function raiseWalls(random: Random, plan: Plan, low: number, height: number) {
  // Leaves one end of the home without walls, like a doll's house: -1 the near z end, 1 the far
  // one. No side has `outwards` 0, so 0 keeps them all.
  const openEnd = pick(random, [-1, 0, 1]);
  const sides = plan.areas
    .filter(({ isDoorway }) => !isDoorway)
    .flatMap((area) => sidesOf(area, plan))
    .filter(({ along, outwards }) => along !== "x" || outwards !== openEnd);
  const windowAt = pick(random, sides);
  // The length limit keeps `windowWall` in range: above 2 m, half the wall less 0.2 is still more
  // than 0.8, so the window cannot shrink to nothing.
  const hasWindow = random() < 0.4 && windowAt[windowAt.along][1] - windowAt[windowAt.along][0] > 2;
  const window = hasWindow ? windowWall(random, windowAt, low, height) : undefined;
  // A wall between two rooms is a side of both.
  const places = new Map(sides.map((side) => [[...side.x, ...side.z].join(), side]));
  const meshes = [...places.values()]
    .filter((side) => !window || side !== windowAt)
    .map((side) => solid(side, low, height));
  // A doorway gets no walls of its own, but the wall above it has to be closed from the door's
  // head up to the common height.
  const lintels = plan.areas
    .filter(({ isDoorway }) => isDoorway)
    .map((door) => solid(door, door.y + DOOR_HEIGHT, height));
  return { meshes: [...meshes, ...lintels, ...(window?.meshes ?? [])], ledge: window?.ledge };
}

const split = ([from, to]: Range, size: number, gap: number): Range[] => {
  // Rounds to whole pieces and then stretches them to fill the range exactly. 3 m at a size of
  // 0.65 gives 5 pieces of 0.6 m; a range shorter than half a piece still gives one.
  const count = Math.max(1, Math.round((to - from) / size));
  const step = (to - from) / count;
  // The gap is cut from the start of every piece but the first, so the outer edges stay flush with
  // the area. With a seam of 0.002, the second of those pieces starts at 0.602.
  return Array.from({ length: count }, (_, at) => [
    from + at * step + (at ? gap : 0),
    from + (at + 1) * step,
  ]);
};

const sheet = (area: Area) => {
  // A plane is built upright, facing +z; the turn lays it flat with its face up. It has no
  // thickness, so a ray from below meets its back.
  const mesh = new Mesh(new PlaneGeometry(...sizeOf(area)).rotateX(-Math.PI / 2));
  mesh.position.set((area.x[0] + area.x[1]) / 2, area.y, (area.z[0] + area.z[1]) / 2);
  return mesh;
};

/** Each way to make an area's floor, down to `low`. */
const FLOORS: Record<string, (random: Random, area: Area, low: number) => Mesh[]> = {
  "thin slab": (_, area, low) => [solid(area, Math.min(low, area.y - 0.06), area.y)],
  "thick slab": (random, area, low) => [solid(area, low - between(random, 0.15, 0.4), area.y)],
  sheet: (_, area) => [sheet(area)],
  tiles(random, area, low) {
    const gap = pick(random, [0, SEAM]);
    const size = between(random, 0.4, 0.65);
    return split(area.x, size, gap).flatMap((x) =>
      split(area.z, size, gap).map((z) => solid({ x, z }, low - 0.03, area.y)),
    );
  },
  boards: (random, area, low) =>
    split(area.x, between(random, 0.12, 0.25), SEAM).map((x) =>
      solid({ x, z: area.z }, low - 0.03, area.y),
    ),
};

/** A roof that comes down to one side of the first room. */
function slope(random: Random, { areas: [room] }: Plan, height: number) {
  const [width] = sizeOf(room);
  const knee = room.y + between(random, 0.3, 1.1);
  // How far into the room the roof travels until it reaches full height. Factors below 1 make it
  // steeper than 45 degrees, those above 1 flatter.
  const run = (height - knee) * between(random, 0.8, 1.3);
  const roof = board([-width / 2, 0, 0], [width / 2, 0.1, Math.hypot(run, height - knee)]);
  // Moves the board's offset into its geometry, so that the mesh's origin lies on the lower edge.
  // Otherwise the rotation below would swing the roof about another point and lift it off the
  // knee.
  roof.geometry.translate(...roof.position.toArray());
  roof.position.set((room.x[0] + room.x[1]) / 2, knee, room.z[0]);
  roof.rotation.x = -Math.atan2(height - knee, run);
  // The underside as a straight line from the knee. With a knee of 0.5, a height of 2.5 and a run
  // of 2, it is at 1.5 after 1 m. Past the run it climbs above `height`, which `headroom` cuts
  // off.
  const under = (x: number, z: number) =>
    x <= room.x[1] ? knee + ((z - room.z[0]) * (height - knee)) / run : height;
  return { roof, under };
}

function merged(meshes: readonly Mesh[]): Mesh {
  const geometries = meshes.map((mesh) => {
    // Position and rotation reach `matrix` only when it is updated; without this the parts would
    // merge as if they all lay at the origin.
    mesh.updateMatrix();
    return mesh.geometry.clone().applyMatrix4(mesh.matrix);
  });
  return new Mesh(mergeGeometries(geometries));
}

/**
 * Draws from `random` in a fixed order, which makes a seed give the same home again. A draw added
 * or moved here changes everything drawn after it, the furniture included.
 */
export function build(random: Random, plan: Plan): Building {
  const height = plan.areas[0].y + between(random, 2.4, 2.8);
  const lowest = Math.min(...plan.areas.map(({ y }) => y));
  const [kind, lay] = pick(random, Object.entries(FLOORS));
  const floors = plan.areas.flatMap((area) => lay(random, area, lowest));
  const { meshes: walls, ledge } = raiseWalls(random, plan, lowest, height);
  const traits = [plan.shape, `floor: ${kind}`];
  // Draws and records in one go, so the order of these calls sets both the random sequence and the
  // order of the traits.
  const has = (chance: number, trait: string) => {
    const isSo = random() < chance;
    if (isSo) traits.push(trait);
    return isSo;
  };

  if (ledge) traits.push("window ledge");
  if (new Set(plan.areas.map(({ y }) => y)).size > 1) traits.push("step");
  const over: Mesh[] = [];
  const attic = has(0.15, "slope") ? slope(random, plan, height) : undefined;
  if (attic) over.push(attic.roof);
  if (has(0.4, "ceiling"))
    over.push(...plan.areas.map((area) => solid(area, height, height + 0.08)));
  const structure = [...floors, ...walls, ...over];
  // Merging happens before the ground is added, so the ground stays a mesh of its own even in a
  // home of "one mesh".
  const meshes = has(0.3, "one mesh") ? [merged(structure)] : structure;
  if (has(0.35, "ground outside")) {
    const xs = plan.areas.flatMap(({ x }) => x);
    const zs = plan.areas.flatMap(({ z }) => z);
    // Has to lie below the underside of the floor: a thick slab reaches up to 0.4 under the lowest
    // area, the other kinds at most 0.06.
    const ground = lowest - between(random, 0.15, 0.4) - (kind === "thick slab" ? 0.4 : 0.1);
    const around = (all: number[]): Range => [Math.min(...all) - 2, Math.max(...all) + 2];
    meshes.push(solid({ x: around(xs), z: around(zs) }, ground - 0.05, ground));
  }
  return {
    meshes,
    taken: ledge ? [ledge] : [],
    // Without a ceiling the limit is still the top of the walls; a slope lowers it where it hangs
    // over the first room.
    headroom: (x, z) => Math.min(height, attic?.under(x, z) ?? height),
    traits,
  };
}
