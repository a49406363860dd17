import { onPageEvent } from "../../../lib/page-events.ts";
import { bindText } from "../../../localization/display-bindings.ts";
import { readStaticDisplayError } from "../../../localization/display-errors.ts";
import { resolvedShellLocale } from "../../../localization/shell-display-locale.ts";
import { setUiText, ui } from "../../../localization/ui-text.ts";
import { catalogShare } from "../../feed/catalog-client.ts";
import { refreshOpeningOfflineRoomLocale } from "../../feed/official-titles.ts";
import { createOpeningCatalog } from "../../feed/opening/opening-catalog.ts";
import {
  openingOfflineRoomCount,
  openingOfflineRooms,
} from "../../feed/opening/opening-offline-rooms.ts";
import { chooseOpeningRoom } from "../../feed/order/room-recommendations.ts";
import { loadOpeningPlazaCatalog, type OpeningCatalogResult } from "../../feed/plaza-catalog.ts";
import type { PlazaRoom, RoomEntry } from "../../feed/plaza-rooms.ts";
import { mergePlazaSceneMetadata } from "../../feed/plaza-scenes.ts";
import { matchesElements } from "../../feed/room-elements.ts";
import { authorSpaceBlocks, panelActive } from "../guards.ts";
import type { Home } from "../home.ts";
import type { RoomListOperations } from "../operations.ts";
import { roomAhead } from "../room/first-room.ts";
import { untilVisitorIsServed } from "../room/visitor-first.ts";

const requestedId = () => new URLSearchParams(location.search).get("room");

/** Where the rooms come from: the public catalogue, or the one room of an old share link. */
export function createCatalogReading(
  home: Home<"status" | "attached-room" | "room-list" | "caption" | "comments" | "plaza">,
): Pick<
  RoomListOperations,
  | "startCatalog"
  | "showFirstRoom"
  | "loadOpeningCatalog"
  | "requireCatalog"
  | "listMore"
  | "whenListed"
  | "suspendCatalog"
  | "resumeCatalog"
  | "renderCatalogNotice"
> {
  const { elements, peers, ops, state } = home;
  const notice = document.createElement("div");
  const message = document.createElement("span");
  const retry = document.createElement("button");
  /** The running read and what begins it again. */
  let reading: { controller: AbortController; again(): Promise<void> } | undefined;
  /** What a suspension has ended. */
  let interrupted: (() => Promise<void>) | undefined;
  let readLocale: string | undefined;
  /** Woken by the next commit, and by the end of the running read. */
  const waiting: (() => void)[] = [];
  const wake = () => {
    for (const resume of waiting.splice(0)) resume();
  };

  function startCatalog() {
    notice.className = "opening-catalog-notice";
    notice.setAttribute("role", "status");
    notice.hidden = true;
    retry.type = "button";
    retry.addEventListener("click", () => loadOpeningCatalog());
    notice.append(message, retry);
    elements.homeTop.append(notice);
    peers.catalog = createOpeningCatalog({
      initialCatalog: {
        rooms: openingOfflineRooms(resolvedShellLocale()),
        total: openingOfflineRoomCount,
        complete: false,
        error: null,
        offline: true,
      },
      read: readCatalog,
      onCommit: commitCatalog,
      onChange: renderCatalogNotice,
    });
    onPageEvent("marquil:display-locale-changed", onLocaleChange);
  }

  function showFirstRoom() {
    const { entry, entryError } = state.list;
    if (entry?.kind === "algorithm") openSharedScene();
    else if (entry || entryError) ops.showRoom();
    else {
      peers.catalog?.seed();
      loadOpeningCatalog();
    }
  }

  // Reading

  function beginReading(again: () => Promise<void>): AbortSignal {
    reading?.controller.abort();
    interrupted = undefined;
    reading = { controller: new AbortController(), again };
    return reading.controller.signal;
  }

  function endReading(signal: AbortSignal) {
    if (reading?.controller.signal === signal) reading = undefined;
    wake();
  }

  async function loadOpeningCatalog() {
    if (authorSpaceBlocks(home)) return;
    if (panelActive(home) && !state.page.productSceneRetained) return;
    const signal = beginReading(loadOpeningCatalog);
    if (previewOnly()) ops.status("加载中…", "loading");
    await peers.catalog?.load({ signal });
    endReading(signal);
    if (signal.aborted || !previewOnly()) return;
    ops.status("加载失败，请稍后重试", "empty", { retry: loadOpeningCatalog });
  }

  /** The preview's rooms have no files: until a live catalogue comes, there is nothing to show. */
  const previewOnly = () => peers.catalog?.snapshot().catalog?.offline === true;

  function requireCatalog() {
    if (!reading) loadOpeningCatalog();
  }

  async function whenListed(id: string) {
    const isListed = () => state.list.rooms.some((room) => room.id === id && !room.offlinePreview);
    if (previewOnly()) requireCatalog();
    while (reading && !isListed()) await new Promise<void>((resume) => waiting.push(resume));
  }

  async function listMore(isWanted: () => boolean) {
    // The running read may bring what is wanted, or the way to it.
    while (reading && isWanted()) await new Promise<void>((resume) => waiting.push(resume));
    const { readOn } = state.list;
    if (!readOn || authorSpaceBlocks(home) || !isWanted()) return;
    const { epoch } = peers.authorSpace;
    const signal = beginReading(() => listMore(isWanted));
    const whenFree = () => untilVisitorIsServed(home, signal);
    try {
      const result = await readOn({ signal, whenFree });
      if (signal.aborted || !peers.authorSpace.isDiscoveryEpoch(epoch)) return;
      appendRooms(result);
      if (result.error) return;
    } catch {
      // The rooms that are there go round; the next attempt comes by itself.
      return;
    } finally {
      endReading(signal);
    }
    return listMore(isWanted);
  }

  function suspendCatalog() {
    if (!reading) return;
    interrupted = reading.again;
    reading.controller.abort();
    reading = undefined;
  }

  function resumeCatalog() {
    interrupted?.();
  }

  async function readCatalog({
    signal,
    onFirstPage,
  }: Parameters<Parameters<typeof createOpeningCatalog>[0]["read"]>[0]) {
    const authorScopeEpoch = peers.authorSpace.epoch;
    const locale = resolvedShellLocale();
    readLocale = locale;
    const result = await loadOpeningPlazaCatalog({
      signal,
      locale,
      requestedId: requestedId(),
      whenFree: () => untilVisitorIsServed(home, signal),
      onFirstPage: (page) => onFirstPage({ ...page, authorScopeEpoch }),
    });
    return { ...result, authorScopeEpoch };
  }

  // Taking over

  /** A catalogue read before the visitor entered or left an author's rooms is of no use afterwards. */
  function commitCatalog(result: OpeningCatalogResult) {
    if (!peers.authorSpace.isDiscoveryEpoch(result.authorScopeEpoch ?? 0)) return;
    peers.feed?.cancel();
    const { openingElement } = state.list;
    const rooms = keepShownRoom(ops.orderForViewer(result.rooms), result);
    ops.setRoomList({ rooms, filtered: rooms, readOn: result.readOn });
    peers.plaza?.setRooms(rooms);
    if (openingElement.length) peers.plaza?.setFilter(openingElement);
    wake();
    // A planet needs two rooms; what stands beneath it tells why there are fewer.
    if (rooms.length < 2) peers.plaza?.close();
    if (rooms.length === 0) return showEmptyCatalog();
    const index = state.list.filtered.indexOf(state.list.current!);
    if (index >= 0) keepShowing(index);
    else chooseRoom(result);
    ops.offerPlanet();
  }

  /** Nothing moves that is there already: the visitor may be about to step to it. */
  function appendRooms({ rooms: listed, readOn }: OpeningCatalogResult) {
    const { rooms, filtered, openingElement } = state.list;
    const known = new Set(rooms.map(({ id }) => id));
    const added = ops.orderForViewer(listed.filter(({ id }) => !known.has(id)));
    const all = [...rooms, ...added];
    const matching = added.filter((room) => matchesElements(room, openingElement));
    const isFiltered = openingElement.length > 0;
    ops.setRoomList({
      rooms: all,
      filtered: isFiltered ? [...filtered, ...matching] : all,
      readOn,
    });
    if (added.length === 0) return;
    elements.viewport.dataset.total = String(state.list.filtered.length);
    elements.next.disabled = state.list.filtered.length < 2;
    peers.plaza?.setRooms(all);
  }

  /**
   * The shown room's own record takes its place in the new list, completed by the listed one. It also
   * stays when it stands in a part of the list that hasn't been read.
   */
  function keepShownRoom(rooms: RoomEntry[], { readOn }: OpeningCatalogResult): RoomEntry[] {
    const shown = state.list.current;
    if (!shown || shown.offlinePreview) return rooms;
    if (readOn && !rooms.some(({ id }) => id === shown.id)) return [...rooms, shown];
    return rooms.map((room) => {
      if (room.id !== shown.id || room.publicationId !== shown.publicationId) return room;
      const { source } = shown;
      return Object.assign(mergePlazaSceneMetadata(shown, room as PlazaRoom), { source });
    });
  }

  function showEmptyCatalog() {
    ops.setRoomList({ current: undefined, index: 0 });
    ops.clearRoom();
    renderRoomTexts();
    ops.status("暂无公开空间", "empty", { retry: loadOpeningCatalog });
  }

  function keepShowing(index: number) {
    const { filtered } = state.list;
    ops.setRoomList({ index });
    elements.viewport.dataset.total = String(filtered.length);
    elements.viewport.dataset.position = String(index + 1);
    elements.next.disabled = filtered.length < 2;
    renderRoomTexts();
  }

  function renderRoomTexts() {
    ops.showProfile();
    ops.renderCaption();
    ops.renderCommunity();
  }

  function chooseRoom({ offline }: OpeningCatalogResult) {
    if (state.list.filtered.length === 0) peers.plaza?.setFilter("all");
    const { filtered, current } = state.list;
    const chosen = chooseOpeningRoom(filtered, {
      requestedId: requestedId(),
      currentId: current?.id ?? roomAhead(),
    });
    const index = Math.max(0, filtered.indexOf(chosen!));
    ops.setRoomList({ index });
    if (!offline) return void ops.showRoom();
    ops.setRoomList({ current: filtered[index] });
    renderRoomTexts();
  }

  // What the page says about it

  function renderCatalogNotice() {
    if (authorSpaceBlocks(home)) return;
    const { catalog, loading, error } = peers.catalog?.snapshot() ?? {};
    const isUnfinished = !catalog?.offline && (loading || !catalog?.complete);
    notice.hidden = !catalog || !(error || isUnfinished);
    if (!catalog) return;
    const { complete, total, rooms } = catalog;
    notice.dataset.complete = String(complete);
    notice.dataset.loaded = String(rooms.length);
    notice.dataset.total = String(total);
    const reason = () => {
      if (loading) return ui("加载中…");
      if (!error || error === catalog.error) return ui("部分空间暂时无法读取");
      const authored = readStaticDisplayError(error);
      if (authored) return ui(authored.source, authored.values);
      return ui((error as Error).message || "加载失败，请稍后重试");
    };
    bindText(message, () => `${ui("样板间")} ${rooms.length} / ${total} · ${reason()}`);
    setUiText(retry, loading ? "加载中…" : "重新加载");
    retry.disabled = loading === true;
  }

  function onLocaleChange() {
    if (authorSpaceBlocks(home)) return;
    const locale = resolvedShellLocale();
    const catalog = peers.catalog?.snapshot().catalog;
    if (catalog?.offline)
      for (const room of catalog.rooms) refreshOpeningOfflineRoomLocale(room, locale);
    ops.renderCaption();
    renderCatalogNotice();
    if (readLocale && readLocale !== locale) loadOpeningCatalog();
  }

  // One shared room of the page's own catalogue

  async function openSharedScene() {
    const { entry } = state.list;
    if (!entry || authorSpaceBlocks(home)) return;
    const { epoch } = peers.authorSpace;
    const signal = beginReading(openSharedScene);
    const isCurrent = () => !signal.aborted && peers.authorSpace.isDiscoveryEpoch(epoch);
    ops.status("正在读取分享空间…", "loading");
    try {
      const room = await catalogShare(entry, { signal });
      if (!isCurrent()) return;
      if (room) {
        ops.setRoomList({ rooms: [room], filtered: [room], current: room, index: 0 });
        peers.plaza?.setRooms([room]);
      }
      ops.showRoom();
    } catch (error) {
      if (!isCurrent()) return;
      const text = (error as Error).message || "分享空间暂时无法读取";
      ops.status(text, "error", { retry: openSharedScene, error });
    } finally {
      endReading(signal);
    }
  }

  return {
    startCatalog,
    showFirstRoom,
    loadOpeningCatalog,
    requireCatalog,
    listMore,
    whenListed,
    suspendCatalog,
    resumeCatalog,
    renderCatalogNotice,
  };
}
