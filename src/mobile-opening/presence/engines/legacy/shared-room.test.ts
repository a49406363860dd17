import { expect, test } from "vitest";
import type { ResidentRoom } from "../../../room-model/resident-room.ts";
import { spareFurniture } from "./shared-room.ts";

test("a visitor's day has what the resident leaves, also of furniture that comes later", () => {
  const room = { anchors: { beds: [], seats: [], plants: [] } } as unknown as ResidentRoom;
  const spare = spareFurniture(room);
  expect(spare.relax).toBeUndefined();
  const seats = ["own", "other"].map((key) => ({ key }));
  Object.assign(room, { work: seats[0], anchors: { beds: [], seats, plants: [] } });
  expect([spare.bed, spare.work, spare.relax]).toEqual([undefined, seats[1], seats[1]]);
});
