import { describe, expect, it } from "vitest";
import { openAdaptiveRoom } from "../../room-model/testing/adaptive-room.ts";
import {
  createSlowSkinCheck,
  isTrunk,
  posedVertices,
  watchPlantedFeet,
} from "../contact-pose/testing/slow-check.ts";
import { directResident, type Frame, phasesOf } from "./testing/directed-resident.ts";

async function sendToBed(key: Parameters<typeof openAdaptiveRoom>[0]) {
  const { room } = await openAdaptiveRoom(key);
  const resident = await directResident(room);
  const [bed] = room.anchors.beds;
  await resident.sendTo({ id: "sleep", label: "sleep", anchor: bed });
  await resident.until(({ phase }) => phase === "enter", 60);
  async function getUp(): Promise<Frame[]> {
    expect(resident.director.command({ id: "idle", label: "idle", destination: room.home })).toBe(
      true,
    );
    await resident.until(({ phase }) => phase === "exit", 1);
    return resident.until(({ phase }) => phase !== "exit");
  }
  return { ...resident, room, bed, getUp, beside: resident.root.position.clone() };
}

describe("a resident sent to bed", () => {
  it.each(["bedroom", "records", "routine"] as const)(
    "sleeps in the %s and gets up",
    async (key) => {
      const { character, root, room, bed, director, until, run, getUp, beside } =
        await sendToBed(key);
      const overlaps = createSlowSkinCheck(room.geometryRoot!);
      const feet = watchPlantedFeet(character, room.geometryRoot!);
      const deepest = { trunk: 0, limb: 0 };
      let shown = 0;
      const wayIn = await until(({ phase }) => {
        // The turn and the sitting down.
        if (++shown < 60) feet.look();
        for (const overlap of shown % 8 ? [] : overlaps(character)) {
          const part = isTrunk(overlap) ? "trunk" : "limb";
          deepest[part] = Math.max(deepest[part], overlap.depth);
        }
        return phase !== "enter";
      });
      expect(Math.max(...wayIn.map(({ step }) => step))).toBeLessThan(0.06);
      expect(deepest.trunk).toBeLessThan(0.01);
      expect(deepest.limb).toBeLessThan(0.02);
      expect(feet.slip).toBeLessThan(0.01);

      const asleep = await run(2);
      expect(phasesOf(asleep)).toEqual(["contact"]);
      expect(asleep.at(-1)).toMatchObject({ sleeping: true, step: 0 });
      const headGaps = posedVertices(character).flatMap(({ bone, at }) => {
        const pillow = bone === "Head" && bed.contactSurface!.sample(at.x, at.z);
        return pillow ? [at.y - pillow.y] : [];
      });
      expect(Math.min(...headGaps)).toBeGreaterThan(-0.002);
      expect(Math.min(...headGaps)).toBeLessThan(0.04);
      expect(overlaps(character)[0]?.depth ?? 0).toBeLessThan(0.01);

      const wayOut = await getUp();
      expect(Math.max(...wayOut.map(({ step }) => step))).toBeLessThan(0.08);
      expect(root.position.distanceTo(beside)).toBeLessThan(0.003);
      await until(({ position }) => position.distanceTo(room.home) < 0.1, 60);
      expect(director.contactRetirement).toBeNull();
    },
  );

  it("goes back the way it came when it is called halfway, and can then go to bed after all", async () => {
    const { root, bed, said, run, until, sendTo, getUp, beside } = await sendToBed("records");
    await run(4);
    expect(root.position.distanceTo(beside)).toBeGreaterThan(0.4);
    const wayOut = await getUp();
    expect(Math.max(...wayOut.map(({ step }) => step))).toBeLessThan(0.08);
    expect(root.position.distanceTo(beside)).toBeLessThan(0.003);
    expect(said.filter((label) => label === "起身活动")).toHaveLength(1);

    await sendTo({ id: "sleep", label: "sleep", anchor: bed });
    await until(({ sleeping }) => sleeping, 60);
  });
});
