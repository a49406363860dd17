import { expect, test } from "vitest";
import { onRequest } from "./relay.ts";

const ID = "0123456789abcdef0123456789abcdef";

test("the retired relay refuses everything and tells old paths from unknown ones", async () => {
  const cases: [number, string, string?][] = [
    [410, `/opening-api/algorithm/room-bake/api/v1/scenes/${ID}`],
    [410, `/app/opening-api/algorithm/room-bake/api/assets/${ID}/maps/a-1.webp`],
    [410, "/Marquil-mobile/opening-api/ruskel/ruskel/api/v1/share-links/st_aB-9/space"],
    [403, `/opening-api/algorithm/room-bake/api/v1/scenes/${ID.toUpperCase()}`],
    [403, `/opening-api/algorithm/room-bake/api/v1/scenes/${ID}?x=1`],
    [403, `/x/opening-api/algorithm/room-bake/api/v1/scenes/${ID}`],
    [403, "/opening-api/other/a"],
    [405, "/opening-api/algorithm", "POST"],
  ];
  for (const [status, path, method] of cases) {
    const request = new Request(`https://www.tolvane.example${path}`, { method });
    const response = onRequest({ request });
    expect(response.status, path).toBe(status);
    expect(await response.json()).toMatchObject({ kind: "configuration" });
    expect(response.headers.get("Cache-Control")).toBe("no-store");
  }
  const head = new Request(`https://a.example${cases[0][1]}`, { method: "HEAD" });
  const response = onRequest({ request: head });
  expect([response.status, await response.text()]).toEqual([410, ""]);
});
