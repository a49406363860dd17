import { sha256Hex } from "../../../lib/digest.ts";
import type { PropHost } from "../controller/room-prop.ts";
import { createReadingPlace, type ReadingPlace } from "../service/reading-place.ts";
import { furnitureSocialBinding } from "../service/social-panel.ts";
import type { FurnitureAction } from "../world/furniture-action.ts";
import type {
  TextReaderController,
  TextReaderState,
} from "./reading-drinks/existing-work/existing-reader.ts";

/**
 * Has a text of the reader's own open where they left it, on each device where they choose it. What
 * leaves the device is the page's number, and a name for the text that differs with each account.
 */
export function followText(
  { hooks, world }: PropHost,
  action: FurnitureAction,
  reader: TextReaderController,
): () => void {
  let place: Promise<ReadingPlace> | undefined;
  /** Counts them: an answer that comes late must not turn the pages of the next text. */
  let texts = 0;

  async function openPlace({ pageCount, text }: TextReaderState): Promise<ReadingPlace> {
    const own = ++texts;
    const { accountId } = hooks.socialPort.getContext();
    const named = new TextEncoder().encode(JSON.stringify([accountId, pageCount, text]));
    return createReadingPlace({
      port: hooks.socialPort,
      binding: furnitureSocialBinding(world, action),
      kind: "reading",
      contentKey: await sha256Hex(named),
      restore: (left) =>
        own === texts && left.kind === "reading" && reader.restorePage(left.page - 1),
    });
  }

  function close() {
    void place?.then((open) => open?.close());
    place = undefined;
  }

  const unsubscribe = reader.subscribe((state) => {
    if (!state.hasContent) return close();
    place ??= openPlace(state).catch(() => undefined);
    void place.then((open) => open?.show({ kind: "reading", page: state.page + 1 }));
  });
  return () => {
    unsubscribe();
    close();
  };
}
