export type ControlCue = "consume" | "settings" | "confirm" | "icon" | "panel";

export interface ApprovedControlsOptions {
  document: Document;
  emit(cue: ControlCue, event: Event): void;
  warm?(event: Event): void;
  inScope?(control: Element): boolean;
  blocked?(): boolean;
  /** An action has just made a sound of its own, which replaces the click's general one. */
  recentSemantic?(): boolean;
  /** Whether presses warm, before they become clicks. */
  gestures?: boolean;
}

const TICKED = 'input[type="checkbox"], input[type="radio"], [role="switch"]';
const SOUNDS_ON_CHANGE = 'input[type="range"], select';
const CONTROL = `button, a[href], [role="button"], [role="tab"], ${TICKED}, ${SOUNDS_ON_CHANGE}`;
const HOLDS_VALUE = `${TICKED}, ${SOUNDS_ON_CHANGE}, [role="radio"], [aria-pressed]`;
const CONFIRMS =
  '[type="submit"], form button:not([type]), .confirm-button, .confirm-btn, [data-action="confirm"]';
const PANEL = 'dialog, [role="dialog"], [class*="-panel"], [class*="-sheet"], .sheet, .panel';
const SILENT =
  '[hidden], [inert], [aria-hidden="true"], [data-sound-cue="off"], .hex-dice, .mobile-roam, .voice-panel';
const MARKED_CUES = ["consume", "settings", "confirm", "icon"] as const;

export function approvedControlCue(control: Element): ControlCue | undefined {
  const mark = control.getAttribute("data-sound-cue");
  if (mark === "off") return undefined;
  const marked = MARKED_CUES.find((cue) => cue === mark);
  if (marked) return marked;
  if (control.closest(".hex-plaza") && !control.closest(".hex-random")) return "settings";
  if (control.closest("[data-sound-settings]") && control.matches(HOLDS_VALUE)) return "settings";
  if (control.matches(CONFIRMS)) return "confirm";
  const onlyIcon =
    control.querySelector('img, svg, [class*="icon"]') && !control.textContent?.trim();
  return onlyIcon && control.closest(PANEL) ? "icon" : "panel";
}

const usable = (control: Element) =>
  control.isConnected &&
  control.getClientRects().length > 0 &&
  !control.matches(':disabled, [aria-disabled="true"]') &&
  !control.closest(SILENT);

/** Gives the page's controls their sounds. Returns what detaches the listeners. */
export function bindApprovedControls(options: ApprovedControlsOptions): () => void {
  const { document, emit, warm, inScope = () => true, gestures = true } = options;
  const life = new AbortController();
  let pending: ReturnType<typeof setTimeout> | undefined;

  const quiet = () => document.visibilityState === "hidden" || options.blocked?.();

  function controlOf({ isTrusted, target }: Event): Element | undefined {
    if (!isTrusted || quiet()) return undefined;
    const control = (target as Partial<Element> | null)?.closest?.(CONTROL);
    return control && inScope(control) && usable(control) ? control : undefined;
  }

  function pressed(event: Event) {
    if (controlOf(event)) warm?.(event);
  }

  function used(event: Event) {
    const control = controlOf(event);
    const cue = control && approvedControlCue(control);
    if (!control || !cue) return;
    const sounds = control.matches(SOUNDS_ON_CHANGE)
      ? event.type === "change" && cue === "settings"
      : event.type === "click";
    if (!sounds) return;
    warm?.(event);
    clearTimeout(pending);
    // After the page's own handlers, which may prevent the click or sound it themselves.
    pending = setTimeout(() => {
      if (quiet() || event.defaultPrevented) return;
      if (cue === "consume" || cue === "settings" || !options.recentSemantic?.()) emit(cue, event);
    });
  }

  const listening = { capture: true, signal: life.signal };
  for (const type of ["change", "click"]) document.addEventListener(type, used, listening);
  if (gestures)
    for (const type of ["pointerdown", "keydown"])
      document.addEventListener(type, pressed, listening);
  return () => {
    life.abort();
    clearTimeout(pending);
  };
}
