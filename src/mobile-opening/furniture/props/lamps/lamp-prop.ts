/*
 * Joins a lamp controller to the room's user interface: a furniture action, a panel with switch
 * and slider, and a menu entry that sends the resident over. Input by hand needs this lamp's view
 * to be selected and ready, while the resident is sent only when no view is open. Both ways share
 * the remembered brightness and the one pending walk, which a change by hand cancels. `frame`
 * polls the controller and publishes when its availability flips.
 */
import { nameWithCaption } from "../../../../lib/spoken-name.ts";
import type { EnvironmentAction } from "../../../presence/commands/environment-effect.ts";
import type { PresenceMenuAction } from "../../../presence/menu/menu-records.ts";
import type { PropHost, RoomProp } from "../../controller/room-prop.ts";
import type { ObjectSessionAdapter } from "../../object-view/object-session-adapter.ts";
import { capabilityOf, type FurnitureAction } from "../../world/furniture-action.ts";
import { createPropControls, showIn } from "../prop-controls.ts";
import { createRangeTool } from "../range-tool.ts";
import type { LampController } from "./lamp-controller.ts";
import { createOriginalGreyblueLamp } from "./original-greyblue-lamp.ts";
import { createPilotLamp } from "./pilot-lamp.ts";

const FIRST_LEVEL = 0.65;

/** A lamp of the room with its switch and slider, and the resident's walk over to it. */
class ControlledLamp implements RoomProp {
  readonly #host: PropHost;
  readonly #lamp: LampController;
  readonly #controls = createPropControls();
  readonly #tool = createRangeTool(
    this.#controls,
    (level) => this.#setByHand(() => level),
    () => this.#host.hooks.draw(),
  );
  readonly #toggle = this.#controls.button("prop-range__switch", () =>
    this.#setByHand(() => this.#switchedLevel()),
  );
  /**
   * The brightness that the switch returns to. A lamp at 0.4 that is switched off comes back at
   * 0.4. Only `#switchedLevel` writes it, so dragging the slider down to 0 leaves it as it was.
   */
  #lastLevel = FIRST_LEVEL;
  #available = true;
  #removed = false;
  /**
   * The resident's latest errand to this lamp; empty when there is none or the command gave
   * nothing back.
   */
  #walkOver: EnvironmentAction | null | undefined;

  constructor(host: PropHost, lamp: LampController) {
    this.#host = host;
    this.#lamp = lamp;
    this.#tool.root.prepend(this.#toggle);
    // Furniture that belongs to the room can't be removed, so only an added lamp gets the button.
    if (!lamp.action.originalFurniture) {
      this.#tool.root.append(this.#controls.iconButton("trash", "移除台灯", () => this.#remove()));
    }
    this.#writeStatus("ready");
  }

  actions() {
    return this.#removed ? [] : [this.#lamp.action];
  }

  capability(action: FurnitureAction) {
    return capabilityOf(action, { operation: this.#lamp.available });
  }

  adapter(action: FurnitureAction): ObjectSessionAdapter {
    const lamp = this.#lamp;
    // Paints before the panel is shown, so that it doesn't open with an old level.
    const ready = (value: boolean) => {
      this.#paint();
      showIn(this.#host.controls, this.#tool.root, value);
    };
    return {
      action,
      enter: () => true,
      ready,
      shots: (aspect) => lamp.cameraShots(aspect),
      cameraSubjectNodes: () => lamp.cameraSubjectNodes() ?? [lamp.root],
      panelState: () => ({
        value: lamp.level,
        availability: { ready: lamp.available },
        operation: this.#tool.isDragged(),
      }),
      finish: () => {
        this.#cancelWalkOver("focus-closed");
        return true;
      },
      // Unlike `release`, which only hides the panel, this also calls off a walk that is under
      // way.
      abort: () => {
        this.#cancelWalkOver("focus-aborted");
        ready(false);
      },
      release: () => ready(false),
    };
  }

  frame(): boolean {
    const host = this.#host;
    if (this.#removed) return false;
    // Pausing comes before `sync`, so that the lamp is held against the scene in its current state
    // of pause.
    this.#lamp.pause(!host.allowed());
    // `sync` runs on each frame until removal, but as long as its answer stays the same there is
    // no toast, status or publishing.
    if (this.#lamp.sync() === this.#available) return false;
    this.#available = !this.#available;
    if (!this.#available && this.#isSelected()) {
      host.hooks.toast("这盏灯暂不能调光");
      void host.requestClose();
    }
    this.#writeStatus(this.#available ? "ready" : "unavailable");
    host.publish();
    return false;
  }

  environmentActions(): PresenceMenuAction[] {
    const lamp = this.#lamp;
    const resident = this.#host.hooks.getResident();
    const canTouch =
      resident?.actor && resident.environmentTouchAvailable && lamp.createTouchAction;
    if (!canTouch || !this.#isFree()) return [];
    const isLit = lamp.level > 0;
    return [
      {
        id: `touch-${lamp.root.name}`,
        label: isLit ? "走近关灯" : "走近开灯",
        en: isLit ? "Walk over and turn off lamp" : "Walk over and turn on lamp",
        // Checked again, because the room may have changed between building the menu and choosing
        // from it.
        run: () => this.#isFree() && this.#sendResident(),
      },
    ];
  }

  dispose(): void {
    this.#cancelWalkOver("room-cleared");
    this.#lamp.dispose();
    this.#tool.root.remove();
    this.#controls.dispose();
  }

  #isFree(): boolean {
    return this.#host.allowed() && !this.#host.viewOpen() && this.#lamp.available;
  }

  #isSelected(): boolean {
    return this.#host.selected()?.id === this.#lamp.action.id;
  }

  #isOperable(): boolean {
    return this.#host.allowed() && this.#host.viewReady() && this.#isSelected();
  }

  /** What the switch sets. A lit lamp remembers how bright it was. */
  #switchedLevel(): number {
    if (this.#lamp.level === 0) return this.#lastLevel;
    this.#lastLevel = this.#lamp.level;
    return 0;
  }

  /**
   * Takes a function, not a number, because `#switchedLevel` overwrites the remembered brightness.
   * It must run only once the change is known to be allowed.
   */
  #setByHand(level: () => number): void {
    if (this.#isOperable()) {
      this.#cancelWalkOver("manual-control");
      this.#lamp.setLevel(level());
    }
    // Also runs after a refused change, so that the controls go back to the level that the lamp
    // really has.
    this.#paint();
    this.#host.hooks.draw();
  }

  #sendResident(): boolean {
    // The old walk ends before the new touch is made, so two errands never compete for the lamp.
    this.#cancelWalkOver("replaced");
    // The optional call skips its argument too: a lamp without touch actions leaves the remembered
    // brightness alone.
    const touch = this.#lamp.createTouchAction?.(this.#switchedLevel());
    this.#walkOver = touch && this.#host.hooks.getResident()?.commandEnvironmentAction(touch);
    return Boolean(this.#walkOver);
  }

  #cancelWalkOver(reason: string): void {
    this.#walkOver?.cancel(reason);
    this.#walkOver = undefined;
  }

  /**
   * Closing the view is awaited and may be refused. The host's signal is read after the wait,
   * since the room can go away meanwhile.
   */
  async #remove(): Promise<void> {
    const host = this.#host;
    if (!this.#isOperable() || !(await host.requestClose()) || host.signal.aborted) return;
    this.#cancelWalkOver("lamp-removed");
    // `dispose` of this prop calls the lamp's `dispose` once more later, so a controller must bear
    // a second call.
    this.#lamp.dispose();
    // From here `actions` is empty and `frame` returns at once, so the disposed lamp is no longer
    // synced.
    this.#removed = true;
    this.#writeStatus("removed");
    host.publish();
    host.hooks.draw();
  }

  #paint(): void {
    const { level, action } = this.#lamp;
    this.#controls.icon(
      this.#toggle,
      "power",
      action.toggleLabel ?? "台灯开关",
      level > 0 ? "关灯" : "开灯",
    );
    nameWithCaption(this.#toggle, this.#toggle.lastElementChild!);
    this.#toggle.setAttribute("aria-pressed", String(level > 0));
    this.#tool.show(level, action.levelLabel ?? "灯光亮度");
  }

  #writeStatus(status: "ready" | "unavailable" | "removed"): void {
    this.#host.hooks.viewport.dataset.furnitureControlledLamp = status;
  }
}

/** No room has both kinds. */
export function createLampProp(host: PropHost): RoomProp | undefined {
  const baked = createOriginalGreyblueLamp({ world: host.world, shadeTransmission: true });
  // Only a refusal has a `reason`; the added lamp is tried then, and may be undefined as well,
  // which leaves the room without this prop.
  const lamp = "reason" in baked ? createPilotLamp(host.world) : baked;
  return lamp && new ControlledLamp(host, lamp);
}
