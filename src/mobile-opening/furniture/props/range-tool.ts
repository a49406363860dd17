import { element, type PropControls } from "./prop-controls.ts";

/** A slider from 0 to 100 that speaks in fractions. `onChange` also hears a drag begin and end. */
export function createRangeTool(
  controls: PropControls,
  onInput: (fraction: number) => void,
  onChange: () => void,
) {
  const slider = Object.assign(element("input", "prop-range__slider"), { type: "range" });
  const readout = element("span", "prop-counter");
  readout.setAttribute("aria-hidden", "true");
  const root = element("div", "prop-range", slider, readout);

  function paint() {
    slider.style.setProperty("--filled", `${slider.value}%`);
    readout.textContent = `${slider.value}%`;
  }

  function drag(value: boolean) {
    root.classList.toggle("dragging", value);
    onChange();
  }

  controls.on(slider, "input", () => {
    paint();
    onInput(slider.valueAsNumber / 100);
  });
  controls.on(slider, "pointerdown", () => drag(true));
  for (const end of ["pointerup", "pointercancel", "blur"] as const) {
    controls.on(slider, end, () => drag(false));
  }

  return {
    root,
    isDragged: () => root.isConnected && root.classList.contains("dragging"),
    show(fraction: number, label: string) {
      slider.value = String(Math.round(fraction * 100));
      controls.attribute(slider, "aria-label", label);
      paint();
    },
  };
}
