import { markStaticDisplayError } from "../../localization/display-errors.ts";
import { abortError } from "../abort.ts";
import { type Yield, yieldPaint } from "../yielding.ts";

const INTERRUPTED = "人物加载已中断";

/** The pause between two steps of an actor's start-up. It proves no frame: check the owner after it. */
export const yieldPresenceFrame: Yield = (signal) =>
  yieldPaint(signal).catch(() => {
    throw signal?.reason ?? markStaticDisplayError(abortError(INTERRUPTED), INTERRUPTED);
  });
