import { expect, test } from "vitest";
import { actionKind } from "./action-kinds.ts";

test.each([
  ["motion:gangnam", "dance"],
  ["horse", "dance"],
  [{ clip: "studio-pjsk" }, "dance"],
  ["stretch", "signature"],
  ["motion:stretch", "micro"],
  ["motion:rocketbox-f-cheer-05", "signature"],
  ["motion:rocketbox-f-cheer-06", "micro"],
  [{ kind: "micro", id: "wave" }, "micro"],
  [{ kind: "other", id: "wave", clip: "sugar" }, "signature"],
  [undefined, "micro"],
])("%j is of the kind %s", (action, kind) => {
  expect(actionKind(action)).toBe(kind);
});
