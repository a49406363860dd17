import { AI_POSSIBLE_TEXT } from "../../../ai-content-labels/label-texts.ts";

/**
 * Says under a shown room that it may be AI-made, as mainland China asks. The result takes the
 * caption away again.
 */
export function attachAiSceneDisclosure(
  host: HTMLElement | null | undefined,
  viewport: HTMLElement | null | undefined,
  region: string,
): () => void {
  if (region !== "CN" || !host || !viewport) return () => {};
  const caption = host.ownerDocument.createElement("span");
  caption.className = "scene-ai-disclosure";
  caption.setAttribute("role", "note");
  caption.lang = "zh-CN";
  caption.textContent = AI_POSSIBLE_TEXT;
  caption.dataset.phase = "persistent";
  const follow = () => {
    caption.hidden = viewport.dataset.loadState !== "ready" || !viewport.dataset.roomId;
  };
  const watch = new MutationObserver(follow);
  watch.observe(viewport, { attributeFilter: ["data-room-id", "data-load-state"] });
  follow();
  host.append(caption);
  return () => {
    watch.disconnect();
    caption.remove();
  };
}
