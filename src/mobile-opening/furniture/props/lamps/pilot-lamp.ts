/*
 * Stands an added lamp in the café and lets the resident switch it by touching its base. Room,
 * place and support are checked before anything is built, and a failed check gives undefined with
 * the scene unchanged. The model then becomes the body that `SwitchedLamp` drives, and its
 * revision number is what ties a touch to the state in which it was asked for.
 */
import { type Object3D, Vector3 } from "three";
import type { Triple } from "../../../../lib/numbers.ts";
import { isShownUnder, markRoomProp } from "../../../geometry/room-meshes.ts";
import type { FurnitureAction } from "../../world/furniture-action.ts";
import type { FurnitureWorld } from "../../world/furniture-world.ts";
import { isIdentityRoot } from "../../world/room-proofs.ts";
import { closeUpShots } from "../close-up.ts";
import { isSupported, verifiedObject } from "../prop-scene.ts";
import {
  isReviewedRoom,
  type LampPlace,
  REVIEWED_ROOMS,
  reviewedBakes,
} from "../reviewed-rooms.ts";
import type { LampTouchAction } from "./lamp-controller.ts";
import { BASE, buildPilotLamp, SHADE } from "./pilot-lamp-model.ts";
import { type LampBody, SwitchedLamp } from "./switched-lamp.ts";

const ID = "cafe-added-lamp";
const { cafe } = REVIEWED_ROOMS;

/** In the frame of the base. */
const TOUCH_POINT: Triple = [0, 0.0045, 0.0225];
const FRONT: Triple = [0, 0, 1];

class PilotLamp extends SwitchedLamp {
  readonly #base: Object3D;
  readonly #room: Pick<LampTouchAction, "roomRoot"> & { modelSha256: string };

  constructor(body: LampBody, base: Object3D, roomRoot: Object3D, modelSha256: string) {
    super(body, 0);
    this.#base = base;
    this.#room = { roomRoot, modelSha256 };
  }

  /**
   * The revision is taken now and compared at each later use, so a level set or a pause in between
   * voids the touch. A value that isn't finite gives no action at all.
   */
  createTouchAction(value: number): LampTouchAction | undefined {
    const [node, revision] = [this.#base, this.revision];
    const { roomRoot, modelSha256 } = this.#room;
    let attempted = false;
    // `sync` comes last, so the live scene is consulted only for a touch that could still count.
    const current = () => !attempted && !this.paused && this.revision === revision && this.sync();
    if (!Number.isFinite(value) || !current()) return undefined;
    return {
      id: `${this.action.id}:base-touch`,
      kind: "lamp-base-touch",
      roomRoot,
      evidence: {
        source: "explicit-new-prop",
        contact: "lamp-base-top-geometry",
        physicalSwitch: false,
        modelSha256,
      },
      current,
      target() {
        if (!current()) return undefined;
        // Worked out on each call, so it follows the base. Its y of 0.0045 is half the base's
        // height, which puts the point on the top face, and 0.0225 is well within the radius of
        // 0.07.
        const point = node.localToWorld(new Vector3(...TOUCH_POINT));
        return { point, normal: new Vector3(0, 1, 0).transformDirection(node.matrixWorld), node };
      },
      commit: () => {
        if (!current()) return false;
        // Set before the level changes, so the touch is used up even if `setLevel` refuses.
        attempted = true;
        return this.setLevel(value);
      },
    };
  }
}

function lampAction({ support, position: [x, y, z] }: LampPlace): FurnitureAction {
  // 0.24 + 0.125 = 0.365, slightly above the flattened dome's top at about 0.346. The frame's
  // centre is half of this above the table.
  const height = SHADE.y + SHADE.radius;
  return {
    id: ID,
    kind: "lamp",
    label: "台灯",
    sourceInstance: support.sourceInstance,
    worldPosition: [x, y + height, z],
    frame: { center: [x, y + height / 2, z], normal: FRONT, width: 2 * SHADE.radius, height },
    cameraFacing: { normal: FRONT, source: "authored-interaction-surface" },
    evidence: { content: "explicit-new-prop", node: support.parts[0] },
  };
}

/** Stands a table lamp, which faces +z, on its place in the café, if that is there and free. */
export function createPilotLamp(world: FurnitureWorld, place = reviewedBakes.lampPlace) {
  const { root, model, metadata } = world;
  // The place is written straight into the group's local position, which equals the world position
  // only under an identity root.
  if (!place || !isReviewedRoom(metadata, cafe) || !isIdentityRoot(root)) return undefined;
  const { support, position } = place;
  // The square around the round base, 0.14 on each side.
  const footprint = { base: position, width: 2 * BASE.radius, depth: 2 * BASE.radius };
  const isFree = verifiedObject(world, support) && isSupported(model, support.parts[0], footprint);
  if (!isFree) return undefined;
  const { group, base, shade, solids, glow, dispose } = buildPilotLamp();
  markRoomProp(group).name = ID;
  group.position.set(...position);
  root.add(group);
  // Gives the new parts valid world matrices before the first frame is drawn.
  group.updateMatrixWorld(true);
  const action = lampAction(place);
  const closeUp = { center: action.frame!.center, radius: 0.3, side: FRONT, elevation: 20 };
  const body: LampBody = {
    root: group,
    action,
    subject: solids,
    // Taking the group out of the root by other means also ends the lamp.
    isIntact: () => group.parent === root,
    isShown: () => isShownUnder(group, root),
    glow,
    shots: (aspect) => closeUpShots(closeUp, aspect),
    // The shade's origin is the middle of the dome's open lower edge, 0.24 above the table.
    source: () => shade.getWorldPosition(new Vector3()),
    dispose,
  };
  return new PilotLamp(body, base, root, cafe.modelSha256);
}
