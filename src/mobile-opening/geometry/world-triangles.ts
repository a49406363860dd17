import { BufferAttribute, Matrix4, type Mesh, type Triangle, type Vector3 } from "three";
import type { TriangleRay } from "./triangle-ray.ts";

const IDENTITY = new Matrix4();

/** The stored positions of a mesh whose own frame is the world's. */
function untransformedVertices({ geometry }: Mesh, matrix: Matrix4): ArrayLike<number> | undefined {
  const { position } = geometry.attributes;
  const isPlain = position instanceof BufferAttribute && position.array instanceof Float32Array;
  return isPlain && position.itemSize === 3 && matrix.equals(IDENTITY) ? position.array : undefined;
}

/** A mesh's triangles in world coordinates, in the winding that the renderer shows. */
export class WorldTriangles {
  readonly #faces?: ArrayLike<number>;
  readonly #vertices?: ArrayLike<number>;
  /** Which stored corner comes second; a mirrored mesh swaps the last two. */
  readonly #second: number;
  /** The corners of one triangle, where they must be computed. */
  readonly #computed = new Float64Array(9);

  constructor(
    readonly mesh: Mesh,
    readonly matrix: Matrix4,
    worldVertices?: Float64Array,
  ) {
    this.#faces = mesh.geometry.index?.array;
    this.#vertices = worldVertices ?? untransformedVertices(mesh, matrix);
    this.#second = matrix.determinant() < 0 ? 2 : 1;
  }

  /**
   * The next place in a run of triangles whose triangle the ray meets from `least` to `limit`, or the run's
   * end; `ray.distance` tells where. This is the renderer's own two-sided test, written out because
   * most of the time of a query goes by here.
   */
  meet(
    ray: TriangleRay,
    run: Uint32Array,
    start: number,
    end: number,
    limit: number,
    least = 0,
  ): number {
    const { x, y, z, originX, originY, originZ, shearX, shearY, scale } = ray;
    const faces = this.#faces;
    const vertices = this.#vertices;
    const points = vertices ?? this.#computed;
    const toSecond = this.#second;
    const toThird = 3 - toSecond;
    for (let place = start; place < end; place += 1) {
      const first = run[place] * 3;
      let a = 3 * (faces ? faces[first] : first);
      let b = 3 * (faces ? faces[first + toSecond] : first + toSecond);
      let c = 3 * (faces ? faces[first + toThird] : first + toThird);
      if (!vertices) {
        this.#compute(a / 3, 0);
        this.#compute(b / 3, 3);
        this.#compute(c / 3, 6);
        a = 0;
        b = 3;
        c = 6;
      }
      const az = points[a + z] - originZ;
      const bz = points[b + z] - originZ;
      const cz = points[c + z] - originZ;
      const ax = points[a + x] - originX - shearX * az;
      const bx = points[b + x] - originX - shearX * bz;
      const cx = points[c + x] - originX - shearX * cz;
      // Most triangles lie wholly on one side of the ray.
      if (ax > 0 ? bx > 0 && cx > 0 : ax < 0 && bx < 0 && cx < 0) continue;
      const ay = points[a + y] - originY - shearY * az;
      const by = points[b + y] - originY - shearY * bz;
      const cy = points[c + y] - originY - shearY * cz;
      const u = cx * by - cy * bx;
      const v = ax * cy - ay * cx;
      const w = bx * ay - by * ax;
      if ((u < 0 || v < 0 || w < 0) && (u > 0 || v > 0 || w > 0)) continue;
      const sum = u + v + w;
      const distance = (scale * (u * az + v * bz + w * cz)) / sum;
      if (sum === 0 || !(distance >= least && distance <= limit)) continue;
      ray.distance = distance;
      return place;
    }
    return end;
  }

  read(face: number, out: Triangle): Triangle {
    const first = face * 3;
    this.#readCorner(first, out.a);
    this.#readCorner(first + this.#second, out.b);
    this.#readCorner(first + 3 - this.#second, out.c);
    return out;
  }

  #readCorner(entry: number, out: Vector3): void {
    const vertex = this.#faces ? this.#faces[entry] : entry;
    const vertices = this.#vertices;
    if (vertices) {
      // `fromArray` serves every kind of array in the page, which makes it slow here.
      out.x = vertices[vertex * 3];
      out.y = vertices[vertex * 3 + 1];
      out.z = vertices[vertex * 3 + 2];
    } else {
      out.fromBufferAttribute(this.mesh.geometry.attributes.position, vertex);
      out.applyMatrix4(this.matrix);
    }
  }

  #compute(vertex: number, at: number): void {
    const { position } = this.mesh.geometry.attributes;
    const computed = this.#computed;
    const m = this.matrix.elements;
    const x = position.getX(vertex);
    const y = position.getY(vertex);
    const z = position.getZ(vertex);
    const w = 1 / (m[3] * x + m[7] * y + m[11] * z + m[15]);
    computed[at] = (m[0] * x + m[4] * y + m[8] * z + m[12]) * w;
    computed[at + 1] = (m[1] * x + m[5] * y + m[9] * z + m[13]) * w;
    computed[at + 2] = (m[2] * x + m[6] * y + m[10] * z + m[14]) * w;
  }
}
