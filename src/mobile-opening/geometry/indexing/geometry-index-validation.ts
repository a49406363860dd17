import { inSteps } from "../../../lib/steps.ts";
import { LEAF_ITEMS, nodeCapacity } from "./box-tree-build.ts";
import type { GeometryIndexData } from "./geometry-index-build.ts";

const invalidIndex = () => new Error("Geometry worker index is invalid");

function require(condition: boolean): asserts condition {
  if (!condition) throw invalidIndex();
}

/** What the input of a build leads to expect. */
export interface ExpectedIndex {
  triangles: number;
  positionFloats: number;
}

function hasExpectedArrays(data: GeometryIndexData, expected: ExpectedIndex): boolean {
  const { order, bounds, links, used, worldVertices } = data;
  const capacity = nodeCapacity(expected.triangles);
  const hasVertices =
    worldVertices === undefined ||
    (worldVertices instanceof Float64Array && worldVertices.length === expected.positionFloats);
  return (
    order instanceof Uint32Array &&
    order.length === expected.triangles &&
    bounds instanceof Float64Array &&
    bounds.length === capacity * 6 &&
    links instanceof Int32Array &&
    links.length === capacity * 4 &&
    Number.isInteger(used) &&
    used >= 0 &&
    used <= capacity &&
    (used === 0) === (expected.triangles === 0) &&
    hasVertices
  );
}

/** Whether a node's box is proper and, if it has a parent, inside that one's. */
function isNested(bounds: Float64Array, node: number, parent = node): boolean {
  for (let axis = 0; axis < 3; axis += 1) {
    const low = bounds[node * 6 + axis];
    const high = bounds[node * 6 + axis + 3];
    const isProper = Number.isFinite(low) && Number.isFinite(high) && low <= high;
    if (!isProper || low < bounds[parent * 6 + axis] || high > bounds[parent * 6 + axis + 3]) {
      return false;
    }
  }
  return true;
}

/**
 * Proves in short steps that an index is a tree whose leaves hold every triangle once. Whether the
 * boxes contain their triangles is taken on trust.
 */
export function* validateGeometryIndex(
  data: GeometryIndexData,
  expected: ExpectedIndex,
): Generator<void, void> {
  require(hasExpectedArrays(data, expected));
  const { triangles } = expected;
  const { order, bounds, links, used } = data;
  const listed = new Uint8Array(triangles);
  const claimed = new Uint8Array(triangles);
  const hasParent = new Uint8Array(used);
  let covered = 0;

  yield* inSteps(0, triangles, (from, to) => {
    for (let place = from; place < to; place += 1) {
      require(order[place] < triangles && !listed[order[place]]);
      listed[order[place]] = 1;
    }
  });

  function checkLeaf(first: number, end: number) {
    require(first >= 0 && first < end && end <= triangles && end - first <= LEAF_ITEMS);
    for (let place = first; place < end; place += 1) {
      require(!claimed[place]);
      claimed[place] = 1;
    }
    covered += end - first;
  }

  yield* inSteps(0, used, (from, to) => {
    for (let node = from; node < to; node += 1) {
      require(isNested(bounds, node) && (node === 0 || hasParent[node] === 1));
      const [left, right] = [links[node * 4], links[node * 4 + 1]];
      const [first, end] = [links[node * 4 + 2], links[node * 4 + 3]];
      if (left < 0) {
        require(left === -1 && right === -1);
        checkLeaf(first, end);
        continue;
      }
      require(first === -1 && end === -1 && left !== right);
      for (const child of [left, right]) {
        require(child > node && child < used && !hasParent[child] && isNested(bounds, child, node));
        hasParent[child] = 1;
      }
    }
  });
  require(covered === triangles);
}
