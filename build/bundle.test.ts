import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { bundleInlineModule } from "./bundle.ts";

test("a build takes the facts of its deployment from files of its own", async () => {
  const folder = mkdtempSync(join(tmpdir(), "bundle-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const settings = join(folder, "legal.ts");
  writeFileSync(settings, 'export const legalSettings = { cnOperator: "真实公司" };');
  const build = (own: string) =>
    bundleInlineModule("src/web-app/inline/web-app.ts", "", { modules: { [own]: settings } });
  expect(await build("src/web-app/legal/legal-settings.ts")).toContain("真实公司");
  await expect(build("src/web-app/legal.ts")).rejects.toThrow("There is no src/web-app/legal.ts");
});
