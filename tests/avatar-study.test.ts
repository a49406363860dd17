import type { Page } from "playwright";
import { expect, test } from "vitest";
import { touch } from "./harness/finger.ts";
import { shareSite, site } from "./harness/site.ts";

shareSite();

/** The study exists only under a name of the developer's own machine. */
const openStudy = () =>
  site.visit(`https://127.0.0.1:${site.port}/app/?study=avatar`, { savesData: true });

const reaches = (page: Page, state: string) =>
  page.locator(`.avatar-study[data-state="${state}"]`).waitFor();

test("a cut model says so, a retry shows the person, and every listed person loads", async () => {
  site.faults.add("RiggedModel", "cut", 1);
  const page = await openStudy();
  await reaches(page, "error");
  expect(await page.locator(".avatar-study [role=status]").textContent()).toBe(
    "角色模型文件不完整",
  );
  await touch(page.locator(".avatar-study-retry"));
  await reaches(page, "ready");

  const people = await page.locator(".avatar-study [name=person]").all();
  expect(people.length).toBeGreaterThanOrEqual(6);
  for (const person of people.slice(1)) {
    const download = page.waitForRequest(/AICharacter.*\.glb/);
    await person.check();
    // A local character is listed with its first file and fetched as its second.
    expect((await download).url()).not.toContain("/v1/");
    await reaches(page, "ready");
  }
});
