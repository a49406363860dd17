import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { request as sendHttp } from "node:http";
import { request as sendHttps } from "node:https";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, expect, test } from "vitest";
import type { WorldIndex } from "../world-format.ts";
import { type LocalServer, type ServerOptions, startServer } from "./server.ts";

const share = "5f0c1d2e3a4b5c6d7e8f90a1b2c3d4e5";
const publication = "0199a3b4-c5d6-7e8f-9a0b-1c2d3e4f5a6b";
const root = `/room-bake-compute/${share}/0123456789abcdef01234567/`;

const world: WorldIndex = {
  schema: 1,
  seed: 1,
  rooms: [{ key: "living", title: "晨光客厅", root, files: ["results.json", "scene.glb"] }],
  rows: [
    {
      publication_id: publication,
      public_share_id: share,
      title: "晨光客厅",
      public_share_url: null,
      elements: [{ id: "wood" }],
      is_featured: true,
      featured_rank: 1,
      can_apply: false,
      favorite_count: 0,
      comment_count: 0,
      cover_url: `{{models}}${root}cover_{{light}}.webp`,
      author: { nickname: "小林", source: "user", user_id: "u1", profile_user_id: "u1" },
      published_at: "2026-09-01T08:00:00Z",
    },
  ],
  results: {
    [publication]: {
      model_url: `{{models}}${root}scene.glb`,
      manifest_url: `{{models}}${root}manifest.json`,
      bindings_url: `{{models}}${root}bindings.json`,
      objects_url: `{{models}}${root}objects.json`,
      states: ["day_open_off"],
      model_sha256: "0".repeat(64),
      source_digest: "1".repeat(64),
    },
  },
  casts: { [share]: { companions: { scene_id: share, pets: [] } } },
};

const files: Record<string, string> = {
  "site/app/index.html": "<title>page</title>",
  "site/mobile-assets/auth/home-day-bed-landing-v5.webp": "photograph",
  "world/index.json": JSON.stringify(world),
  [`world/store${root}results.json`]: `{"model_url":"{{models}}${root}scene.glb"}`,
  [`world/store${root}scene.glb`]: "0123456789",
  "world/secret": "not below the store",
};

const cleanups: (() => Promise<void>)[] = [];
afterEach(async () => {
  for (const cleanup of cleanups.splice(0)) await cleanup();
});

async function start(options: Partial<ServerOptions> = {}): Promise<LocalServer> {
  const folder = await mkdtemp(join(tmpdir(), "sample-world-"));
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), text);
  }
  const server = await startServer({
    siteDir: join(folder, "site"),
    worldDir: join(folder, "world"),
    ...options,
  });
  cleanups.push(server.close, () => rm(folder, { recursive: true }));
  return server;
}

interface Answer {
  status: number;
  headers: Record<string, unknown>;
  body: string;
}

/** Reaches the server by any of its names, which Node by itself wouldn't lead to this machine. */
function ask(
  { port }: LocalServer,
  address: string,
  { body, ...options }: { method?: string; headers?: Record<string, string>; body?: unknown } = {},
): Promise<Answer> {
  const url = new URL(address);
  const send = url.protocol === "https:" ? sendHttps : sendHttp;
  return new Promise((resolve, reject) => {
    const request = send(
      {
        host: "127.0.0.1",
        port,
        path: url.pathname + url.search,
        rejectUnauthorized: false,
        ...options,
        headers: { host: url.host, ...options.headers },
      },
      (response) => {
        const chunks: Buffer[] = [];
        response.on("data", (chunk) => chunks.push(chunk));
        response.on("error", reject);
        response.on("end", () =>
          resolve({
            status: response.statusCode!,
            headers: response.headers,
            body: Buffer.concat(chunks).toString("latin1"),
          }),
        );
      },
    );
    request.on("error", reject);
    request.end(body && JSON.stringify(body));
  });
}

const dataOf = ({ body }: Answer) => JSON.parse(Buffer.from(body, "latin1").toString()).data;

test("a page of the list, a publication and its share tell the same room, on this server", async () => {
  const server = await start({ rows: 120 });
  const api = `${server.origins.cnProductionApi}/tolvane/api/v1`;
  const pages = [1, 2, 3].map((page) =>
    ask(server, `${api}/space-plaza/list`, { method: "POST", body: { page, page_size: 50 } }),
  );
  const lists = (await Promise.all(pages)).map(dataOf);
  expect(lists.map(({ total, items }) => [total, items.length])).toEqual([
    [120, 50],
    [120, 50],
    [120, 20],
  ]);
  const rows = lists.flatMap(({ items }) => items);
  expect(new Set(rows.map(({ publication_id }) => publication_id)).size).toBe(120);
  expect(rows[0].cover_url).toMatch(/cover_(day|evening|night)\.webp$/);

  const added = rows[119];
  expect(added.publication_id).toMatch(/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/);
  const detail = dataOf(await ask(server, `${api}/space-plaza/${added.publication_id}`));
  const shared = dataOf(await ask(server, `${api}/space-shares/${added.public_share_id}`));
  expect(detail.result.model_url).toBe(`${server.origins.cnModelStore}${root}scene.glb`);
  expect(shared).toMatchObject({ id: added.public_share_id, state: "ready", user_id: "u1" });
  expect(shared.result).toEqual(detail.result);
  expect(shared.display_metadata.companions.scene_id).toBe(added.public_share_id);
});

test("a share in the making passes through its states", async () => {
  const server = await start();
  const address = `${server.origins.cnProductionApi}/tolvane/api/v1/space-shares/${share}`;
  server.backend.makeShare(share, [{ state: "queued" }, { state: "running", percent: 40 }]);
  const reads = [];
  for (let read = 0; read < 3; read += 1) reads.push(dataOf(await ask(server, address)));
  expect(reads.map(({ state, progress }) => [state, progress?.percent])).toEqual([
    ["queued", 0],
    ["running", 40],
    ["ready", undefined],
  ]);
  expect(reads[1].result).toBeUndefined();
});

test("stores answer as those do that nobody has set up for these pages", async () => {
  const server = await start();
  const store = server.origins.cnModelStore;
  const index = await ask(server, `${store}${root}results.json`);
  expect(JSON.parse(index.body).model_url).toBe(`${store}${root}scene.glb`);

  const model = `${store}${root}scene.glb`;
  const part = await ask(server, model, { headers: { range: "bytes=2-4", origin: "https://a.b" } });
  expect(part).toMatchObject({ status: 206, body: "234" });
  expect(part.headers).toMatchObject({
    "access-control-allow-origin": "*",
    "content-range": "bytes 2-4/10",
    "content-type": "model/gltf-binary",
  });
  const past = await ask(server, model, { headers: { range: "bytes=10-" } });
  expect(past.status).toBe(416);
  const packed = await ask(server, model, { headers: { "accept-encoding": "gzip" } });
  expect(packed.headers).toMatchObject({ "content-encoding": "gzip" });
  expect(packed.headers).not.toHaveProperty("access-control-allow-origin");
  const again = await ask(server, model, {
    headers: { "if-none-match": `${packed.headers.etag}` },
  });
  expect(again.status).toBe(304);
  expect((await ask(server, `${store}/%2e%2e/secret`)).status).toBe(403);
  expect((await ask(server, `${server.origins.productWeb}/app/`)).body).toContain("page");
});

test("one line spoils any request", async () => {
  const server = await start();
  const model = `${server.origins.cnModelStore}${root}scene.glb`;
  server.faults.add("scene.glb", { status: 429, retryAfter: 7 }, 1);
  expect(await ask(server, model)).toMatchObject({ status: 429, headers: { "retry-after": "7" } });
  expect((await ask(server, model)).body).toBe("0123456789");

  const repair = server.faults.add(/scene\.glb/, "flip");
  expect((await ask(server, model)).body).toBe("01234\xca6789");
  repair();
  server.faults.add("scene.glb", "cut", 1);
  await expect(ask(server, model)).rejects.toThrow();

  server.faults.add('"page":2', 500);
  const list = `${server.origins.cnProductionApi}/tolvane/api/v1/space-plaza/list`;
  const statuses = [1, 2].map(async (page) => {
    const answer = await ask(server, list, { method: "POST", body: { page, page_size: 50 } });
    return answer.status;
  });
  expect(await Promise.all(statuses)).toEqual([200, 500]);

  server.faults.add("scene.glb", "stall");
  const silence = new Promise((resolve) => setTimeout(resolve, 100, "silence"));
  const stalled = ask(server, model);
  stalled.catch(() => {});
  expect(await Promise.race([stalled, silence])).toBe("silence");
});

test("requests that can't be read are refused, and the next one is answered", async () => {
  const server = await start();
  const host = `Host: localhost:${server.port}`;
  const page = "GET /app/ HTTP/1.1";
  const broken = [
    ["TRACE / HTTP/1.1", host],
    ["OPTIONS * HTTP/1.1", host],
    [`GET ${server.origins.productWeb}/app/ HTTP/1.1`, host],
    [page, "Host: local host"],
    [page, "Host: localhost:port"],
  ];
  for (const lines of broken) expect(await sendLines(server, lines)).toMatch(/^HTTP\/1.1 400/);
  // It breaks off: less comes than was announced.
  await sendLines(server, ["POST / HTTP/1.1", host, "Content-Length: 9"], "{");
  expect((await ask(server, `${server.origins.productWeb}/app/`)).status).toBe(200);
});

/** Sends just these lines and hangs up; the answer, if one came. */
function sendLines({ port }: LocalServer, lines: string[], body = ""): Promise<string> {
  return new Promise((resolve) => {
    let answer = "";
    const socket = connect(port, "127.0.0.1", () =>
      socket.end([...lines, "Connection: close", "", body].join("\r\n")),
    );
    socket.on("data", (part) => {
      answer += part;
    });
    socket.on("error", () => {});
    socket.on("close", () => resolve(answer));
  });
}

test("over https it plays the reserved names with pictures for the start", async () => {
  const server = await start({ secure: true });
  const { contentService } = server.origins;
  const path = "/data-console/content/startup-art/manifest.json";
  const manifest = JSON.parse((await ask(server, contentService + path)).body);
  const { image_url } = manifest.items[0];
  expect(new URL(image_url).origin).toBe(contentService);
  expect((await ask(server, image_url)).body).toBe("photograph");
});
