/** What the pull-a-chair action needs of a loose chair. World metres, y up. */
import type { Vector3 } from "three";
import type { Token } from "../../body/pose/verdict.ts";
import type { GeometryQueries } from "../../geometry/presence-geometry-runtime.ts";
import type { AdaptiveRoom } from "../../room-model/presence-room.ts";
import type { ContactAnchor } from "../contact-pose/anchors.ts";

/** The one loose chair, and the only light in which it may move. */
export const CAFE_CHAIR16 = Object.freeze({ key: "16", state: "night_open_on" });

/** Says that the room's background is known, and that exactly this piece is no part of it. */
export interface ChairProof {
  readonly status: string;
  readonly backgroundSha256: string;
  readonly excludedInstance: string | number;
}

export interface ChairCheckpoint {
  readonly p: Vector3;
}

/** The only thing that moves the chair. Points that it answers are new ones. */
export interface ChairAdapter {
  readonly proof: ChairProof;
  readonly key: string;
  readonly independent: boolean;
  /** Null while somebody else holds the chair. */
  acquire(): Token | null;
  release(owner: Token): void;
  owns(owner: Token): boolean;
  /** The middle of its footprint. */
  position(): Vector3;
  forward(): Vector3;
  /** Where the resident faces while it grips; by default, as the chair does. */
  gripForward?(): Vector3;
  /** Where a chair that stands at `position` is tucked in. */
  nearDesk?(position: Vector3): Vector3;
  canPlace(position: Vector3): boolean;
  canMoveTogether(chairFrom: Vector3, chairTo: Vector3, from: Vector3, to: Vector3): boolean;
  gripStanding(position: Vector3): Vector3;
  /** For the wrists, the left one first. */
  grips(position: Vector3, seated: boolean): Vector3[];
  walkRoute(from: Vector3, to: Vector3): Vector3[] | null;
  walkClear(from: Vector3, to: Vector3): boolean;
  /** Null without a safe seat. Only a `plan` may come later; a `seated` one may throw. */
  anchorAt(
    position: Vector3,
    options: { plan?: boolean; seated?: boolean },
  ): ContactAnchor | null | Promise<ContactAnchor | null>;
  setPosition(position: Vector3, owner: Token): boolean;
  /** Of what the resident stands on behind the chair, be it a rug. */
  readonly floorY: number;
  readonly poseGeometry: GeometryQueries;
  readonly available: boolean;
  isCurrent(): boolean;
  beforeDraw(): void;
  checkpoint(): ChairCheckpoint;
  restoreCheckpoint(checkpoint: ChairCheckpoint): void;
  /** Its floor and anchors are those of the last planned seat. */
  readonly room: AdaptiveRoom;
  dispose(): void;
}
