import { expect, test } from "vitest";
import { data } from "./harness/room-page.ts";
import { shareSite, site, waitForRoom } from "./harness/site.ts";

shareSite({ residents: true, pets: true });

test("on a thin line the room comes first, then its resident, then pets, songs and more rooms", async () => {
  const row = site.world.rows.find(({ public_share_id: id }) => {
    const { resident, companions } = site.world.casts[id] as Record<string, { pets?: unknown[] }>;
    return (resident || companions) && companions?.pets?.length;
  })!;
  const page = await site.visit(`/app/?room=${row.public_share_id}`, {
    onThinLine: true,
    withStartup: true,
  });
  const asked = (pattern: RegExp) => site.requests.findIndex((request) => pattern.test(request));
  await waitForRoom(page, "ready");
  expect(JSON.parse((await data(page, "roomReveal"))!).status).toBe("partial");
  expect(asked(/AICharacter.*\.glb/)).toBe(-1);
  await page.locator('#viewport[data-presence="ready"]').waitFor({ timeout: 120_000 });
  const later = [/assets\/pets\/.*\.glb/, /\.mp3/, /"page":2,/];
  const resident = asked(/-locomotion\.glb/);
  expect(resident).toBeGreaterThan(asked(/AICharacter.*\.glb/));
  for (const pattern of later) {
    await expect.poll(() => asked(pattern)).toBeGreaterThan(resident);
  }
  expect(asked(/\.mp4/)).toBe(-1);
});
