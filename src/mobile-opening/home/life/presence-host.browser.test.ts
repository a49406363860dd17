import { expect, test, vi } from "vitest";
import type { RoomPresenceOptions } from "../../presence/presence-operations.ts";
import { createTestHome } from "../test-home.ts";
import { createPresenceHost } from "./presence-host.ts";

test("the resident's host is announced at once, and a pet that finds its way late takes no camera from what the visitor has opened since", async () => {
  const { home, ops } = createTestHome(createPresenceHost);
  const enter = vi.fn();
  Object.assign(home.peers, { companionFocus: { enter }, furniture: { busy: true } });
  const createRoomPresenceGroup = vi.fn((_options: RoomPresenceOptions) => ({}));
  const code = { createRoomPresenceGroup, installOptionalAssetStatus() {} };
  vi.spyOn(home.make, "importPresence").mockResolvedValue(code as never);
  Object.assign(home.stage, { renderer: {} });
  ops.startPresence();
  const { dataset } = home.elements.viewport;
  expect(dataset.presenceModule).toBe("loading");
  await ops.presenceReady();
  expect(dataset.presenceModule).toBe("ready");
  const [[{ onInteraction }]] = createRoomPresenceGroup.mock.calls;
  const late = { followMovement: true } as never;
  onInteraction!(late);
  expect(enter).not.toHaveBeenCalled();
  // A card's press means the resident, and closes the furniture.
  onInteraction!({} as never);
  expect(enter).toHaveBeenCalledOnce();
  Object.assign(home.peers, { furniture: undefined });
  onInteraction!(late);
  expect(enter).toHaveBeenCalledTimes(2);
});
