/** What a prepared furniture fact rests on. It is reused only while all of that is unchanged. */
import type { Vector3 } from "three";
import { sameItems } from "../../../../lib/same-items.ts";
import { isFinitePoint, rotationGap } from "../../../body/standing.ts";
import type { ContactAnchor } from "../../contact-pose/anchors.ts";
import { withPlanningSourceValidation } from "../../planning-copy/actor-source.ts";
import { capturePlanningWorld } from "../../planning-copy/presence-planning-world.ts";
import type { ActionRequest } from "../action-types.ts";
import { anchorsFor, sourceOf, surfaceCurrent, surfacesFor } from "../action-vocabulary.ts";
import type { PreparationSetting } from "./preparation-options.ts";

/** One purpose on one target, seen from one origin. */
export interface PreparationPin {
  readonly id: string;
  readonly source: ContactAnchor;
  readonly origin: Vector3;
  current(): boolean;
}

export const isSameOrigin = (point: Vector3 | undefined, origin: Vector3) =>
  isFinitePoint(point) && point.distanceTo(origin) < 1e-7;

export const isAbout = (pin: PreparationPin, { id, anchor }: ActionRequest, from: Vector3) =>
  pin.id === id && pin.source === sourceOf(anchor) && isSameOrigin(from, pin.origin);

export function createFactPins(setting: PreparationSetting, isDisposed: () => boolean) {
  const { context, character, room } = setting;
  const { root } = character;
  const { graph } = room;
  /** Stands for the owner: while it validates, resident, rig and room are those of the context. */
  const receipt = context.resolveRequest({ id: "idle", inPlace: true });

  const batched = (read: () => boolean) =>
    withPlanningSourceValidation(() => room.actionGeometry?.batch(read) ?? read());

  function hasOwner(): boolean {
    if (isDisposed() || character.disposed || character.root !== root) return false;
    if (setting.getCharacter() !== character || setting.getRoom() !== room) return false;
    if (room.graph !== graph || !setting.active()) return false;
    const verdict = context.validate(receipt);
    // Moved furniture makes the pins stale, and leaves the owner.
    return verdict.status === "ready" || verdict.reason === "geometry-revision-changed";
  }

  function pin({ id, anchor }: ActionRequest, from: Vector3): PreparationPin | undefined {
    const source = sourceOf(anchor);
    if (!source || !anchorsFor(room, id).includes(source) || !isFinitePoint(from)) return undefined;
    const origin = from.clone();
    const facing = root.quaternion.clone();
    const world = capturePlanningWorld(room, source, { id });
    const read = () => [
      (source.poseGeometry ?? room.actionGeometry)?.getRevision(),
      anchorsFor(room, id).includes(source),
      ...surfacesFor(id, source).flatMap((face) => [surfaceCurrent(face), face?.getRevision()]),
    ];
    const pinned = read();
    const holds = () =>
      hasOwner() &&
      world.current() &&
      rotationGap(root.quaternion, facing) < 1e-10 &&
      isSameOrigin(setting.getOrigin(), origin) &&
      sameItems(read(), pinned);
    return { id, source, origin, current: () => batched(holds) };
  }

  return { pin, ownerCurrent: () => batched(hasOwner) };
}

export type FactPins = ReturnType<typeof createFactPins>;
