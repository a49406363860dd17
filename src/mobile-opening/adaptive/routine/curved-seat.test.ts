import { expect, test } from "vitest";
import { openAdaptiveRoom } from "../../room-model/testing/adaptive-room.ts";
import { jointAt } from "../contact-pose/testing/sample-resident.ts";
import {
  createSlowSkinCheck,
  posedVertices,
  watchPlantedFeet,
} from "../contact-pose/testing/slow-check.ts";
import { directResident, type Frame } from "./testing/directed-resident.ts";

test("the resident sinks into the café's shell chair, and rises, on shoes that stay", async () => {
  const { room } = await openAdaptiveRoom("cafe");
  const { character, director, root, sendTo, until } = await directResident(room);
  const shell = room.anchors.seats.find(({ key }) => key === "4")!;
  const overlapsOf = createSlowSkinCheck(room.geometryRoot);
  const feet = watchPlantedFeet(character, room.geometryRoot);
  let [frames, deepest] = [0, 0];
  const watchUntil = (last: Frame["phase"]) =>
    until(({ phase }) => {
      if (phase === "enter" || phase === "contact" || phase === "exit") {
        feet.look();
        if (frames++ % 10 === 0 || phase === last) {
          deepest = Math.max(deepest, overlapsOf(character)[0]?.depth ?? 0);
        }
      }
      return phase === last;
    });

  const request = { id: "relax", label: "坐一会儿", anchor: shell };
  await sendTo(request);
  await watchUntil("contact");
  const hips = jointAt(character, "Hips");
  const gaps = posedVertices(character)
    .filter(({ at }) => at.distanceTo(hips) < 0.2)
    .map(({ at }) => at.y - (shell.seatSurface!.sample(at.x, at.z)?.y ?? -Infinity));
  // A shell is thin: skin that had gone right through it would lie inside nothing.
  expect(Math.min(...gaps)).toBeGreaterThan(-0.002);
  expect(Math.min(...gaps)).toBeLessThan(0.015);

  director.dispatch({ id: "idle", label: "到啦", destination: room.home });
  await watchUntil("approach");
  await until(({ terminal }) => terminal);
  expect(root.position.distanceTo(room.home)).toBe(0);
  expect(feet).toMatchObject({ airborneFrames: 0, slip: expect.closeTo(0, 2) });
  expect(deepest).toBeLessThan(0.004);
});
