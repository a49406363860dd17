/** The actor's feet; metres, y up. Moved in place. */
export interface FeetPoint {
  x: number;
  y: number;
  z: number;
}

export interface MotionSupport {
  id?: string;
  kind: "architecture" | "furniture";
  y: number;
}

type FindSupport = (
  x: number,
  z: number,
  y: number,
  step: number,
  radius: number,
) => MotionSupport | null;
type Contains = (x: number, z: number, radius: number, y: number) => boolean;

/** The room as motion needs it. `SurfaceSupport` with a containment test is one. */
export interface SupportWorld {
  findSupport?: FindSupport;
  /** Preferred to `findSupport`. */
  findMotionSupport?: FindSupport;
  findWalkSupport?(
    ...args: [...Parameters<FindSupport>, maxFurnitureY: number]
  ): MotionSupport | null;
  contains?: Contains;
  /** Preferred to `contains`. */
  containsMotion?: Contains;
  isBodyClear(x: number, z: number, y: number): boolean;
  getSupportRevision?(): unknown;
  batchQueries?<Result>(query: () => Result): Result;
}

export const RADIUS = 0.23;
/** How far the feet may be off a support that they stand on. */
export const STANDING = 0.035;

export const distance = (a: FeetPoint, b: FeetPoint) => Math.hypot(a.x - b.x, a.y - b.y, a.z - b.z);

/** What a body of the actor's size can be asked of its room. */
export function createBodyQueries(world: SupportWorld) {
  const findSupport = (x: number, z: number, y: number, step: number) =>
    world.findMotionSupport
      ? world.findMotionSupport(x, z, y, step, RADIUS)
      : (world.findSupport?.(x, z, y, step, RADIUS) ?? null);

  function isClear(x: number, z: number, y: number): boolean {
    const contains = world.containsMotion ?? world.contains;
    return contains?.call(world, x, z, RADIUS, y) === true && world.isBodyClear(x, z, y);
  }

  return {
    findSupport,
    isClear,
    /** What a body at this point stands on, or null. */
    standingSupport({ x, y, z }: FeetPoint): MotionSupport | null {
      const support = findSupport(x, z, y, 0.02);
      return support && Math.abs(support.y - y) <= STANDING ? support : null;
    },
    isWayClear(from: FeetPoint, to: FeetPoint): boolean {
      const steps = Math.max(1, Math.ceil(distance(from, to) / 0.025));
      for (let step = 1; step <= steps; step += 1) {
        const at = (axis: keyof FeetPoint) => from[axis] + ((to[axis] - from[axis]) * step) / steps;
        if (!isClear(at("x"), at("z"), at("y"))) return false;
      }
      return true;
    },
  };
}
