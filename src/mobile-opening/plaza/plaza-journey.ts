import { observeSocial, socialId } from "../social/social-observation.ts";

/** A usage observation of one journey through the plaza. */
export interface PlazaJourney {
  /** The stage "exit" ends the journey. */
  mark(stage: string, result?: string): void;
  /** Ends the observation unfinished. */
  cancel(): void;
}

/** A journey that is still open when the visitor leaves the page counts as cancelled. */
export function beginPlazaJourney(
  journey: string,
  entry: string,
  { target = window, doc = document }: { target?: EventTarget; doc?: Document } = {},
): PlazaJourney {
  const journey_id = socialId();
  let isOpen = journey_id !== "";

  function mark(stage: string, result?: string) {
    if (!isOpen) return;
    if (stage === "exit") {
      isOpen = false;
      target.removeEventListener("pagehide", cancel);
    }
    const visible = doc.visibilityState === "visible" ? 1 : 0;
    const outcome = result === undefined ? {} : { result };
    observeSocial("plaza_journey", { journey_id, journey, entry, stage, visible, ...outcome });
  }
  const cancel = () => mark("exit", "canceled");

  if (isOpen) target.addEventListener("pagehide", cancel);
  mark("begin");
  return { mark, cancel };
}
