import { type MessageFormatElement, parse, TYPE } from "@formatjs/icu-messageformat-parser";
import type { CompiledMessage, CompiledPart } from "../../src/localization/compiled-message.ts";

/** Turns a checked pattern into the form that the page evaluates without a parser. */
export function compileMessage(text: string, locale: string): CompiledMessage {
  return compileElements(parse(text, { locale: new Intl.Locale(locale) }));
}

function compileElements(elements: readonly MessageFormatElement[]): CompiledMessage {
  const parts = elements.map(compileElement);
  return parts.every((part) => typeof part === "string") ? parts.join("") : parts;
}

function compileElement(element: MessageFormatElement): CompiledPart {
  switch (element.type) {
    case TYPE.literal:
      return element.value;
    case TYPE.pound:
      return ["#"];
    case TYPE.argument:
      return ["arg", element.value];
    case TYPE.number: {
      const style = element.style;
      if (typeof style === "string") throw new Error(`Unsupported number style "${style}"`);
      return style ? ["number", element.value, style.parsedOptions] : ["number", element.value];
    }
    case TYPE.select:
      return ["select", element.value, compileOptions(element.options)];
    case TYPE.plural:
      return [
        "plural",
        element.value,
        compileOptions(element.options),
        element.offset,
        element.pluralType ?? "cardinal",
      ];
    default:
      throw new Error("Only text, number, plural and select arguments are supported");
  }
}

function compileOptions(options: Record<string, { value: MessageFormatElement[] }>) {
  return Object.fromEntries(
    Object.entries(options).map(([name, option]) => [name, compileElements(option.value)]),
  );
}
