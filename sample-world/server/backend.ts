/*
 * Answers API requests from a world index. A request is matched against the character package path
 * first, then must lie under the API root, where its path is split into collection, id and rest.
 * Account and space-interaction requests go to their own handlers; listings and single reads are
 * answered here. The state kept directly in createBackend is the map of share progress, which
 * makeShare fills and reads of a share use up.
 */
import { LIGHTS } from "../../src/lib/lights.ts";
import { currentSceneTime } from "../../src/mobile-opening/ambience/scene-clock.ts";
import { ACCOUNT_COLLECTION } from "../account-shell/account-service.ts";
import type { PlazaWireRow, WorldIndex } from "../world-format.ts";
import { createSocial, type SocialAnswer } from "./social.ts";
import {
  createSpaceInteractions,
  type ReadObjects,
} from "./space-interactions/space-interactions.ts";

/** How far the making of a shared room has come; a room without a say is ready. */
export interface ShareProgress {
  state: "queued" | "running" | "failed" | "needs_attention";
  percent?: number;
}

export interface Backend {
  handle(request: Request): Promise<Response>;
  /**
   * The share answers with these states, one a read, before it is ready. A last state of "failed"
   * or "needs_attention" stays.
   */
  makeShare(shareId: string, progress: readonly ShareProgress[]): void;
}

/** The API root is part of a service's identity, so it is checked and not merely skipped. */
const API_ROOT = "/tolvane/api/v1";
const CHARACTER_PACKAGES = "/ruskel/api/v1/character_package/list";

export function createBackend(world: WorldIndex, readObjects: ReadObjects): Backend {
  const underway = new Map<string, ShareProgress[]>();
  const social = createSocial(world);
  const spaces = createSpaceInteractions(world, readObjects);

  /** The next step of a share's making; a last failed one stays. */
  const nextProgress = (id: string) => {
    const steps = underway.get(id) ?? [];
    // Reading consumes a step. After [running, failed] the first read says running and all later
    // ones failed; after [running] alone the second read finds nothing, which shareRecord reports
    // as ready.
    return steps.length === 1 && isFinal(steps[0]) ? steps[0] : steps.shift();
  };

  const readShare = (id: string): Response => {
    const row = world.rows.find(({ public_share_id }) => public_share_id === id);
    // Progress is advanced only once the row is found, so a 404 uses up no step.
    return row ? success(shareRecord(world, row, nextProgress(id))) : failure(404, "not found");
  };

  return {
    async handle(request) {
      const path = new URL(request.url).pathname;
      if (path === CHARACTER_PACKAGES && request.method === "POST") {
        // A body that isn't JSON becomes null, which listPage answers with a 400 instead of
        // letting the request reject.
        return listPage(world.characterPackages ?? [], await request.json().catch(() => null));
      }
      if (!path.startsWith(`${API_ROOT}/`)) return failure(404, "unknown service");
      const [collection, id, ...rest] = path.slice(API_ROOT.length + 1).split("/");
      // These two handlers come before the checks on path length and method, since they take
      // deeper paths and judge the method themselves.
      if (collection === ACCOUNT_COLLECTION)
        return reply(await social(request, id, rest.join("/")));
      if (collection === "space-interactions" && id === "v1")
        return reply(await spaces(request, rest));
      if (rest.length > 0) return failure(404, "unknown path");
      if (collection === "space-plaza" && id === "list" && request.method === "POST") {
        return listPage(world.rows, await request.json().catch(() => null));
      }
      if (request.method !== "GET") return failure(405, "method not allowed");
      if (collection === "space-plaza") return readPublication(world, id);
      if (collection === "space-shares") return readShare(id);
      return failure(404, "unknown path");
    },
    makeShare(shareId, progress) {
      // Copied because nextProgress shifts steps off the array, which would otherwise empty the
      // caller's. A second call for the same share replaces whatever steps were left.
      underway.set(shareId, [...progress]);
    },
  };
}

const isFinal = ({ state }: ShareProgress) => state === "failed" || state === "needs_attention";

/** The code is a text: readers of share records refuse the number. */
const success = (data: unknown) => Response.json({ code: "200", data: inPresentLight(data) });

/** Covers show the rooms as the page does at this hour. */
function inPresentLight(data: unknown): unknown {
  const light = LIGHTS[Math.round(currentSceneTime().position)]!;
  // Going through text reaches the placeholder at any depth and yields a new object, so the world
  // index keeps its placeholders for the next hour.
  return JSON.parse(JSON.stringify(data).replaceAll("{{light}}", light));
}

const failure = (status: number, message: string) =>
  Response.json({ code: String(status), message, data: null }, { status });

/**
 * A number from a handler is an HTTP status to refuse with; anything else is the data.
 */
const reply = (answer: SocialAnswer) =>
  typeof answer === "number"
    ? failure(answer, "refused")
    : Response.json({ code: "200", data: answer });

function listPage(rows: readonly unknown[], body: { page?: unknown; page_size?: unknown } | null) {
  const { page, page_size: size } = body ?? {};
  if (!isPositive(page) || !isPositive(size) || size > 100) return failure(400, "invalid page");
  // Pages count from 1: page 2 of size 20 takes rows 20 to 39. A page past the end is no error but
  // has empty items beside the full total.
  const items = rows.slice((page - 1) * size, page * size);
  return success({ total: rows.length, page, page_size: size, items });
}

const isPositive = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) > 0;

function readPublication(world: WorldIndex, id: string): Response {
  const row = world.rows.find(({ publication_id }) => publication_id === id);
  if (!row) return failure(404, "not found");
  return success({ ...row, result: world.results[id] });
}

/**
 * A share carries either progress or a result, never both, and a missing percent counts as 0.
 * Results are looked up by publication id, but casts by share id.
 */
function shareRecord(world: WorldIndex, row: PlazaWireRow, progress?: ShareProgress) {
  return {
    id: row.public_share_id,
    state: progress?.state ?? "ready",
    ...(progress
      ? { progress: { percent: progress.percent ?? 0 } }
      : { result: world.results[row.publication_id] }),
    publication_id: row.publication_id,
    user_id: row.author.user_id,
    author: row.author,
    title: row.title,
    description: row.description,
    display_metadata: world.casts[row.public_share_id] ?? {},
  };
}
