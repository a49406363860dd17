import { config } from "../../../distribution/deployment-config.ts";
import { setUiAttribute, setUiText } from "../../../localization/ui-text.ts";
import type { RoomEntry } from "../../feed/plaza-rooms.ts";
import { writeAuthorSpaceBookmark } from "../../social/authors/author-space-bookmark.ts";
import { miniShareLocator, syncMiniShareCard } from "../../social/mini-program/mini-share-card.ts";
import { captureRoomShareCover } from "../../social/mini-program/room-share-capture.ts";
import { openingShareUrl, shareOpening } from "../../social/sharing/action-share.ts";
import { currentRoomReady, pageVisible, panelActive, shareStillWanted } from "../guards.ts";
import type { Home } from "../home.ts";
import type { ShareOperations } from "../operations.ts";

/** What others get to see of a room: its link, its card and its cover. */
export function createShare(home: Home): ShareOperations {
  const { elements, make, peers, ops, state } = home;
  const { roomShare, dialog, dialogContent } = elements;
  let sharing = false;

  function startSharePublisher() {
    peers.sharePublisher = make.createRoomSharePublisher();
  }

  async function shareRoom() {
    const room = state.list.current;
    if (sharing || !room) return;
    let url: string;
    try {
      url = openingShareUrl(location.href, room, state.list.entry);
    } catch (error) {
      return ops.toast((error as Error).message, error);
    }
    sharing = true;
    roomShare.disabled = true;
    try {
      await shareAndReport(room, url);
    } finally {
      sharing = false;
      roomShare.disabled = false;
    }
  }

  async function shareAndReport(room: RoomEntry, url: string) {
    const operation_id = make.socialId();
    if (operation_id) ops.observe("operation_begin", { operation_id });
    const result = await shareOpening({
      url,
      title: room.title,
      notify: ops.toast,
      manualCopy: manualShareLink,
      isActive: () => shareStillWanted(home, room.id),
    });
    if (!operation_id) return;
    const { shared, copied, pending, cancelled } = result;
    const missed = pending ? "unknown" : cancelled ? "canceled" : "failed";
    ops.observe("space_share_result", {
      operation_id,
      share_id: room.id,
      action: shared ? "share" : "copy",
      outcome: shared || copied ? "success" : missed,
    });
  }

  function manualShareLink(url: string) {
    const heading = document.createElement("h2");
    heading.id = "dialogTitle";
    setUiText(heading, "复制分享链接");
    const hint = document.createElement("p");
    setUiText(hint, "长按或选中下方链接后复制，发送给朋友。");
    const link = document.createElement("textarea");
    link.className = "share-text";
    link.readOnly = true;
    link.value = url;
    setUiAttribute(link, "aria-label", "当前空间分享链接");
    link.addEventListener("click", () => link.select());
    dialogContent.replaceChildren(heading, hint, link);
    dialog.showModal();
    link.focus();
    link.select();
  }

  /** With a panel open the card names no room: its share menu must not forward what it hides. */
  function syncShareCard() {
    const { current, entry } = state.list;
    if (panelActive(home)) syncMiniShareCard(undefined, undefined);
    else {
      syncMiniShareCard(current, entry);
      const { active, returning, userId } = peers.authorSpace;
      if (active && !returning && current && current.ownerUserId === userId)
        writeAuthorSpaceBookmark({ userId, spaceId: current.id });
    }
    queuePublicRoomCover();
  }

  function queuePublicRoomCover() {
    const room = state.list.current;
    const { root, fingerprint, revision, staticRoom } = state.attached;
    const generation = state.load.requestId;
    const isWanted = () =>
      currentRoomReady(home) &&
      room === state.list.current &&
      root === state.attached.root &&
      generation === state.load.requestId &&
      !panelActive(home) &&
      pageVisible() &&
      !state.gpu.atlasSuspended &&
      lightingResident();
    const locator = miniShareLocator(room, state.list.entry);
    const { renderer, scene, camera } = home.stage;
    const bounds = state.view.roomBounds;
    const canCapture = root && bounds && renderer && scene && camera;
    if (!canCapture || !isWanted() || !(locator.id || locator.p))
      return peers.sharePublisher?.clear();
    peers.sharePublisher?.publish({
      scene: { ...locator, env: config.shareEnvironment },
      key: `${JSON.stringify(locator)}|${fingerprint}|${revision}`,
      active: isWanted,
      capture: () =>
        captureRoomShareCover({ renderer, scene, root, bounds, liveCamera: camera, staticRoom }),
    });
  }

  function lightingResident(): boolean {
    const { residency } = peers;
    const { textures } = state.lighting;
    return !residency || (!residency.busy && textures !== undefined && residency.ready(textures));
  }

  return { startSharePublisher, shareRoom, syncShareCard, queuePublicRoomCover };
}
