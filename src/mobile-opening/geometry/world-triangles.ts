import { BufferAttribute, Matrix4, type Mesh, type Triangle, type Vector3 } from "three";
import type { TriangleRay } from "./triangle-ray.ts";

const IDENTITY = new Matrix4();

/** The stored positions of a mesh whose own frame is the world's. */
function untransformedVertices({ geometry }: Mesh, matrix: Matrix4): ArrayLike<number> | undefined {
  const { position } = geometry.attributes;
  const isPlain = position instanceof BufferAttribute && !position.normalized;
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

  /** Where a ray meets a triangle; see `TriangleRay`. */
  meet(face: number, ray: TriangleRay): number {
    const faces = this.#faces;
    const first = face * 3;
    const second = first + this.#second;
    const third = first + 3 - this.#second;
    const a = faces ? faces[first] : first;
    const b = faces ? faces[second] : second;
    const c = faces ? faces[third] : third;
    if (this.#vertices) return ray(this.#vertices, a * 3, b * 3, c * 3);
    this.#compute(a, 0);
    this.#compute(b, 3);
    this.#compute(c, 6);
    return ray(this.#computed, 0, 3, 6);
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
    if (this.#vertices) out.fromArray(this.#vertices as number[], vertex * 3);
    else
      out
        .fromBufferAttribute(this.mesh.geometry.attributes.position, vertex)
        .applyMatrix4(this.matrix);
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
