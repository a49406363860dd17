import styles from "./sheet.css?inline";

export interface Sheet {
  title: string;
  text: string;
  /** The first one is the sheet's main button. */
  actions: { id: string; label: string }[];
}

/** Shows the sheet over the page; gives the chosen action's id, or undefined when it was closed. */
export function openSheet({ title, text, actions }: Sheet): Promise<string | undefined> {
  const dialog = document.createElement("dialog");
  dialog.className = "mobile-login-sheet";
  dialog.append(element("style", styles), element("h2", title), element("p", text));
  for (const { id, label } of actions) {
    const button = element("button", label);
    button.addEventListener("click", () => dialog.close(id));
    dialog.append(button);
  }
  document.body.append(dialog);
  dialog.showModal();
  return new Promise((resolve) => {
    dialog.addEventListener("close", () => {
      dialog.remove();
      resolve(dialog.returnValue || undefined);
    });
  });
}

function element<Tag extends "button" | "h2" | "p" | "style">(tag: Tag, text: string) {
  const made = document.createElement(tag);
  made.textContent = text;
  return made;
}
