import { expect, test } from "vitest";
import { readStaticDisplayError } from "../../localization/display-errors.ts";
import { localErrorDisplay, localGameError } from "./local-display-message.ts";

test("an error reads as its filled-in text, and keeps the source by which it is translated", () => {
  const values = { p0: 404 };
  const error = localGameError("plaza_roam.failed", "角色模型下载失败（{p0}）", values);
  expect(error.message).toBe("角色模型下载失败（404）");
  expect(readStaticDisplayError(error)).toEqual({ source: "角色模型下载失败（{p0}）", values });
  expect(localErrorDisplay(error)).toEqual({ id: "plaza_roam.failed", values });
});
