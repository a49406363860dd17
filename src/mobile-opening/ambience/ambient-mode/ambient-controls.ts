import { Box, Frame, Repeat, SlidersHorizontal, UserRound } from "lucide";
import { nameWithCaption } from "../../../lib/spoken-name.ts";
import { bindAttribute, bindText } from "../../../localization/display-bindings.ts";
import { build, icon } from "../../../localization/markup.ts";
import { setUiAttribute, setUiText, ui } from "../../../localization/ui-text.ts";
import type { CameraMode } from "./camera/ambient-motion.ts";
import type { AmbientShot } from "./shots/ambient-shot.ts";

/** What stands above the board leaves this many pixels for it; a taller board lifts it. */
const BOARD_HEIGHT = 136;

export interface AmbientControlsOptions {
  overlay: HTMLElement;
  board: HTMLElement;
  /** Anything but false closes the panel. */
  onSelect(index: number): unknown;
  onAuto(): void;
  onPanelChange?(open: boolean): void;
}

type Listed = Partial<Pick<AmbientShot, "kind" | "subject" | "category">>;

function shotButton(shot: Listed, index: number, shots: readonly Listed[]) {
  const kindOf = ({ kind }: Listed) => kind || "空间";
  const count = (list: readonly Listed[]) =>
    list.filter((other) => kindOf(other) === kindOf(shot)).length;
  const number = count(shots) > 1 ? ` ${count(shots.slice(0, index + 1))}` : "";
  const name = () => ui(kindOf(shot)) + number;
  const drawing = shot.subject === "resident" ? UserRound : shot.category ? Frame : Box;
  const button = build(
    `<button type="button" class="ambient-shot" data-shot-index="${index}" aria-pressed="false">${icon(drawing)}<span></span></button>`,
  );
  bindAttribute(button, "aria-label", name);
  bindText(button.lastElementChild!, name);
  return button;
}

function buildParts(overlay: HTMLElement, board: HTMLElement) {
  const summary = build('<div class="ambient-board-summary"></div>');
  const toggle = build(
    `<button type="button" class="ambient-menu-toggle" aria-controls="ambientControls">${icon(SlidersHorizontal)}</button>`,
  );
  const dismiss = build(
    '<button type="button" class="ambient-controls-dismiss" tabindex="-1"></button>',
  );
  const panel = build(`<section class="ambient-controls" id="ambientControls">
    <header>
      <h2></h2>
      <button type="button" class="ambient-auto-toggle" aria-pressed="true">${icon(Repeat)}<span></span></button>
    </header>
    <div class="ambient-shot-grid" role="group"></div>
  </section>`);
  const auto = panel.querySelector("button")!;
  const grid = panel.querySelector("div")!;
  setUiText(panel.querySelector("h2")!, "构图");
  setUiText(auto.lastElementChild!, "自动切换");
  setUiAttribute(auto, "aria-label", "自动切换构图");
  nameWithCaption(auto, auto.lastElementChild!);
  setUiAttribute(dismiss, "aria-label", "收起纯享设置");
  for (const group of [panel, grid]) setUiAttribute(group, "aria-label", "选择构图");
  summary.append(...board.childNodes);
  summary.querySelector(".ambient-caption")?.append(toggle);
  board.append(summary, panel);
  overlay.append(dismiss);
  return { toggle, dismiss, panel, auto, grid };
}

/** The panel on the time board in which the visitor picks a composition or lets the tour run. */
export function createAmbientControls(options: AmbientControlsOptions) {
  const { overlay, board } = options;
  const { toggle, dismiss, panel, auto, grid } = buildParts(overlay, board);
  let open = false;

  function lift() {
    overlay.style.setProperty(
      "--ambient-controls-lift",
      `${Math.max(0, board.offsetHeight - BOARD_HEIGHT)}px`,
    );
  }

  function show() {
    panel.hidden = dismiss.hidden = !open;
    toggle.ariaExpanded = overlay.dataset.controlsOpen = String(open);
    setUiAttribute(toggle, "aria-label", open ? "收起纯享设置" : "纯享设置");
  }

  function setOpen(value: boolean, { focus = true } = {}) {
    open = value;
    show();
    if (open) board.querySelector("details")?.removeAttribute("open");
    options.onPanelChange?.(open);
    lift();
    if (focus) toggle.focus({ preventScroll: true });
  }

  function press(pressed: number | undefined) {
    for (const [index, button] of [...grid.children].entries())
      button.ariaPressed = String(index === pressed);
  }

  show();
  new ResizeObserver(lift).observe(board);
  toggle.addEventListener("click", () => setOpen(!open));
  dismiss.addEventListener("click", () => setOpen(false));
  auto.addEventListener("click", () => {
    options.onAuto();
    setOpen(false);
  });
  board.addEventListener("click", (event) => {
    const target = event.target as Element;
    if (open && target.closest(".scene-weather-summary")) setOpen(false, { focus: false });
    const index = target.closest<HTMLElement>(".ambient-shot")?.dataset.shotIndex;
    if (index && options.onSelect(Number(index)) !== false) setOpen(false);
  });

  return {
    toggle,
    panel,
    get open() {
      return open;
    },
    setOpen,
    setShots: (shots: readonly Listed[]) => grid.replaceChildren(...shots.map(shotButton)),
    updateCamera(mode: CameraMode, index: number) {
      auto.ariaPressed = String(mode === "auto");
      press(mode === "free" ? undefined : index);
    },
    reset() {
      setOpen(false, { focus: false });
      press(undefined);
    },
  };
}

export type AmbientControls = ReturnType<typeof createAmbientControls>;
