import { createPaging, createPropControls, element, setPlainText } from "../props/prop-controls.ts";
import type {
  TextReaderController,
  TextReaderState,
} from "./reading-drinks/existing-work/existing-reader.ts";

function noteOf({ phase, error }: TextReaderState): string {
  if (phase === "empty") return "选一篇自己的 TXT 文稿，只在本次阅读，不会上传";
  return phase === "loading" ? "读取中" : error;
}

/** A page of the visitor's text, its arrows, and the way to choose a file. */
export function createReadingPanel(reader: TextReaderController) {
  const controls = createPropControls();
  const chooser = controls.fileChooser(".txt,text/plain", ([file]) => reader.openFile(file));
  const choose = controls.textButton("选择文稿", () => chooser.click());
  const filename = element("p", "reading-panel__name");
  filename.dir = "auto";
  const page = Object.assign(element("article", "reading-panel__page"), { tabIndex: 0 });
  const paging = createPaging(controls, "prop-row", (by) => reader.turn(by));
  const note = element("p", "prop-note");
  note.setAttribute("role", "status");
  const actions = element("div", "reading-panel__actions", paging.root, choose, chooser);

  function paint(state: TextReaderState) {
    if (page.textContent !== state.text) page.scrollTop = 0;
    setPlainText(page, state.text);
    setPlainText(filename, state.filename);
    page.setAttribute("aria-label", state.filename);
    page.hidden = !state.hasContent;
    paging.paint(state.page, state.pageCount, state.paused);
    choose.disabled = state.paused;
    choose.classList.toggle("furniture-button--primary", !state.hasContent);
    controls.text(note, noteOf(state));
  }

  const root = element("div", "reading-panel", filename, page, note, actions);
  const unsubscribe = reader.subscribe(paint);
  paint(reader.getState());
  return {
    root,
    dispose() {
      unsubscribe();
      root.remove();
      controls.dispose();
    },
  };
}
