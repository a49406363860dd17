import { Group } from "three";
import { expect, test, vi } from "vitest";
import type { FurnitureActionState } from "../../presence/commands/presence-furniture-state.ts";
import { boxRoom } from "../testing/box-room.ts";
import { createActorCommandAdapter } from "./actor-command-adapter.ts";
import type { ActorHost } from "./actor-host.ts";

/** A resident who begins to prepare whatever it is told; the test plays the rest. */
function setUp(probe: object = { status: "ready", ready: true }) {
  const { world, root, bounds } = boxRoom();
  const preparationToken = {};
  const play = { state: null as FurnitureActionState | null, label: "", probe };
  const become = (state: Partial<FurnitureActionState>) => {
    play.state = { owned: true, requestToken: null, preparationToken, status: "pending", ...state };
  };
  const resident = {
    actor: new Group(),
    room: { anchors: { seats: [{ key: "1" }] } },
    peekPreparedRequest: () => play.probe,
    furnitureState: () => play.state,
    actionRequest: () => play.state?.requestToken,
    atFurniture: () => play.state?.status === "contact",
  };
  const hooks = {
    viewport: { dataset: {} as DOMStringMap },
    getResident: () => resident,
    commandFurniture: vi.fn(() => become({ status: "preparing" }) ?? true),
    releaseFurniture: vi.fn(() => true),
    toast: vi.fn(),
  };
  const host = {
    ...{ hooks, world, cameraRoom: { root, bounds }, generation: 3, requestClose: vi.fn() },
    action: {
      kind: "sofa",
      command: "relax",
      anchorKey: "1",
      label: "坐坐",
      contactLabel: "放松中",
    },
    view: { snapshot: () => ({}), cancelRefocus() {} },
    ...{ allowed: () => true, isSelected: () => true },
    showLabel: (label: string) => Object.assign(play, { label }),
  };
  const adapter = createActorCommandAdapter(host as unknown as ActorHost);
  function frame(state?: Partial<FurnitureActionState>) {
    if (state) become(state);
    adapter.beforeUpdate?.();
    adapter.update?.(0.03, "viewing");
    return play.label;
  }
  adapter.ready(true);
  return { adapter, frame, play, host, hooks };
}

test("a command is given once, followed to its contact, and released only with the resident's consent", () => {
  const { adapter, frame, hooks } = setUp();
  const requestToken = {};
  expect([frame(), frame({ requestToken }), adapter.canHandover]).toEqual([
    "准备动作",
    "走过去",
    false,
  ]);
  expect([frame({ requestToken, status: "contact" }), adapter.canHandover]).toEqual([
    "放松中",
    true,
  ]);
  hooks.releaseFurniture.mockReturnValueOnce(false);
  expect([adapter.finish(), adapter.finish()]).toEqual([false, true]);
  expect(hooks.commandFurniture).toHaveBeenCalledOnce();
});

test("a newer command ends the claim, and is never released by this view", () => {
  const { adapter, frame, hooks } = setUp();
  frame({ requestToken: {} });
  expect(frame({ requestToken: {}, status: "contact" })).toBe("动作已结束");
  expect([adapter.finish(), adapter.captureCommandExit?.()?.()]).toEqual([true, true]);
  expect(hooks.releaseFurniture).not.toHaveBeenCalled();
});

test("a rejected preparation is told once, and closes the view", () => {
  const { frame, hooks, host } = setUp();
  frame({ status: "rejected", phase: "free", reason: "no-route" });
  frame();
  expect([hooks.toast.mock.calls, host.requestClose.mock.calls.length]).toEqual([
    [["暂不能坐靠"]],
    1,
  ]);
  expect(hooks.viewport.dataset).toMatchObject({
    furnitureActionReason: "no-route",
    furnitureActionLastGeneration: "3",
  });
});

test("a running preparation is waited for; a refusal is final, and leaves through the inherited exit", () => {
  const { adapter, frame, play, hooks } = setUp({ status: "pending", pending: true });
  expect(frame()).toBe("准备动作");
  play.probe = { status: "unavailable" };
  expect(frame()).toBe("暂不能坐靠");
  play.probe = { status: "ready", ready: true };
  frame();
  adapter.adoptCommandExit?.(() => false);
  expect([hooks.commandFurniture.mock.calls, adapter.finish()]).toEqual([[], false]);
});
