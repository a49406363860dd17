import { expect, test } from "vitest";
import { type NativeIntroGlobals, takeNativeIntro } from "./native-intro.ts";

/** The phone shell's top window, as far as the hand-off looks at it. */
function openIn(origin: string, globals: NativeIntroGlobals) {
  const marks: Record<string, string> = {};
  const setAttribute = (name: string, value: string) => {
    marks[name.replace("data-tolvane-", "")] = value;
  };
  const window = { location: { origin }, document: { documentElement: { setAttribute } } };
  const page = Object.assign(window, { top: window }, globals) as unknown as Window &
    NativeIntroGlobals;
  takeNativeIntro(page);
  return { marks, played: page.__TOLVANE_PRECONSENT_INTRO_PLAYED__ };
}

test("an intro that the phone shell has played is taken over, there and nowhere else", () => {
  const handoff = { pendingLogin: () => true, take: () => true, theme: () => "night" };
  const globals = { __TOLVANE_INTRO_HANDOFF__: handoff };
  expect(openIn("https://localhost", globals)).toEqual({
    marks: {
      "entry-login-pending": "true",
      "launch-terminal": "true",
      "native-opening-theme": "night",
    },
    played: true,
  });
  expect(openIn("https://www.tolvane.example", globals)).toEqual({ marks: {} });
  expect(openIn("https://localhost", { ...globals, top: {} } as object)).toEqual({ marks: {} });
  const broken = () => {
    throw new Error("bridge gone");
  };
  for (const take of [broken, () => false]) {
    const half = { __TOLVANE_INTRO_HANDOFF__: { ...handoff, take } };
    expect(openIn("https://localhost", half).marks).toEqual({ "entry-login-pending": "true" });
  }
});
