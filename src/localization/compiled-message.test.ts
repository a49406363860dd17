import { expect, test } from "vitest";
import { compileMessage } from "../../build/localization/compile-message.ts";
import { formatCompiled } from "./compiled-message.ts";
import { format } from "./display-message-format.ts";

test.each([
  ["zh-CN", "{seconds, number}秒后重试", { seconds: 12345 }],
  ["de-DE", "{minutes, number, ::group-off} Minuten für {name}", { minutes: 12345, name: "A" }],
  ["en-US", "{n, plural, =0 {no rooms} one {# room} other {# rooms}}", { n: 0 }],
  ["en-US", "{n, plural, =0 {no rooms} one {# room} other {# rooms}}", { n: 1 }],
  ["pt-BR", "{n, plural, one {# sala} other {# salas de {name}}}", { n: 1200, name: "Ana" }],
  ["en-US", "{n, selectordinal, one {#st} two {#nd} few {#rd} other {#th}}", { n: 22 }],
  ["fr-FR", "{kind, select, day {jour} other {autre {kind}}}", { kind: "soir" }],
])("%s %s reads as the full formatter writes it", (locale, text, values) => {
  const formatted = formatCompiled(locale, compileMessage(text, locale), values);
  expect(formatted).toBe(format(locale, text, values));
  expect(formatted).toBeTypeOf("string");
});

test("a missing or unfit value gives null", () => {
  const message = compileMessage("{n, number} {name}", "en-US");
  expect(formatCompiled("en-US", message, { n: 1 })).toBeNull();
  expect(formatCompiled("en-US", message, { n: "1", name: "A" })).toBeNull();
  expect(format("en-US", "{name}")).toBeNull();
  expect(format("en-US", "{n, number}", { n: Number.NaN })).toBeNull();
});
