/** How far the roam page's start came. Only listed words cross the frame: no address, no identity. */
const NODES = {
  bootstrap: { key: "pelwarnBootstrap", stages: ["html", "bootstrap", "effect"] },
  context: {
    key: "pelwarnContext",
    stages: ["requested", "received", "ready", "failed", "aborted"],
  },
  engine: { key: "pelwarnEngine", stages: ["pending", "ready", "failed"] },
};
type StartupNode = keyof typeof NODES;

/**
 * The words a caller may give as the reason for a reading; another one is reported as "error".
 */
const REASONS =
  "mount document-load context-request context-reply ready timeout error cancel exit replace unmount".split(
    " ",
  );
const READY_STATES = ["loading", "interactive", "complete"];

type HostRecord = Record<"documentLoad" | "contextRequest" | "contextReply", boolean>;
export type RoamStartup = HostRecord & Record<StartupNode | "reason" | "readyState", string>;

/**
 * Writes the stage into a data attribute of the document's root, over the node's earlier one. An
 * unknown node or stage, or a missing root, is passed over silently.
 */
export function markRoamStartup(doc: Document, node: string, stage: string): void {
  // The node may be any string, and an inherited name such as "constructor" must not pass for an
  // entry.
  if (!Object.hasOwn(NODES, node)) return;
  const { key, stages } = NODES[node as StartupNode];
  const marks = doc?.documentElement?.dataset;
  if (marks && stages.includes(stage)) marks[key] = stage;
}

/**
 * Gives the list's own word, or undefined when the value is not exactly one of them.
 */
const listed = (words: string[], word: unknown) => words.find((known) => known === word);

/**
 * Gives a full record even without a readable document: the texts fall back to "unavailable" and
 * "unknown", while the host's flags are kept.
 */
export function readRoamStartup(
  frame: HTMLIFrameElement | null | undefined,
  host: Partial<HostRecord> = {},
  reason = "mount",
): RoamStartup {
  // Null for a frame of another origin.
  const doc = frame?.contentDocument;
  // "unknown" stands alike for no document, no mark and a mark that is not listed.
  const stage = ({ key, stages }: (typeof NODES)[StartupNode]) =>
    listed(stages, doc?.documentElement?.dataset[key]) ?? "unknown";
  return {
    reason: listed(REASONS, reason) ?? "error",
    documentLoad: host.documentLoad === true,
    contextRequest: host.contextRequest === true,
    contextReply: host.contextReply === true,
    readyState: listed(READY_STATES, doc?.readyState) ?? "unavailable",
    bootstrap: stage(NODES.bootstrap),
    context: stage(NODES.context),
    engine: stage(NODES.engine),
  };
}
