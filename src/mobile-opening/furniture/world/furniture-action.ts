import type { Object3D } from "three";
import type { Triple } from "../../../lib/numbers.ts";
import type {
  AnchorGroup,
  FurnitureAction as ResidentCommand,
} from "../../body/furniture-categories.ts";
import type { PlainBounds } from "./furniture-world.ts";

/** A rectangle to look at; world metres. */
export interface ActionFrame {
  center: Triple;
  /** From the surface into the room. */
  normal: Triple;
  width: number;
  height: number;
  /** How far the eye may stand back. */
  maxDistance?: number;
}

/** What was proven of the baked room before the action was offered. */
export interface ActionEvidence {
  /** The mesh with which the dot comes and goes. */
  node?: string;
  content?: string;
  originalTexture?: boolean;
  sampledSurface?: boolean;
  /** What the visitor leaves stays on this device. */
  localOnly?: boolean;
  [fact: string]: unknown;
}

/** Something that a visitor can do in the room; addressed by `kind` and `id`. Labels are source texts. */
export interface FurnitureAction {
  id: string;
  kind: string;
  label: string;
  /** Negative for a part of the building. */
  sourceInstance: number;
  sourceInstances?: number[];
  /** Of the dot. */
  worldPosition: Triple;
  frame?: ActionFrame;
  /** The side from which it was made to be seen. */
  cameraFacing?: { normal: Triple; source: string };
  bounds?: PlainBounds;
  /** At most 16 points that a view keeps in frame. */
  subjectPoints?: Triple[];
  evidence?: ActionEvidence;
  /** Room content, shown as it is. */
  title?: string;
  caption?: { title?: string; description?: string; credit?: string };
  bindingId?: string;

  /** These belong to what the resident does. */
  command?: ResidentCommand;
  anchorKey?: string;
  group?: AnchorGroup;
  enterLabel?: string;
  contactLabel?: string;
  unsupportedLabel?: string;
  intent?: string;
  legacyBindingId?: string;

  /** The dot stays at `anchorLocal` of this node, or of its instance `anchorInstance`. */
  anchorNode?: Object3D;
  anchorLocal?: Triple;
  anchorInstance?: number;
  /** The dot goes along when the chair is pulled out. */
  followMovable?: boolean;

  /** A lamp that was baked with the room, and so can't be removed. */
  originalFurniture?: boolean;
  levelLabel?: string;
  toggleLabel?: string;
  /** A picture that is only looked at. */
  passiveDisplay?: boolean;
}

/**
 * What a prop can truthfully do for an action. `ready` needs `content` or `operation`, `loading` needs
 * `pending`, `empty` and `error` need `operation`; without that there is no dot.
 */
export interface FurnitureActionCapability {
  actionId: string;
  kind: string;
  adapter: boolean;
  state: "ready" | "loading" | "empty" | "error";
  content?: boolean;
  operation?: boolean;
  pending?: boolean;
}

export const capabilityOf = (
  { id, kind }: Pick<FurnitureAction, "id" | "kind">,
  facts: Partial<Omit<FurnitureActionCapability, "actionId" | "kind">>,
): FurnitureActionCapability => ({ actionId: id, kind, adapter: true, state: "ready", ...facts });
