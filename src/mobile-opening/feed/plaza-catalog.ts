import { abortError, linkAbort } from "../../lib/abort.ts";
import { yieldTask } from "../../lib/yielding.ts";
import { resolvedShellLocale } from "../../localization/shell-display-locale.ts";
import { httpUrl, isSceneId, type ShareReadError, shareError } from "../reads/share-locator.ts";
import {
  isCount,
  isPublicationId,
  normalizePlazaRoom,
  type PlazaRoom,
  type PlazaRow,
  type RoomEntry,
  type WireAuthor,
} from "./plaza-rooms.ts";
import { findPublicRoom } from "./plaza-scenes.ts";
import {
  type PlazaReadOptions,
  PlazaTransportFailure,
  plazaFormatError,
  readPlaza,
} from "./plaza-transport.ts";
import { publicAuthorProfileId } from "./room-presentation.ts";

const PAGE_SIZE = 50;
/** Enough rooms for a long visit. What follows in a longer list comes as it is needed. */
const FIRST_STRETCH_PAGES = 20;
/** Bounds the load on the public API while the pages after the first arrive side by side. */
const PARALLEL_READERS = 3;
const LIST_PATH = "/space-plaza/list";

export type OpeningCatalogResult = {
  rooms: RoomEntry[];
  /** Number of public rooms, whether or not all of them arrived. */
  total: number;
  /** Nothing that was asked for is missing; a long list may still go on. */
  complete: boolean;
  /** The first failure that left the catalogue incomplete. */
  error: Error | null;
  /** Set for the rooms that stand in until the live catalogue arrives. */
  offline?: boolean;
  /** The home's author-space epoch at the time of the read. */
  authorScopeEpoch?: number;
  /**
   * Reads as many pages again as are here, and those that failed; absent once the whole list is here.
   * Answers all rooms that have come since the first page.
   */
  readOn?: (stretch: Stretch) => Promise<OpeningCatalogResult>;
};

export type Stretch = {
  signal?: AbortSignal | null;
  /** Awaited before each page, so that the list holds up nothing that the visitor waits for. */
  whenFree?: () => Promise<void>;
};

export type CatalogReadOptions = Omit<PlazaReadOptions, "body">;

type PlazaPage = { total: number; items: unknown[] };

/** The list changed between two of its pages. */
function changedListError(): ShareReadError {
  return shareError("广场内容已更新，请重新加载");
}

function validatePage(data: Record<string, unknown>, page: number, total?: number): PlazaPage {
  const { items } = data;
  if (!isCount(data.total)) throw plazaFormatError();
  if (total !== undefined && data.total !== total) throw changedListError();
  const expected = Math.min(PAGE_SIZE, Math.max(0, data.total - (page - 1) * PAGE_SIZE));
  const valid = data.page === page && data.page_size === PAGE_SIZE && Array.isArray(items);
  if (!valid || items.length !== expected) throw plazaFormatError();
  return { total: data.total, items };
}

/** Reads one page; every page of one reader goes out in the same language and ends with it. */
function pageReader(path: string, options: CatalogReadOptions, extra: Record<string, unknown>) {
  const locale = options.locale ?? resolvedShellLocale();
  return async (page: number, signal?: AbortSignal | null, total?: number): Promise<PlazaPage> => {
    const body = { ...extra, page, page_size: PAGE_SIZE };
    return validatePage(await readPlaza(path, { ...options, locale, signal, body }), page, total);
  };
}

/** Runs `read` for the pages from 2 on, a few at a time, as long as `isWanted` agrees. */
async function readLaterPages(
  isWanted: (page: number) => boolean,
  read: (page: number) => Promise<void>,
): Promise<void> {
  let next = 2;
  const reader = async () => {
    while (isWanted(next)) await read(next++);
  };
  await Promise.all(Array.from({ length: PARALLEL_READERS }, reader));
}

/** All rows of a public list, or a failure: no page may be missing or change in between. */
export async function loadPlazaPages(
  path: string,
  options: CatalogReadOptions = {},
  extra: Record<string, unknown> = {},
): Promise<PlazaRow[]> {
  const link = linkAbort(options.signal);
  try {
    const read = pageReader(path, options, extra);
    const first = await read(1, link.signal);
    const pages = [first.items];
    const last = Math.ceil(first.total / PAGE_SIZE);
    await readLaterPages(
      (page) => page <= last,
      async (page) => {
        pages[page - 1] = (await read(page, link.signal, first.total)).items;
      },
    );
    const rows = pages.flat() as PlazaRow[];
    const ids = new Set(rows.map((row) => row?.publication_id).filter(isPublicationId));
    if (ids.size !== rows.length) throw changedListError();
    return rows;
  } finally {
    link.abort();
    link.release();
  }
}

/** Every public room, or a failure. */
export async function loadPlazaCatalog(options: CatalogReadOptions = {}): Promise<PlazaRoom[]> {
  const rooms = (await loadPlazaPages(LIST_PATH, options)).map(normalizePlazaRoom);
  if (new Set(rooms.map((room) => room.id)).size !== rooms.length) throw plazaFormatError();
  return rooms;
}

/**
 * The homepage's hold on the public list. Rooms are published and withdrawn while it is read, which
 * moves all others along: what comes twice counts once, and what slips through comes next time.
 */
function createListHold(options: CatalogReadOptions) {
  const read = pageReader(LIST_PATH, options, {});
  const pages: PlazaRoom[][] = [];
  const seen = new Set<string>();
  let total = 0;

  function add(page: number, rooms: PlazaRoom[]): void {
    const fresh = rooms.filter(({ id, publicationId }) => {
      const ids = [`share ${id}`, `publication ${publicationId}`];
      if (ids.some((known) => seen.has(known))) return false;
      for (const known of ids) seen.add(known);
      return true;
    });
    pages[page - 1] = [...(pages[page - 1] ?? []), ...fresh];
  }

  async function readPage(page: number, signal?: AbortSignal | null): Promise<void> {
    const answer = await read(page, signal);
    add(page, answer.items.map(normalizePlazaRoom));
    total = answer.total;
  }

  async function readOn({ signal, whenFree }: Stretch): Promise<OpeningCatalogResult> {
    // Doubled each time: whoever shows the rooms arranges them anew after each stretch.
    const limit = Math.max(FIRST_STRETCH_PAGES, 2 * pages.length);
    const failures: unknown[] = [];
    await readLaterPages(
      (page) => page <= Math.min(limit, Math.ceil(total / PAGE_SIZE)) && failures.length === 0,
      async (page) => {
        if (pages[page - 1]) return;
        await whenFree?.();
        await readPage(page, signal).catch((error) => failures.push(error));
      },
    );
    if (signal?.aborted) throw abortError();
    const refusal = failures.find((error) => !(error instanceof PlazaTransportFailure));
    if (refusal) throw refusal;
    return result((failures[0] as PlazaTransportFailure | undefined) ?? null);
  }

  function result(error: Error | null = null): OpeningCatalogResult {
    const isWhole = !error && pages.length * PAGE_SIZE >= total;
    const rooms = pages.flat();
    return { rooms, total, complete: !error, error, ...(!isWhole && { readOn }) };
  }

  return { add, readPage, readOn, result, has: (id: string) => seen.has(`share ${id}`) };
}

/**
 * The homepage catalogue. The first page is handed over as soon as it is valid; later pages that
 * cannot be reached leave the result incomplete, while a wrong answer fails the whole read.
 */
export async function loadOpeningPlazaCatalog({
  onFirstPage,
  requestedId,
  whenFree,
  ...options
}: CatalogReadOptions & {
  onFirstPage?: (result: OpeningCatalogResult) => void;
  /** A public room that comes with the first page, however far down the list it stands. */
  requestedId?: string | null;
  whenFree?: Stretch["whenFree"];
} = {}): Promise<OpeningCatalogResult> {
  const list = createListHold(options);
  const { signal } = options;
  await list.readPage(1, signal);
  if (requestedId && !list.has(requestedId)) {
    const room = await findPublicRoom(requestedId, options).catch(() => null);
    if (room) list.add(1, [room]);
  }
  // Whoever takes the rooms over lays the page out, and a touch may wait before that.
  await yieldTask();
  if (signal?.aborted) throw abortError();
  const first = list.result();
  onFirstPage?.({ ...first, complete: first.total <= PAGE_SIZE });
  return list.readOn({ signal, whenFree });
}

export type AuthorRecord = {
  /** Public profile id, when the public record proves one. */
  id: string | null;
  socialUserId?: string;
  nickname?: string;
  avatarUrl: string | null;
  rooms: RoomEntry[];
};

export type AuthorDirectory = {
  rooms: Map<string, RoomEntry>;
  byScene: Map<string, AuthorRecord>;
};

/** Who made a room, from its public share record. */
export async function loadPlazaAuthorDirectory(
  signal: AbortSignal | null | undefined,
  room: RoomEntry,
): Promise<AuthorDirectory> {
  if (!isSceneId(room.id)) throw plazaFormatError();
  const share = await readPlaza(`/space-shares/${room.id}`, { signal });
  if (share.id !== room.id || share.state !== "ready") throw plazaFormatError();
  const author = share.author as WireAuthor | null | undefined;
  const owner = typeof share.user_id === "string" ? share.user_id : null;
  const id = publicAuthorProfileId(author, owner);
  const record: AuthorRecord = {
    id,
    ...(id !== null && { socialUserId: id }),
    nickname: author?.nickname,
    avatarUrl: httpUrl(author?.avatar_url),
    rooms: [],
  };
  return { rooms: new Map([[room.id, room]]), byScene: new Map([[room.id, record]]) };
}
