import { sendPageEvent } from "../../page-events.ts";
import {
  ILLUSTRATION_DEFAULTS,
  ILLUSTRATION_STYLES,
  type IllustrationSettings,
  type IllustrationStyle,
} from "./illustration-preset.ts";

/** Names this version of the style in program keys, marks and storage. */
export const ILLUSTRATION_REVISION = "tolvane-illustration-handoff-v1";

type Overrides = Partial<Record<IllustrationStyle, Partial<IllustrationSettings>>>;

/** The one style of all characters on the page. Changed only by the functions of this module. */
const state: { style: IllustrationStyle; overrides: Overrides } = { style: "toy", overrides: {} };

/** Shared by every styled material, so a change reaches all characters without compiling anything. */
export const illustrationUniforms: Readonly<Record<string, { value: number }>> = Object.fromEntries(
  Object.keys(ILLUSTRATION_DEFAULTS).map((key) => [uniformName(key), { value: 0 }]),
);

function uniformName(key: string): string {
  return key === "mode" ? "sc_styleMode" : `sc_${key}`;
}

const listeners = new Set<() => void>();

/** Calls `listener` after every change, before the page hears of it. */
export function onIllustrationChange(listener: () => void) {
  listeners.add(listener);
}

export function activeIllustrationStyle(): IllustrationStyle {
  return state.style;
}

export function illustrationOverrides(): Readonly<Overrides> {
  return state.overrides;
}

/** A copy of the settings in force. */
export function getIllustrationSettings(): IllustrationSettings {
  const { style, overrides } = state;
  return { ...ILLUSTRATION_DEFAULTS, ...ILLUSTRATION_STYLES[style].values, ...overrides[style] };
}

/** Metres; 0 when there is no outline to draw. */
export function outlineWidth(): number {
  return illustrationUniforms.sc_outlineWidth.value;
}

let redrawRequested = false;

/** Hosts draw on demand and take a resize for a reason to. */
function requestRedraw() {
  if (redrawRequested || typeof requestAnimationFrame !== "function") return;
  redrawRequested = true;
  requestAnimationFrame(() => {
    redrawRequested = false;
    globalThis.window?.dispatchEvent(new Event("resize"));
  });
}

function writeUniforms() {
  for (const [key, value] of Object.entries(getIllustrationSettings())) {
    illustrationUniforms[uniformName(key)].value = value;
  }
  if (state.style === "original") illustrationUniforms.sc_outlineWidth.value = 0;
}

function apply() {
  writeUniforms();
  for (const listener of listeners) listener();
  if (typeof document === "undefined") return;
  sendPageEvent("tolvane:character-style-change", undefined, { target: document });
  requestRedraw();
}

/** Makes the toy style with these parameters the look of all characters. */
export function setToyParameters(settings: Partial<IllustrationSettings>) {
  const { mode, ...parameters } = settings;
  for (const [key, value] of Object.entries(parameters)) {
    if (!Object.hasOwn(ILLUSTRATION_DEFAULTS, key)) {
      throw new Error(`Unknown illustration parameter: ${key}`);
    }
    if (!Number.isFinite(value)) throw new Error(`Non-finite illustration parameter: ${key}`);
  }
  state.overrides.toy = parameters;
  state.style = "toy";
  apply();
}

export function selectIllustrationStyle(style: IllustrationStyle) {
  state.style = style;
  apply();
}

/** Changes one parameter of the active style; without a key all its changes are undone. */
export function overrideIllustration(key?: keyof IllustrationSettings, value?: number) {
  const { style, overrides } = state;
  overrides[style] = key ? { ...overrides[style], [key]: value } : {};
  apply();
}

apply();
