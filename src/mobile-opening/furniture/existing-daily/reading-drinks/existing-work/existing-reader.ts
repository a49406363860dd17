/** Reads a plain text of the visitor's own. It is held in memory only, and never stored or sent. */

export const TEXT_READER_LIMITS = Object.freeze({
  bytes: 512 * 1024,
  /** UTF-16 units of a text, and code points of a page. */
  characters: 250_000,
  pageCharacters: 560,
});

export interface ReaderContext {
  ownerId?: string;
  roomId?: string;
}

export interface TextReaderState extends ReaderContext {
  filename: string;
  phase: "empty" | "loading" | "ready" | "error";
  error: string;
  page: number;
  pageCount: number;
  text: string;
  paused: boolean;
  disposed: boolean;
  persistence: "session";
  hasContent: boolean;
}

type Listener = (state: TextReaderState) => void;
type TextFile = Partial<Pick<File, "name" | "size" | "text">>;
type Reading = Pick<TextReaderState, "filename" | "phase" | "error" | "page"> & {
  pages: readonly string[];
};

const EMPTY: Reading = { filename: "", phase: "empty", error: "", page: 0, pages: [] };
const READ_FAILED = "文稿读取失败，请重新选择";
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
const CONTROL_CHARACTER = /[\0-\x08\x0b\x0c\x0e-\x1f]/;

/** A page ends after its last line break, if that lies in its later part. No character is lost. */
export function paginateReaderText(
  text: string,
  pageCharacters: number = TEXT_READER_LIMITS.pageCharacters,
): string[] {
  const isSize = Number.isInteger(pageCharacters) && pageCharacters >= 80 && pageCharacters <= 4000;
  if (typeof text !== "string" || !isSize) throw new Error("Invalid text pagination");
  const characters = [...text];
  const pages: string[] = [];
  for (let start = 0; start < characters.length; ) {
    const page = characters.slice(start, start + pageCharacters);
    const lineEnd = page.lastIndexOf("\n");
    const isLast = start + page.length === characters.length;
    if (!isLast && lineEnd >= Math.floor(0.55 * pageCharacters)) page.length = lineEnd + 1;
    pages.push(page.join(""));
    start += page.length;
  }
  return pages;
}

function refusalOfFile(file: TextFile): string | undefined {
  const { name = "", size = -1 } = file;
  if (!/\.txt$/i.test(name)) return "请选择 TXT 文稿";
  if (!Number.isSafeInteger(size) || size < 0 || size > TEXT_READER_LIMITS.bytes)
    return "文稿需小于 512 KB";
  return typeof file.text === "function" ? undefined : "当前环境无法读取，请重新选择";
}

function refusalOfText(text: string): string | undefined {
  const { characters, bytes } = TEXT_READER_LIMITS;
  if (text.length > characters || new TextEncoder().encode(text).length > bytes) {
    return "文稿需小于 512 KB，正文不超过 25 万字";
  }
  if (CONTROL_CHARACTER.test(text)) return "这不是纯文本，请使用 UTF-8 TXT";
  if (text.includes("\ufffd")) return "文字编码无法识别，请使用 UTF-8 TXT";
  return text.trim() ? undefined : "这篇文稿还没有正文";
}

async function readPages(file: TextFile): Promise<Partial<Reading>> {
  try {
    const text = await file.text?.();
    if (typeof text !== "string") return { phase: "error", error: READ_FAILED };
    const error = refusalOfText(text);
    if (error) return { phase: "error", error };
    return {
      phase: "ready",
      pages: paginateReaderText(text.replace(/^\ufeff/, "").replace(/\r\n?/g, "\n")),
    };
  } catch {
    return { phase: "error", error: READ_FAILED };
  }
}

class TextReaderController {
  readonly #listeners = new Set<Listener>();
  readonly #onChange: Listener | undefined;
  #context: ReaderContext;
  /** Replaced at every change, by which a late read knows that it was superseded. */
  #reading = EMPTY;
  #paused = false;
  #disposed = false;

  constructor({ ownerId, roomId, onChange }: ReaderContext & { onChange?: Listener }) {
    this.#context = { ownerId, roomId };
    this.#onChange = onChange;
  }

  getState(): TextReaderState {
    const { pages, ...reading } = this.#reading;
    return {
      ...this.#context,
      ...reading,
      pageCount: pages.length,
      text: pages[reading.page] ?? "",
      paused: this.#paused,
      disposed: this.#disposed,
      persistence: "session",
      hasContent: pages.length > 0,
    };
  }

  subscribe(listener: Listener): () => void {
    if (!this.#disposed) this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  async openFile(file: TextFile | undefined): Promise<boolean> {
    if (this.#paused || !file) return false;
    const error = refusalOfFile(file) ?? "";
    const opening: Reading = {
      ...EMPTY,
      filename: file.name ?? "",
      phase: error ? "error" : "loading",
      error,
    };
    this.#show(opening);
    if (error) return false;
    const outcome = await readPages(file);
    if (this.#reading !== opening) return false;
    this.#show({ ...opening, ...outcome });
    return outcome.phase === "ready";
  }

  turn(direction: number): boolean {
    return Math.abs(direction) === 1 && this.restorePage(this.#reading.page + direction);
  }

  restorePage(page: number): boolean {
    if (this.#paused || !(page in this.#reading.pages)) return false;
    this.#show({ ...this.#reading, page });
    return true;
  }

  /** Drops a file that is still being read. */
  pause(): void {
    this.#paused = true;
    this.#show(this.#reading.phase === "loading" ? EMPTY : this.#reading);
  }

  resume(): void {
    this.#paused = this.#disposed;
    this.#show(this.#reading);
  }

  clear(): void {
    this.#show(EMPTY);
  }

  setContext({ ownerId, roomId }: ReaderContext = {}): void {
    if (this.#disposed) return;
    this.#context = { ownerId, roomId };
    this.clear();
  }

  dispose(): void {
    this.#disposed = this.#paused = true;
    this.#listeners.clear();
    this.clear();
  }

  #show(reading: Reading): void {
    this.#reading = reading;
    if (this.#disposed) return;
    const state = this.getState();
    for (const listener of [this.#onChange, ...this.#listeners]) listener?.(state);
  }
}

export type { TextReaderController };

export const createTextReaderController = (options: ReaderContext & { onChange?: Listener } = {}) =>
  new TextReaderController(options);
