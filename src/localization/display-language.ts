import { sendPageEvent } from "../lib/page-events.ts";
import { type CompiledMessage, formatCompiled, type MessageValues } from "./compiled-message.ts";
import type { DisplayLocale } from "./locales.ts";

interface DisplayLanguage {
  locale: DisplayLocale;
  /** Source text → message. Empty until the locale's messages have arrived. */
  messages: ReadonlyMap<string, CompiledMessage>;
  /** 0 until messages are applied, then one more at every change. */
  revision: number;
}

let current: DisplayLanguage = { locale: "zh-CN", messages: new Map(), revision: 0 };

export const displayLanguage = (): Readonly<DisplayLanguage> => current;

/**
 * The message for a zh-CN source text. Text that no catalogue holds, such as a name or a server's
 * answer, comes back as it is and is never read as a pattern.
 */
export function translate(source: string, values?: MessageValues): string {
  const message = current.messages.get(source);
  const formatted = message && formatCompiled(current.locale, message, values);
  return formatted || bootText(source) || fillPlaceholders(source, values);
}

/** Until the first messages arrive, the page has a few texts that came with it. */
const bootText = (source: string) =>
  current.revision === 0 ? globalThis.__TOLVANE_BOOT_COPY__?.say(source) : undefined;

/** Whether the source text can be shown in the visitor's language by now. */
export const hasMessage = (source: string) =>
  current.revision > 0 && (current.locale === "zh-CN" || current.messages.has(source));

function fillPlaceholders(source: string, values?: MessageValues): string {
  if (!values) return source;
  return source.replace(/\{(\w+)\}/g, (whole, name: string) =>
    Object.hasOwn(values, name) ? String(values[name]) : whole,
  );
}

/** Brings the page into the locale, of which these are the messages. */
export function showLanguage(
  locale: DisplayLocale,
  messages: Readonly<Record<string, CompiledMessage>>,
): void {
  current = {
    locale,
    messages: new Map(Object.entries(messages)),
    revision: current.revision + 1,
  };
  document.documentElement.lang = locale;
  rewriteBoundNodes();
  sendPageEvent("marquil:display-locale-changed");
}

/** What keeps a node up to date: its text under "", an attribute under its name. */
type NodeBindings = Map<string, () => void>;

const bindings = new WeakMap<Element, NodeBindings>();
/** Weak, so that a bound node that has left the page can go. */
const boundNodes = new Set<WeakRef<Element>>();
const goneNodes = new FinalizationRegistry((reference: WeakRef<Element>) => {
  boundNodes.delete(reference);
});

/** Runs `write` now and at every change of language, in place of what kept that slot before. */
export function keepInLanguage(node: Element, slot: string, write: () => void): void {
  let slots = bindings.get(node);
  if (!slots) {
    slots = new Map();
    bindings.set(node, slots);
    const reference = new WeakRef(node);
    boundNodes.add(reference);
    goneNodes.register(node, reference);
  }
  slots.set(slot, write);
  write();
}

export const isKeptInLanguage = (node: Element, slot: string) =>
  bindings.get(node)?.has(slot) ?? false;

export function releaseFromLanguage(node: Element, slot: string): void {
  bindings.get(node)?.delete(slot);
}

function rewriteBoundNodes(): void {
  for (const reference of boundNodes) {
    const node = reference.deref();
    if (node) for (const write of bindings.get(node)!.values()) write();
  }
}
