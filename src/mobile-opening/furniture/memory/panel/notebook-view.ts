import { element, type PropControls } from "../../props/prop-controls.ts";
import type { MemoryObjects } from "../memory-objects.ts";
import type { MemoryObjectsState } from "../memory-state.ts";
import { isValidText, MAX_TEXT } from "../notebook/notebook-record.ts";

/** The guestbook's part of the panel. It never writes into a field whose input method is at work. */
export function createNotebookView(
  controls: PropControls,
  owner: MemoryObjects,
  exit: (reason: "cancel" | "saved") => void,
) {
  const input = Object.assign(element("textarea", "memory-panel__input"), {
    rows: 3,
    maxLength: 2 * MAX_TEXT,
  });
  controls.attribute(input, "placeholder", "写一句此刻…");
  controls.attribute(input, "aria-label", "本机留言，最多180字");
  const scope = element("span");
  controls.text(scope, "本机留言");
  const length = element("span", "memory-panel__length prop-counter");
  const cancel = controls.textButton("取消", discard, "zul-dismiss-text");
  const save = controls.textButton("保存", store, "memory-panel__save furniture-button--primary");
  let composing = false;

  function commit() {
    composing = false;
    const { kind, ready, paused, finalizing, conflicted, text } = owner.snapshot();
    if (kind !== "guestbook" || !ready || paused || finalizing || conflicted) return;
    const typed = [...input.value].slice(0, MAX_TEXT).join("");
    if (typed !== input.value) input.value = typed;
    if (typed !== text) void owner.setText(typed);
  }

  async function discard() {
    composing = false;
    if (await owner.cancel()) exit("cancel");
  }

  async function store() {
    commit();
    if (await owner.save()) exit("saved");
  }

  controls.on(input, "compositionstart", () => {
    composing = true;
  });
  controls.on(input, "compositionend", commit);
  controls.on(input, "blur", () => composing && commit());
  controls.on(input, "input", (event) => {
    composing ||= event.isComposing;
    if (!composing) commit();
    // So that a draft survives a composition that is never ended.
    else if (isValidText(input.value)) void owner.setText(input.value);
  });

  return {
    root: element(
      "div",
      "memory-panel__notebook",
      element("label", "memory-panel__scope", scope, input),
      element("div", "memory-panel__actions", length, cancel, save),
    ),
    input,
    length,
    cancel,
    save,
    commit,
    isComposing: () => composing,
    paint(state: MemoryObjectsState) {
      composing &&= state.active;
      if (!composing && input.value !== state.text) input.value = state.text;
      input.disabled = state.paused || state.finalizing;
      input.readOnly = state.conflicted;
      controls.counter(length, state.characterCount, state.maxText, "已写{p0}字，最多{p1}字");
      save.disabled = !state.canSave;
      cancel.disabled = state.busy;
    },
  };
}
