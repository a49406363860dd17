/**
 * The page's text runtime, loaded before every other module. It must not wait at its top level: a
 * stalled dictionary would hold back the whole page.
 */
import { startTextRuntime } from "./text-runtime.ts";

startTextRuntime();
