import type { Vector3 } from "three";
import type { Triple } from "../../../lib/numbers.ts";
import type { BasicAction } from "../../body/furniture-categories.ts";
import type { FurnitureAnchor } from "../../room-model/resident-room.ts";

export const TAP_LABELS: Readonly<Record<BasicAction, string>> = {
  relax: "坐一会儿",
  sleep: "休息一下",
  plant: "浇水",
};

export const CANNOT_GET_THERE = "那里暂时走不过去";

const REFUSALS = new Map([
  ["relax", "这里暂时坐不下，试试换个座位"],
  ["read", "这里暂时坐不下，试试换个座位"],
  ["sleep", "这里暂时无法躺下"],
]);

/** What is said of a piece that can't be used for the action. */
export const refusalOf = (id: string) => REFUSALS.get(id) ?? CANNOT_GET_THERE;

/** What was under a tap on the floor. For diagnostics only: nothing is decided by it. */
export interface GroundEvidence {
  hit: Triple;
  normal: Triple;
  mesh: string;
  sourceInstance: unknown;
  category: string | null;
  policy: string;
  floorY: number;
  inspection: { status: string; reason: string | null; y: number | null } | null;
  nearest: Triple | null;
}

interface TapFields {
  id: string;
  /** A source text, as is `error`. */
  label: string;
  anchor: FurnitureAnchor;
  /** Where the ring is drawn. */
  marker: Vector3;
  key: string;
  prepareTarget: true;
  destination: Vector3;
  prepareGround: true;
  groundCandidate: Vector3;
  groundEvidence: GroundEvidence;
  error: string;
  /** The key of the refused furniture. */
  object: string;
  category: string | null;
}

/** Has the fields `Given`, may have `Maybe`, and lacks the others, so any field tells forms apart. */
type Form<Given extends keyof TapFields, Maybe extends keyof TapFields = never> = Pick<
  TapFields,
  Given
> &
  Partial<Pick<TapFields, Maybe> & Record<Exclude<keyof TapFields, Given | Maybe>, undefined>>;

export type FurnitureTap = Form<"id" | "label" | "anchor" | "marker">;
export type PointTap = Form<"id" | "label" | "key" | "prepareTarget">;
export type FloorTap = Form<"id" | "label" | "destination" | "marker" | "groundEvidence">;
export type GroundPreparationTap = Form<
  "id" | "label" | "prepareGround" | "groundCandidate" | "marker" | "groundEvidence"
>;
export type RefusedTap = Form<"error", "object" | "category" | "groundEvidence">;

export type PresenceTapTarget =
  FurnitureTap | PointTap | FloorTap | GroundPreparationTap | RefusedTap;
