import { expect, test } from "vitest";
import { planStartup } from "./startup-plan.ts";
import {
  consumeStartupGuestReturn,
  markStartupGuestReturn,
  startupDecision,
} from "./startup-policy.ts";

test.each([
  [{ elapsed: 0, state: "ready", reducedMotion: true, skip: true }, "skipped"],
  [{ elapsed: 0, state: "failed", reducedMotion: true }, "reduced-motion"],
  [{ elapsed: 0, state: "ready", reducedMotion: true }, "ready"],
  [{ elapsed: 4669, state: "ready" }, undefined],
  [{ elapsed: 4670, state: "ready" }, "ready"],
  [{ elapsed: 4670, state: "unsupported" }, "failed"],
  [{ elapsed: 4670, state: null }, "animated"],
  [{ elapsed: 8670, state: "ready" }, "timeout"],
])("at %o the overlay answers %s", (moment, reason) => {
  expect(startupDecision(moment)).toBe(reason);
});

const show = "showOverlay";
const still = "filmAlreadyPlayed";
const login = "autoLogin";
const room = "directRoom";
const mini = "miniProgram";
const settled = "skipLogin";
const seen = { seen: true };
const guest = { seen: true, guestChosen: true };
const native = { nativeLoginPending: true };

test.each([
  ["", {}, [show, login]],
  ["", seen, [show, still, login]],
  ["", guest, [still, login, settled]],
  ["", { ...guest, ...native }, [show, still, login]],
  ["", { nativeIntroPlayed: true }, [show, still, login]],
  ["?room=1", {}, [show, room, settled]],
  ["?id=1", seen, [still, room, settled]],
  ["#marquil-share=1", { ...seen, ...native }, [show, still, login, room]],
  ["?miniapp", native, [show, mini, settled]],
  ["?miniapp=1&p=2", seen, [still, room, mini, settled]],
  ["?startup=off", {}, [show, login]],
  ["http://localhost/?startup=off", {}, [login, settled]],
  ["http://127.0.0.1/?startup=preview", guest, [show, login]],
])("%s with %o plans %j", (link, known, expected) => {
  const address = new URL(link, "https://www.tolvane.example/app/");
  const nothing = {
    seen: false,
    guestChosen: false,
    nativeLoginPending: false,
    nativeIntroPlayed: false,
  };
  const plan = planStartup({ address, ...nothing, ...known });
  const holds = Object.entries(plan).filter(([, value]) => value);
  expect(holds.map(([name]) => name).sort()).toEqual([...expected].sort());
});

test("the hint of a cancelled share is good for one start, and lost without storage", () => {
  const values = new Map<string, string>();
  const sessionStorage = {
    getItem: (key: string) => values.get(key) ?? null,
    setItem: (key: string, value: string) => values.set(key, value),
    removeItem: (key: string) => values.delete(key),
  } as unknown as Storage;
  markStartupGuestReturn({ sessionStorage });
  expect(consumeStartupGuestReturn({ sessionStorage })).toBe(true);
  expect(consumeStartupGuestReturn({ sessionStorage })).toBe(false);
  const forbidden = {
    get sessionStorage(): Storage {
      throw new Error("forbidden");
    },
  };
  markStartupGuestReturn(forbidden);
  expect(consumeStartupGuestReturn(forbidden)).toBe(false);
});
