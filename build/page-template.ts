import { posix } from "node:path";

/**
 * A page's template is plain HTML with five requests to the build:
 *
 * - `<!-- include ./home/home.html -->` puts a file of markup there.
 * - `<!-- message opening.boot.no_script -->` puts that message there: in the page's locale if it has
 *   one, else in every language.
 * - `<script build-inline="./boot/launch-cover.ts"></script>` (also with `type="module"`) and
 *   `<style build-inline="./boot/launch.critical.css"></style>` hold the built source.
 * - `build-only="index"` on such an empty element keeps it on that variant of the page alone.
 * - `<!-- preloads -->` names the scripts and styles that the page will need.
 */
export interface TemplateParts {
  variant?: string;
  /** The address put into the page's base element, which is added in front of the import map. */
  base?: string;
  locale?: string;
  preloads: string;
  readMarkup(path: string): string;
  writeMessage(key: string): string;
  buildInline(kind: InlineKind, path: string): Promise<string>;
}

export type InlineKind = "classic" | "module" | "style";

const EMPTY_ELEMENT = /<(script|style|link)\b([^>]*)>(?:<\/\1>)?/g;

export async function renderPage(
  template: string,
  path: string,
  parts: TemplateParts,
): Promise<string> {
  const page = withBase(includeMarkup(template, path, parts), parts.base);
  const built = await Promise.all(
    [...page.matchAll(EMPTY_ELEMENT)].map((match) => renderElement(match, path, parts)),
  );
  return page
    .replace(EMPTY_ELEMENT, () => built.shift()!)
    .replace(/(?<=<html lang=")[^"]*/, (written) => parts.locale ?? written)
    .replace("<!-- preloads -->", () => parts.preloads)
    .replace(/<!-- message (\S+) -->/g, (_, key: string) => parts.writeMessage(key));
}

/** Included files may include others; paths start from the file that names them. */
function includeMarkup(html: string, path: string, parts: TemplateParts): string {
  return html.replace(/<!-- include (\S+) -->/g, (_, file: string) => {
    const included = posix.join(posix.dirname(path), file);
    return includeMarkup(parts.readMarkup(included), included, parts);
  });
}

function withBase(html: string, base: string | undefined): string {
  if (base === undefined) return html;
  return html.replace('<script type="importmap"', (found) => `<base href="${base}">\n    ${found}`);
}

async function renderElement(
  match: RegExpMatchArray,
  path: string,
  parts: TemplateParts,
): Promise<string> {
  const [whole, tag, attributes] = match;
  const only = attribute(attributes, "build-only");
  if (only !== undefined && only !== parts.variant) return "";
  const source = attribute(attributes, "build-inline");
  if (source === undefined) return whole.replace(/ build-only="[^"]*"/, "");

  const type = attribute(attributes, "type") === "module" ? "module" : "classic";
  const kind = tag === "style" ? "style" : type;
  const text = await parts.buildInline(kind, posix.join(posix.dirname(path), source));
  const kept = attributes.replace(/ build-(only|inline)="[^"]*"/g, "");
  return `<${tag}${kept}>${closeSafely(text)}</${tag}>`;
}

function attribute(attributes: string, name: string): string | undefined {
  return attributes.match(new RegExp(`\\s${name}="([^"]*)"`))?.[1];
}

/** The text must not hold what would end its element early, or keep the browser from ending it. */
const closeSafely = (text: string) =>
  text.replace(/<\/(?=script|style)/gi, "<\\/").replaceAll("<!--", "\\x3C!--");
