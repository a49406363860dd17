/**
 * Messages as the page carries them: parsed at build, so that no parser travels with the page. A
 * text without arguments is a plain string.
 */
export type CompiledMessage = string | readonly CompiledPart[];
export type CompiledPart =
  | string
  | readonly ["#"]
  | readonly ["arg", name: string]
  | readonly ["number", name: string, options?: Intl.NumberFormatOptions]
  | readonly ["select", name: string, options: Readonly<Record<string, CompiledMessage>>]
  | readonly [
      "plural",
      name: string,
      options: Readonly<Record<string, CompiledMessage>>,
      offset: number,
      type: Intl.PluralRuleType,
    ];

export type MessageValues = Readonly<Record<string, string | number>>;

/** The message with its values, or null when one is missing or of the wrong type. */
export function formatCompiled(
  locale: string,
  message: CompiledMessage,
  values: MessageValues = {},
): string | null {
  if (typeof message === "string") return message;
  try {
    return formatParts(locale, message, values);
  } catch {
    return null;
  }
}

function formatParts(
  locale: string,
  message: CompiledMessage,
  values: MessageValues,
  pound?: number,
): string {
  if (typeof message === "string") return message;
  return message.map((part) => formatPart(locale, part, values, pound)).join("");
}

function formatPart(
  locale: string,
  part: CompiledPart,
  values: MessageValues,
  pound?: number,
): string {
  if (typeof part === "string") return part;
  if (part[0] === "#") return numberFormat(locale).format(pound ?? 0);
  const value = readValue(values, part[1]);
  if (part[0] === "arg") return String(value);
  if (part[0] === "select") {
    return formatParts(locale, choose(part[2], String(value)), values, pound);
  }
  if (typeof value !== "number") throw new TypeError(`Expected a number for ${part[1]}`);
  if (part[0] === "number") return numberFormat(locale, part[2]).format(value);
  const [, , options, offset, type] = part;
  const rest = value - offset;
  const exact = `=${value}`;
  const category = new Intl.PluralRules(locale, { type }).select(rest);
  return formatParts(
    locale,
    choose(options, Object.hasOwn(options, exact) ? exact : category),
    values,
    rest,
  );
}

function choose(options: Readonly<Record<string, CompiledMessage>>, name: string) {
  return Object.hasOwn(options, name) ? options[name] : options.other;
}

function readValue(values: MessageValues, name: string): string | number {
  if (!Object.hasOwn(values, name)) throw new TypeError(`Missing value ${name}`);
  return values[name];
}

const numberFormats = new Map<string, Intl.NumberFormat>();

function numberFormat(locale: string, options?: Intl.NumberFormatOptions): Intl.NumberFormat {
  const key = options ? locale + JSON.stringify(options) : locale;
  let format = numberFormats.get(key);
  if (!format) numberFormats.set(key, (format = new Intl.NumberFormat(locale, options)));
  return format;
}
