/*
 * Builds the study's control panel from its markup, appends it to the page and returns the
 * functions that drive it. Input flows out through the handlers, which carry no values: the owner
 * calls `read` to get the current settings. State flows in through the show functions, which share
 * one status line and one state on the panel element.
 */
import type { CharacterChoice } from "../../../lib/game/character-files/character-choice.ts";
import { bindStaticDisplayError } from "../../../localization/display-bindings.ts";
import { localizeStatic, setUiAttribute, setUiText } from "../../../localization/ui-text.ts";
import { DANCES, GESTURES, type StudyAction } from "./study-cast.ts";
import type { RenderMode } from "./study-context.ts";
import type { StudyMeasurement } from "./study-measure.ts";
import markup from "./study-panel.html?raw";

/** What the controls say. */
export interface StudySettings {
  personId: string;
  /** Over the ground, in m/s; the person steps on the spot. */
  speed: number;
  action: string;
  /** Radians away from facing the camera. */
  turn: number;
  mode: RenderMode;
}

export interface StudyPanelHandlers {
  onChange(): void;
  onMeasure(): void;
  onRetry(): void;
}

/**
 * The options start with no text; `setUiText` and `setUiAttribute` supply the labels, while
 * `action.id` is the value that `read` later returns.
 */
function actionGroup(label: string, actions: readonly StudyAction[]): HTMLElement {
  const group = document.createElement("optgroup");
  setUiAttribute(group, "label", label);
  for (const action of actions) {
    setUiText(group.appendChild(new Option("", action.id)), action.label);
  }
  return group;
}

export function createStudyPanel({ onChange, onMeasure, onRetry }: StudyPanelHandlers) {
  const template = Object.assign(document.createElement("template"), { innerHTML: markup });
  const panel = document.body.appendChild(template.content.firstElementChild as HTMLElement);
  // The `!` hides a missing element from the type checker, so the markup must contain every
  // selector used here.
  const find = <T extends HTMLElement>(selector: string) => panel.querySelector<T>(selector)!;
  const form = find<HTMLFormElement>("form");
  const status = find("[role=status]");
  const retry = find(".avatar-study-retry");
  const figures = find(".avatar-study-figures");
  find("select").append(actionGroup("动作", GESTURES), actionGroup("舞蹈", DANCES));
  localizeStatic(panel);
  form.addEventListener("input", onChange);
  find(".avatar-study-measure").addEventListener("click", onMeasure);
  retry.addEventListener("click", onRetry);

  // The retry button is tied to the state, so it shows after an error and goes away on the next
  // busy or ready.
  const setState = (state: "busy" | "ready" | "error") => {
    panel.dataset.state = state;
    retry.hidden = state !== "error";
  };
  const personTile = ({ id, name, thumbnail }: CharacterChoice, index: number) => {
    // The tile's template sits inside the panel. Importing a deep copy leaves it intact for the
    // next person.
    const tile = document.importNode(find<HTMLTemplateElement>("template").content, true);
    // The first person starts out selected. Setting `checked` from code fires no input event, so
    // listing people doesn't call `onChange`.
    Object.assign(tile.querySelector("input")!, { value: id, checked: index === 0 });
    if (thumbnail) tile.querySelector("img")!.src = thumbnail;
    tile.querySelector("span")!.textContent = name;
    return tile;
  };

  return {
    // Reads the form afresh on every call. The form gives the turn in degrees: 90 becomes about
    // 1.57 radians. A missing number field reads as 0, and a missing person or action as the text
    // "null".
    read(): StudySettings {
      const values = new FormData(form);
      return {
        personId: String(values.get("person")),
        speed: Number(values.get("speed")),
        action: String(values.get("action")),
        turn: (Number(values.get("turn")) * Math.PI) / 180,
        mode: values.get("mode") as RenderMode,
      };
    },
    listPeople(people: readonly CharacterChoice[]) {
      // Replaces the earlier tiles, so a selection made among them is lost and the first person is
      // chosen again.
      find(".avatar-study-people").replaceChildren(...people.map(personTile));
    },
    /** `text` is a zh-CN source. */
    showBusy(text: string) {
      setState("busy");
      setUiText(status, text);
    },
    showReady() {
      setState("ready");
      setUiText(status, "");
    },
    showError(error: unknown) {
      setState("error");
      setUiText(status, "");
      bindStaticDisplayError(status, error, "人物暂未加载");
    },
    showMeasurement(measurement: StudyMeasurement) {
      figures.hidden = false;
      for (const cell of figures.querySelectorAll<HTMLElement>("[data-figure]")) {
        // `data-figure` in the markup has to be a key of `StudyMeasurement`; a new figure needs
        // only a cell there.
        cell.textContent = String(measurement[cell.dataset.figure as keyof StudyMeasurement]);
      }
    },
  };
}
