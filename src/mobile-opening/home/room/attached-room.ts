import { Box3, Vector3 } from "three";
import { displayError } from "../../../localization/display-errors.ts";
import { setUiAttribute } from "../../../localization/ui-text.ts";
import { forgetLoadedRoomIdentity } from "../../room-files/loaded-room-identity.ts";
import type { RoomCutaway } from "../../room-files/room-manifest.ts";
import { prepareStaticRoom } from "../../scene/static-room.ts";
import type { Home } from "../home.ts";
import type { AttachedRoomOperations } from "../operations.ts";
import { type AttachedState, emptyAttachedRoom } from "../state.ts";

const CANVAS_LABEL =
  "{p0}，点击地板让人偶走过去、点击可交互家具使用；上下左右拖动旋转、双指缩放和平移，单指双击局部放大、再次双击返回；在下方区域上下滑动切换样板间";

/** `#viewport` data that describes the attached room only. */
const ROOM_ATTRIBUTES = [
  "model",
  "lighting",
  "lightingFrom",
  "lightingTo",
  "lightingMix",
  "lightingPosition",
  "lightingReady",
  "roomWarmup",
  "roomWarmupStage",
  "roomIntegrity",
];

/** The one room that stands in the scene, from its parsed model to its last texture. */
export function createAttachedRoom(
  home: Home<
    "draw" | "atlas-maps" | "lighting-control" | "lifecycle" | "presence-host" | "camera-view"
  >,
): AttachedRoomOperations {
  const { elements, peers, ops } = home;
  const { viewport } = elements;
  const attached: AttachedState = home.state.attached;

  function attachRoom(room: Parameters<AttachedRoomOperations["attachRoom"]>[0]) {
    const { root, metadata, result } = room;
    if (!root || !result) return;
    const cutaway = usableCutaway(metadata?.cutaway);
    // Noted first, so that a room whose walls can't be prepared is cleared like any other.
    Object.assign(attached, room, { cutaway });
    home.stage.scene?.add(root);
    refreshStaticRoom();
    const bounds = new Box3().setFromObject(root);
    // No camera could be placed before it, and nothing would be seen.
    if (!Number.isFinite(bounds.getSize(new Vector3()).length()))
      throw displayError("空间暂时无法加载，请重试");
    ops.frameRoom({ bounds, modelUrl: result.model_url });
    const report = root.userData.bakedRoomIntegrity;
    viewport.dataset.roomIntegrity = JSON.stringify(
      report ?? { version: 1, status: "unchanged-or-unchecked" },
    );
    viewport.dataset.model = result.model_url;
    labelCanvas();
  }

  function labelCanvas() {
    const canvas = home.stage.renderer?.domElement;
    if (!canvas) return;
    canvas.setAttribute("role", "img");
    setUiAttribute(canvas, "aria-label", CANVAS_LABEL, {
      p0: home.state.list.current?.title ?? "",
    });
  }

  function refreshStaticRoom() {
    if (attached.root) attached.staticRoom = prepareStaticRoom(attached.root, attached.cutaway);
  }

  function clearRoom() {
    ops.invalidateVisibilityResume();
    peers.sharePublisher?.clear();
    peers.furniture?.clear();
    peers.screensaver.exit({ restoreFocus: false });
    ops.study()?.detach();
    peers.presence?.detach();
    removeRoot();
    ops.releaseLighting();
    peers.metrics?.reset();
    ops.publishAtlasMemory();
    Object.assign(attached, emptyAttachedRoom());
    ops.forgetRoomFrame();
    if (home.stage.renderer) home.stage.renderer.domElement.hidden = true;
    for (const name of ROOM_ATTRIBUTES) delete viewport.dataset[name];
  }

  function removeRoot() {
    const { renderer } = home.stage;
    const { root } = attached;
    if (root) {
      forgetLoadedRoomIdentity(root);
      root.removeFromParent();
      ops.disposeModel(root);
      renderer?.clear();
    }
    // The last frame's list would keep the room's geometry in memory until another room is drawn.
    renderer?.renderLists.dispose();
  }

  return {
    attachRoom,
    renewRoom: (room) => {
      Object.assign(attached, room);
    },
    refreshStaticRoom,
    clearRoom,
    labelCanvas,
  };
}

function usableCutaway(cutaway: RoomCutaway | undefined): RoomCutaway | undefined {
  return cutaway?.nodeEdges && cutaway.polygon?.length ? cutaway : undefined;
}
