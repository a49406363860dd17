/*
 * Builds a panel of style buttons and sliders that edits the shared illustration settings and
 * mirrors them back into its own controls. A press or a drag calls a function of the settings
 * module; that module then calls refreshControls, which updates the panel, and the handler saves
 * afterwards. Refreshing, reporting and saving can also run while no panel exists, and then leave
 * the page's elements alone. The options must be set before mounting, since mounting does nothing
 * unless controls are asked for. Open state, options and counts live in module variables, so they
 * outlast a single panel element.
 */
import { setUiAttribute, setUiText, ui } from "../../../localization/ui-text.ts";
import { clamp } from "../../numbers.ts";
import { onPageEvent } from "../../page-events.ts";
import { deviceStorage } from "../../storage.ts";
import styles from "./illustration-panel.critical.css?inline";
import {
  ILLUSTRATION_STYLES,
  type IllustrationSettings,
  type IllustrationStyle,
} from "./illustration-preset.ts";
import {
  activeIllustrationStyle,
  getIllustrationSettings,
  ILLUSTRATION_REVISION,
  illustrationOverrides,
  illustrationUniforms,
  onIllustrationChange,
  overrideIllustration,
  selectIllustrationStyle,
} from "./illustration-settings.ts";

interface Control {
  key: keyof IllustrationSettings;
  /** zh-CN source text, like every text here. */
  label: string;
  min: number;
  max: number;
  step: number;
  show(value: number): string;
  title?: string;
}

const decimals = (value: number) => value.toFixed(2);

/**
 * The order is that of the rows on the panel. The ranges bind the sliders, not the settings:
 * setToyParameters accepts finite values beyond them. The toy style's key light of 4 sits exactly
 * at the upper end.
 */
const CONTROLS: readonly Control[] = [
  { key: "brightness", label: "亮度", min: 0.4, max: 2, step: 0.01, show: decimals },
  { key: "saturation", label: "饱和度", min: 0, max: 1.6, step: 0.01, show: decimals },
  { key: "keyLightPower", label: "主光", min: 0, max: 4, step: 0.05, show: decimals },
  { key: "ambientLightPower", label: "环境光", min: 0, max: 3, step: 0.05, show: decimals },
  {
    ...{ key: "lightYaw", label: "光偏角", min: -180, max: 180, step: 1 },
    title: "相对 lighting.json 主光的水平偏角，0° 完全对齐主光；换房间自动读取",
    // The sign appears from the point where Math.round first gives 1: 0.5 shows as +1°, 0.4 as 0°
    // and -5 as -5°.
    show: (value) => `${value >= 0.5 ? "+" : ""}${Math.round(value)}°`,
  },
  {
    ...{ key: "outlineWidth", label: "描边", min: 0, max: 0.008, step: 0.0001 },
    title: "描边厚度，单位毫米",
    // The setting is in metres, so 0.0019 shows as 1.9. One step of 0.0001 is 0.1 mm, which one
    // decimal can still show.
    show: (value) => (value * 1000).toFixed(1),
  },
];

/** Input meant for the panel; the room's gestures and keys must not see it. */
const OWN_EVENTS = [
  ...["pointerdown", "pointerup", "pointermove", "click", "dblclick"],
  ...["touchstart", "touchmove", "touchend", "wheel", "keydown", "keyup"],
];

interface Panel {
  element: HTMLDetailsElement;
  style: HTMLElement;
  styleButtons: HTMLButtonElement[];
  light: HTMLElement;
  align: HTMLButtonElement;
  /**
   * Keyed by the control itself, so that a refresh has the range and the format at hand beside the
   * elements.
   */
  inputs: Map<Control, { input: HTMLInputElement; output: HTMLOutputElement }>;
  saved: HTMLElement;
  reset: HTMLButtonElement;
}

let panel: Panel | undefined;
let panelOpen = true;
let storageAvailable = true;
let options = { controls: false, persist: false };
let counts = { compiled: 0, attached: 0 };

export function setPanelOptions(next: typeof options) {
  options = next;
}

/** Shows how many programs and characters carry the style. */
export function reportIllustrationCounts(next: Readonly<typeof counts>) {
  // A copy, because the caller keeps adding to its own object. It is kept even without a panel, so
  // that one mounted later can start with the last numbers.
  counts = { ...next };
  if (!panel) return;
  Object.assign(panel.element.dataset, {
    compiledMaterials: String(counts.compiled),
    attachedRoots: String(counts.attached),
    revision: ILLUSTRATION_REVISION,
  });
}

/** Stores the style on the device when a host has asked for it. Nothing reads it back. */
export function saveIllustration() {
  if (options.persist) {
    const style = activeIllustrationStyle();
    const tuning = JSON.stringify({ style, styles: illustrationOverrides(), panelOpen });
    // The second write is tried only when the first one succeeds; a failure of either switches the
    // text below to the one for this session only.
    storageAvailable =
      deviceStorage.set(ILLUSTRATION_REVISION, style) &&
      deviceStorage.set(`${ILLUSTRATION_REVISION}-tuning-v1`, tuning);
  }
  const kept = storageAvailable ? "自动保存" : "仅本次生效";
  if (panel) setUiText(panel.saved, options.persist ? kept : "已应用");
}

function element<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  className: string,
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Name] {
  const created = document.createElement(name);
  if (className) created.className = className;
  created.append(...children);
  return created;
}

function button(text: string, onPress: () => void): HTMLButtonElement {
  const created = element("button", "");
  created.type = "button";
  setUiText(created, text);
  created.addEventListener("click", (event) => {
    event.stopPropagation();
    // The change comes first, so that the save stores the new state and not the old one.
    onPress();
    saveIllustration();
  });
  return created;
}

function styleButton([key, { label }]: [string, { label: string }]): HTMLButtonElement {
  const created = button(label, () => selectIllustrationStyle(key as IllustrationStyle));
  // refreshControls compares this mark with the active style to show which button is pressed.
  created.dataset.style = key;
  return created;
}

function createControl(control: Control) {
  const { key, label, min, max, step, title = label } = control;
  const input = element("input", "");
  // Range and step must be in place before refreshControls writes a value. A fresh range input
  // runs from 0 to 100 in steps of 1 and would turn 1.14 into 1.
  Object.assign(input, { type: "range", id: `sc-control-${key}`, min, max, step });
  setUiAttribute(input, "aria-label", `角色${label}`);
  setUiAttribute(input, "title", title);
  input.addEventListener("input", () => {
    const value = input.valueAsNumber;
    if (activeIllustrationStyle() === "original" || !Number.isFinite(value)) return;
    overrideIllustration(key, clamp(value, min, max));
    saveIllustration();
  });
  const output = element("output", "");
  output.id = `sc-value-${key}`;
  const name = element("span", "");
  setUiText(name, label);
  return { input, output, row: element("div", "sc-control", name, input, output) };
}

function createPanel(): Panel {
  const title = element("span", "");
  setUiText(title, "角色风格");
  const style = element("span", "");
  const styleButtons = Object.entries(ILLUSTRATION_STYLES).map(styleButton);

  const light = element("span", "");
  // Writes an override of 0 instead of dropping the override: the toy style's own yaw is -5, so
  // undoing the change would not align the light.
  const align = button("对齐", () => overrideIllustration("lightYaw", 0));
  setUiAttribute(align, "aria-label", "对齐 lighting.json 主光方向");
  setUiAttribute(align, "title", "将光偏角归零，保留其他参数，跟随当前房间主光");

  const rows = CONTROLS.map((control) => ({ control, ...createControl(control) }));
  const saved = element("span", "");
  // Without a key the active style loses its whole set of overrides. For the toy style that
  // includes what setToyParameters was given, as it is stored in the same place.
  const reset = button("重置", () => overrideIllustration());
  setUiAttribute(reset, "aria-label", "重置当前风格参数");

  const tuning = element(
    "section",
    "",
    element("div", "sc-hint", light, align),
    ...rows.map(({ row }) => row),
    element("div", "sc-footer", saved, reset),
  );
  setUiAttribute(tuning, "aria-label", "角色关键参数");
  const details = element(
    "details",
    "sc-character-styles",
    element("summary", "", title, " · ", style),
    element("div", "sc-styles", ...styleButtons),
    tuning,
  );
  details.id = "tolvane-character-styles";
  details.dataset.ownInput = "";
  details.open = panelOpen;
  setUiAttribute(details, "aria-label", "角色渲染风格与参数");
  const inputs = new Map(rows.map(({ control, input, output }) => [control, { input, output }]));
  return { element: details, style, styleButtons, light, align, inputs, saved, reset };
}

function refreshLightHint() {
  if (!panel) return;
  const { light, align } = panel;
  // Without a viewport element the data is empty, and the hint takes the branch for light data
  // that isn't ready.
  const rig = document.getElementById("viewport")?.dataset ?? {};
  const isKnown = rig.presenceLightDirectionSource === "room-exported-rig";
  if (isKnown) {
    setUiText(light, "主光 · lighting.json");
    const direction = ui("朝向光源：{direction}", {
      direction: rig.presenceLightKeyDirection ?? "",
    });
    light.removeAttribute("data-ui-title");
    // join turns a missing name or URL into an empty line, not into the word undefined.
    light.title = [rig.presenceLightKeyName, direction, rig.presenceLightMetadataUrl].join("\n");
  } else {
    setUiText(light, rig.presenceLightRigStatus === "loading" ? "读取主光…" : "主光数据未就绪");
    setUiAttribute(light, "title", "读取当前房间 lighting.json 后，0° 偏角与主光对齐");
  }
  align.disabled = !isKnown || activeIllustrationStyle() === "original";
  align.ariaPressed = String(getIllustrationSettings().lightYaw === 0);
}

function refreshControls() {
  // Settings may change before the panel is mounted; mounting catches up with a refresh of its
  // own.
  if (!panel) return;
  const active = activeIllustrationStyle();
  const settings = getIllustrationSettings();
  const isOriginal = active === "original";
  setUiText(panel.style, ILLUSTRATION_STYLES[active].label);
  for (const each of panel.styleButtons) each.ariaPressed = String(each.dataset.style === active);
  for (const [{ key, min, max, show }, { input, output }] of panel.inputs) {
    const value = settings[key];
    const text = show(value);
    input.value = String(value);
    input.disabled = isOriginal;
    // Position within the range in percent: brightness 1.14 between 0.4 and 2 gives 0.74 / 1.6, so
    // 46.25%.
    input.style.setProperty("--sc-progress", `${((value - min) / (max - min)) * 100}%`);
    input.setAttribute(
      "aria-valuetext",
      key === "outlineWidth" ? ui("{value} 毫米", { value: text }) : text,
    );
    output.textContent = text;
  }
  panel.reset.disabled = isOriginal;
  refreshLightHint();
  // Read from the uniforms because they can differ from the settings: the original style sets the
  // outline uniform to 0 while its settings keep the default 0.0025.
  const uniforms = Object.entries(illustrationUniforms).map(([name, { value }]) => [name, value]);
  Object.assign(panel.element.dataset, {
    style: active,
    parameters: JSON.stringify(settings),
    appliedUniforms: JSON.stringify(Object.fromEntries(uniforms)),
  });
}

function addStyleSheet() {
  const id = `${ILLUSTRATION_REVISION}-css`;
  if (document.getElementById(id)) return;
  const sheet = element("style", "", styles);
  sheet.id = id;
  document.head.append(sheet);
}

/** Puts the tuning panel over the room, once, when a host has asked for it. */
export function mountIllustrationPanel() {
  // Does nothing where there is no document, as on a server, or while the panel is still in the
  // page. A panel that was taken out is built anew.
  if (!options.controls || typeof document === "undefined" || panel?.element.isConnected) return;
  addStyleSheet();
  panel = createPanel();
  const { element: details } = panel;
  details.addEventListener("toggle", () => {
    panelOpen = details.open;
    saveIllustration();
  });
  for (const name of OWN_EVENTS) {
    // Stopped at the panel's root on the way up: the buttons and sliders inside have had the event
    // by then, and their default actions still happen.
    details.addEventListener(name, (event) => event.stopPropagation());
  }
  onPageEvent("tolvane:room-key-light-change", refreshLightHint, { target: document });
  (document.getElementById("viewport") ?? document.body).append(details);
  // These calls need `panel` to be assigned. They fill in the texts, values and counts that
  // createPanel leaves blank.
  refreshControls();
  saveIllustration();
  reportIllustrationCounts(counts);
}

onIllustrationChange(refreshControls);
