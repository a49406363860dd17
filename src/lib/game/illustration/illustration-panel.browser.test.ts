import { Mesh, MeshStandardMaterial } from "three";
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { showLanguage } from "../../../localization/display-language.ts";
import { bindModelGestures } from "../../../mobile-opening/scene/input/scene-gestures.ts";
import { sendPageEvent } from "../../page-events.ts";
import {
  attachMigratedCharacterStyle,
  configureIllustration,
  getIllustrationSettings,
} from "./illustration-style.ts";

const REVISION = "tolvane-illustration-handoff-v1";
const panel = () => document.querySelector<HTMLDetailsElement>("#tolvane-character-styles")!;
const slider = (key: string) => panel().querySelector<HTMLInputElement>(`#sc-control-${key}`)!;
const shown = (key: string) => panel().querySelector(`#sc-value-${key}`)!.textContent;
const press = (text: string) =>
  [...panel().querySelectorAll("button")].find((each) => each.textContent === text)!;

function slide(key: string, value: number) {
  slider(key).value = String(value);
  slider(key).dispatchEvent(new Event("input"));
}

beforeAll(() => {
  document.body.innerHTML = `<div class="phone"><div id="viewport"></div></div>`;
  attachMigratedCharacterStyle(new Mesh(undefined, new MeshStandardMaterial()));
  expect(panel()).toBeNull();
});

beforeEach(() => {
  localStorage.clear();
  configureIllustration({}, { controls: true, persist: true });
});

test("sliders change the style at once, within their bounds, and reset gives it back", () => {
  expect(shown("lightYaw")).toBe("-5°");
  slide("lightYaw", 14.6);
  slide("outlineWidth", 0.0025);
  expect(getIllustrationSettings()).toMatchObject({ lightYaw: 15, outlineWidth: 0.0025 });
  expect([shown("lightYaw"), shown("outlineWidth")]).toEqual(["+15°", "2.5"]);
  expect(slider("outlineWidth").getAttribute("aria-valuetext")).toBe("2.5 毫米");
  slide("lightYaw", 200);
  expect(getIllustrationSettings().lightYaw).toBe(180);
  press("重置").click();
  expect(getIllustrationSettings()).toMatchObject({ lightYaw: -5, outlineWidth: 0.0019 });
});

test("the original style can't be tuned", () => {
  press("原始").click();
  expect(panel().dataset.style).toBe("original");
  expect([slider("brightness").disabled, press("重置").disabled]).toEqual([true, true]);
  slide("brightness", 2);
  expect(getIllustrationSettings().brightness).not.toBe(2);
  press("插画").click();
  expect(press("插画").ariaPressed).toBe("true");
  expect(slider("brightness").disabled).toBe(false);
  expect(getIllustrationSettings().brightness).toBe(1.14);
});

test("the light can be aligned once the room has told where it comes from", () => {
  expect(press("对齐").disabled).toBe(true);
  Object.assign(document.getElementById("viewport")!.dataset, {
    presenceLightDirectionSource: "room-exported-rig",
    presenceLightKeyName: "Sun",
  });
  sendPageEvent("tolvane:room-key-light-change", undefined, { target: document });
  press("对齐").click();
  expect(press("对齐").ariaPressed).toBe("true");
  expect(getIllustrationSettings().lightYaw).toBe(0);
  // Translating the page must not bring back the hint from before the light was known.
  showLanguage("zh-CN", {});
  expect(panel().querySelector<HTMLElement>(".sc-hint span")!.title).toContain("Sun");
});

test("a drag or a wheel turn over the panel never moves the room", () => {
  const onView = vi.fn();
  const gestures = bindModelGestures(document.getElementById("viewport")!, {
    readView: () => ({ yaw: 0, pitch: 0, zoom: 1 }),
    onView,
    allowSceneHotspots: true,
    requestFrame: null,
  });
  for (const [step, type] of ["pointerdown", "pointermove", "pointerup"].entries()) {
    slider("brightness").dispatchEvent(
      new PointerEvent(type, { clientX: step * 50, bubbles: true }),
    );
  }
  slider("brightness").dispatchEvent(new WheelEvent("wheel", { deltaY: 100, bubbles: true }));
  gestures.dispose();
  expect(onView).not.toHaveBeenCalled();
});

test("what is chosen is stored only when the host wants it", () => {
  press("三渲二").click();
  expect(localStorage.getItem(REVISION)).toBe("toon");
  expect(JSON.parse(localStorage.getItem(`${REVISION}-tuning-v1`)!)).toMatchObject({
    ...{ style: "toon", panelOpen: true },
  });
  const refuse = vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new DOMException("full", "QuotaExceededError");
  });
  press("柔光").click();
  expect(panel().textContent).toContain("仅本次生效");
  refuse.mockRestore();
  localStorage.clear();
  configureIllustration();
  press("柔光").click();
  expect(panel().textContent).toContain("已应用");
  expect(localStorage).toHaveLength(0);
});
