import type { Triple } from "../../../../../lib/numbers.ts";

/** Without an index, every three vertices are a triangle. */
export interface TriangleList {
  index?: { count: number; getX(entry: number): number } | null;
}

export type WeldedMesh = ReturnType<typeof weldMesh>;

const GRAIN = 0.000001;

function append<Key, Value>(lists: Map<Key, Value[]>, key: Key, value: Value): void {
  if (!lists.get(key)?.push(value)) lists.set(key, [value]);
}

/** A mesh's connections, with the vertices at one place taken as one: the first of them. */
export function weldMesh(positions: readonly Triple[], { index }: TriangleList) {
  const firstAt = new Map<string, number>();
  const members = new Map<number, number[]>();
  const welded = positions.map((position, vertex) => {
    const place = position.map((value) => Math.round(value / GRAIN)).join();
    const first = firstAt.get(place) ?? vertex;
    firstAt.set(place, first);
    append(members, first, vertex);
    return first;
  });

  const parents = [...welded];
  function componentOf(vertex: number): number {
    let at = vertex;
    while (parents[at] !== at) {
      parents[at] = parents[parents[at]];
      at = parents[at];
    }
    return at;
  }

  const triangles = new Map<number, number[]>();
  const incident = new Map<number, number[][]>();
  const edges = new Map<number, number>();
  const edgeOf = (a: number, b: number) => Math.min(a, b) * positions.length + Math.max(a, b);
  const edgeUses = (a: number, b: number) => edges.get(edgeOf(a, b)) ?? 0;
  for (let first = 0; first + 2 < (index?.count ?? positions.length); first += 3) {
    const corners = [first, first + 1, first + 2].map(
      (entry) => welded[index?.getX(entry) ?? entry],
    );
    if (corners.some((corner) => corner === undefined) || new Set(corners).size < 3) continue;
    triangles.set(first / 3, corners);
    corners.forEach((corner, at) => {
      const next = corners[(at + 1) % 3];
      edges.set(edgeOf(corner, next), edgeUses(corner, next) + 1);
      append(incident, corner, corners);
      parents[componentOf(corner)] = componentOf(next);
    });
  }
  return {
    /** Their corners, by their number in the mesh. */
    triangles,
    componentOf,
    edgeUses,
    membersOf: (vertex: number) => members.get(vertex) ?? [],
    trianglesAt: (vertex: number) => incident.get(vertex) ?? [],
  };
}
