import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright";
import type { Vector3 } from "three";
import { describe, expect, inject, it, onTestFinished } from "vitest";
import { openStoredRoom } from "../sample-world/stored-room.ts";
import type { WorldIndex } from "../sample-world/world-format.ts";
import { officialRooms } from "../src/mobile-opening/feed/official-rooms.ts";
import {
  createActor,
  jointOf,
  startResident,
} from "../src/mobile-opening/legacy-human/testing/test-resident.ts";
import { prepareLegacyHumanPublishedStartup } from "../src/mobile-opening/published-floor/legacy-human-published-room.ts";
import { prepareTolvaneHumanPublishedStartup } from "../src/mobile-opening/published-floor/tolvane-runtime-published-room.ts";
import { told } from "./harness/resident-page.ts";
import { openSite, waitForRoom } from "./harness/site.ts";

const worldDir = inject("worldDir");
const world: WorldIndex = JSON.parse(await readFile(join(worldDir, "index.json"), "utf8"));

const resultOf = (row: number) => world.results[world.rows[row].publication_id];

async function moveIn(row: number, start: typeof prepareLegacyHumanPublishedStartup) {
  const { context, reader } = await openStoredRoom(
    worldDir,
    resultOf(row),
    world.rows[row].public_share_id,
  );
  const character = createActor();
  const startup = await start(context, {
    reader,
    getCharacter: () => character,
    getOccupants: () => [],
  });
  if (startup.status !== "ready") throw new Error(`${startup.reason} ${startup.detail}`);
  character.root.position.copy(startup.point);
  const resident = startResident(startup.room, { character });
  const hipsFrom = (point: Vector3) => jointOf(character, "Hips").distanceTo(point);
  return { room: startup.room, hipsFrom, ...resident };
}

it("gives every room that a visit may open with a resident and a sidecar, and leaves some without", () => {
  for (const row of officialRooms.keys()) {
    expect(resultOf(row).navigation_artifact).toBeDefined();
    expect(world.casts[world.rows[row].public_share_id]).toHaveProperty(
      "companions.character.name",
    );
  }
  expect(world.rows.some((_, row) => !resultOf(row).navigation_artifact)).toBe(true);
});

describe.each([
  ["living room", 0, "historical-v2-live"],
  ["bedroom", 1, "historical-v3-live"],
  ["studio", 2, "historical-v2-live"],
])("in the %s", (_, row, source) => {
  it("the resident walks the sidecar's own graph to every seat, sits, and walks back", async () => {
    const { room, driver, until, walkTo, at, hipsFrom } = await moveIn(
      row,
      prepareLegacyHumanPublishedStartup,
    );
    expect(room.anchors.seats.length).toBeGreaterThan(1);
    for (const anchor of room.anchors.seats) {
      expect(driver.dispatch({ id: "relax", anchor, manual: true }), anchor.key).toMatchObject({
        accepted: true,
      });
      until(({ phase }) => phase === "contact");
      expect(driver.state).toMatchObject({ movementPolicy: "walk", entryFallback: null });
      expect(hipsFrom(anchor.position)).toBeLessThan(0.25);
    }
    expect(walkTo(room.home)).toMatchObject({ accepted: true });
    until(({ terminal }) => terminal);
    expect(at.distanceTo(room.home)).toBeLessThan(0.01);
  });

  it("the resident reads, waters and rests by the clock, on the playable floor", async () => {
    const { room, driver, until, run, at, hipsFrom } = await moveIn(
      row,
      prepareTolvaneHumanPublishedStartup,
    );
    expect(room.navigationArtifact?.source).toBe(source);
    function settleAt(hour: number, activity: string) {
      driver.setMinutes(hour * 60);
      until(({ id, phase }) => id === activity && phase === "contact");
      run(1);
    }
    settleAt(11, "read");
    expect(hipsFrom(room.work!.position)).toBeLessThan(0.25);
    settleAt(17, "plant");
    expect(at.distanceTo(room.plant!.approach)).toBeLessThan(0.05);
    settleAt(19, "relax");
    expect(hipsFrom(room.relax!.position)).toBeLessThan(0.25);
  });
});

it("the page takes the sidecars of both versions, also late, and does without one that is cut", async () => {
  const site = await openSite({ residents: true });
  onTestFinished(() => site.close());
  async function expectNavigation(
    row: number,
    status: object,
    before?: (page: Page) => Promise<unknown>,
  ) {
    const address = `/app/?room=${world.rows[row].public_share_id}`;
    const page = await site.visit(address, { savesData: true, before });
    await waitForRoom(page, "ready");
    await expect.poll(() => told(page, "presenceNavigationArtifact")).toMatchObject(status);
    await site.endVisits();
  }
  await expectNavigation(0, { source: "historical-v2-live" });
  await expectNavigation(1, { source: "historical-v3-live" });
  await expectNavigation(0, { source: "historical-v2-live" }, (page) =>
    // The first answer never comes.
    page.route(/navigation_artifact\.json/, () => {}, { times: 1 }),
  );
  site.faults.add("navigation_artifact.json", "cut");
  await expectNavigation(0, { source: "local-live", sidecarStatus: "fallback" });
  expect(site.errors).toEqual([]);
});
