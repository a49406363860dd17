import { expect, test, vi } from "vitest";
import { abortError } from "../../../lib/abort.ts";
import { block } from "../../room-model/testing/box-room.ts";
import { nominateLegacyBedSupport } from "./legacy-bed-nomination.ts";
import { bedOf, headboard, mattress } from "./test-beds.ts";

test("names what told the head, and only a bed's reason why it can't be lain on", async () => {
  const onUnavailable = vi.fn();
  const nominate = (...nodes: Parameters<typeof bedOf>) => {
    const { bed, geometry } = bedOf(...nodes);
    return nominateLegacyBedSupport(bed, { geometry, onUnavailable });
  };
  expect(await nominate([mattress(), headboard()], 0.5)).toMatchObject({
    orientationSource: "measured-headboard",
    head: { x: expect.closeTo(-Math.sin(0.5)), z: expect.closeTo(-Math.cos(0.5)) },
    surface: expect.closeTo(0.5),
  });
  const alike = { orientationSource: "equivalent-flat-bed-ends" };
  expect(await nominate([mattress()])).toMatchObject(alike);
  const { bed } = bedOf([mattress()]);
  expect(await nominateLegacyBedSupport({ ...bed, category: null }, { onUnavailable })).toBeNull();
  expect(onUnavailable).not.toHaveBeenCalled();
  expect(await nominate([block(1, [-0.4, 0, -0.6], [0.4, 0.5, 0.6])])).toBeNull();
  expect(onUnavailable.mock.calls).toEqual([["bed-too-small"]]);
});

test("a lost owner ends the measure", async () => {
  const check = vi.fn();
  const yieldFn = () =>
    check.mockImplementation(() => {
      throw abortError("gone");
    });
  const { bed, geometry } = bedOf([mattress()]);
  await expect(nominateLegacyBedSupport(bed, { geometry, check, yieldFn })).rejects.toThrow("gone");
});
