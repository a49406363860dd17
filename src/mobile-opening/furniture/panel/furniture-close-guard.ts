import type { CloseChoice, CloseGuardSnapshot, ClosePrompt, PanelError } from "./panel-records.ts";
import { errorText } from "./panel-status.ts";

export interface CloseGuardOptions {
  /** The token of the open view. */
  getOwner(): object | undefined;
  getPrompt(): ClosePrompt | undefined;
  close(): boolean | Promise<boolean>;
  getError?(): string;
  onChange?(): void;
  translate?(source: string): string;
}

/** One showing of a prompt; a choice that ends after it has gone changes nothing. */
interface Question {
  owner: object;
  prompt: ClosePrompt;
  busy: boolean;
  error: string;
}

export type FurnitureCloseGuard = ReturnType<typeof createFurnitureCloseGuard>;

const isDisabled = ({ disabled }: CloseChoice) =>
  Boolean(typeof disabled === "function" ? disabled() : disabled);

/** Asks the visitor before a view with unsaved work closes. */
export function createFurnitureCloseGuard(options: CloseGuardOptions) {
  const { getOwner, getError = () => "", onChange, translate = (text) => text } = options;
  let question: Question | undefined;

  const asked = () => (question?.owner === getOwner() ? question : undefined);

  function clear() {
    question = undefined;
  }

  async function choose(id: string): Promise<boolean> {
    const own = asked();
    const choice = own?.prompt.actions.find((action) => action.id === id);
    if (!own || !choice || own.busy || isDisabled(choice)) return false;
    Object.assign(own, { busy: true, error: "" });
    onChange?.();
    let [succeeded, failure] = [false, ""];
    try {
      succeeded = (await choice.run()) === true;
    } catch (error) {
      failure = errorText(error as PanelError);
    }
    if (asked() !== own) return false;
    if (succeeded) clear();
    else Object.assign(own, { busy: false, error: failure || getError() || "暂未保存" });
    onChange?.();
    return succeeded && (choice.close === false || (await options.close()) === true);
  }

  return {
    /** True only when the view closed at once. */
    async request(): Promise<boolean> {
      const owner = getOwner();
      if (!owner || asked()) return false;
      const prompt = options.getPrompt();
      question = prompt?.actions.length ? { owner, prompt, busy: false, error: "" } : undefined;
      if (!question) return (await options.close()) === true;
      onChange?.();
      return false;
    },
    choose,
    snapshot(): CloseGuardSnapshot | undefined {
      const own = asked();
      if (!own) return undefined;
      const { prompt, busy } = own;
      const detail = own.error || getError();
      const actions = prompt.actions.map((choice) => ({
        id: choice.id,
        label: translate(choice.label),
        disabled: busy || isDisabled(choice),
        run: () => choose(choice.id),
      }));
      return { label: translate(prompt.label), busy, detail: detail && translate(detail), actions };
    },
    clear,
  };
}
