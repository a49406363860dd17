/** What the pets ask of a room's collision geometry. World metres, y up. */
import type { Box3, Triangle, Vector3 } from "three";
import type { Yield } from "../../../yielding.ts";

type MeshKind = "architecture" | "furniture";

export interface PetSurfaceHit {
  y: number;
  /** The object that owns the surface. */
  id?: string;
  kind: MeshKind;
  meshKey: string;
  normalY: number;
}

export interface PetFace extends Omit<PetSurfaceHit, "y"> {
  triangle: Triangle;
}

/** Its boxes and its `userData` are computed at every read. */
export interface PetMeshDescriptor {
  readonly meshKey: string;
  readonly id?: string;
  readonly kind: MeshKind;
  readonly standable: boolean;
  readonly name: string;
  readonly userData: Readonly<Record<string, unknown>>;
  readonly queryBounds: Box3;
  readonly bounds: Box3;
}

export interface PetHitFilter {
  minNormalY?: number;
  maxHits?: number;
  objectId?: string;
  meshKey?: string;
}

/** Builds the triangle indices of meshes without holding up a frame. */
export interface PetGeometrySession {
  prepare(meshKeys: readonly string[]): Promise<unknown>;
  dispose(): void;
}

export interface PetGeometry {
  batch<Result>(query: () => Result): Result;
  getRevision(): number;
  meshDescriptors(): readonly PetMeshDescriptor[];
  /** Highest first. */
  surfaceDown(
    x: number,
    z: number,
    maxY: number,
    minY: number,
    filter?: PetHitFilter,
  ): PetSurfaceHit[];
  upwardFaces(box: Box3, minNormalY: number): PetFace[];
  capsuleClear(start: Vector3, end: Vector3, radius: number, maxContactDepth?: number): boolean;
  verticalRange(): { min: number; max: number };
  beginPreparation?(options: {
    signal: AbortSignal;
    current(): boolean;
    yieldControl: Yield;
    workerFactory(): Worker | null;
  }): PetGeometrySession;
}

export interface PetGeometryRequest {
  geometry: PetGeometry;
  /** Requests with one signal may share a session. */
  signal: AbortSignal;
  current(): boolean;
}

/** How the room's owner has meshes indexed before the pets query them. */
export interface PetGeometryPreparation {
  signal?: AbortSignal;
  current?(): boolean;
  prepareGeometry(meshKeys: readonly string[], request: PetGeometryRequest): Promise<unknown>;
  onPrepared?(): void;
  onError?(error: unknown): void;
}

/** The least upward part of the normal of a surface that carries a paw. */
export const SUPPORT_NORMAL_Y = 0.65;

export const isOwned = (hooks: PetGeometryPreparation | undefined) =>
  !hooks?.signal?.aborted && hooks?.current?.() !== false;

/** A listener's failure must not reach the work that it hears of. */
export function notify(listener: () => void): void {
  try {
    listener();
  } catch {}
}
