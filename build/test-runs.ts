import { readFileSync } from "node:fs";
import { BaseSequencer, type TestSpecification } from "vitest/node";
import { filesBelow } from "./files-below.ts";

/** Unit tests that replace modules: they can't share theirs with others. */
export function testsThatMock(folders: readonly string[]): string[] {
  const files = folders.flatMap((folder) => filesBelow(folder).map((name) => `${folder}/${name}`));
  return files.filter(
    (path) =>
      /(?<!\.browser)\.test\.ts$/.test(path) &&
      /\bvi\.(mock|doMock|resetModules)\(/.test(readFileSync(path, "utf8")),
  );
}

/** Residents and pets live there for up to half an hour: one of these must not be the last to start. */
const SIMULATIONS = /\/(adaptive\/routine|pets\/at-home|legacy-human\/transfers)\//;

/** Whole pages take longest, and mostly wait. Those of the browser project have workers of their own. */
const PROJECTS = ["page", "node", "node-mocking"];

/** What takes longest starts first, also where no earlier run has measured it. */
export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const place = ({ project, moduleId }: TestSpecification) =>
      2 * PROJECTS.indexOf(project.name) + Number(!SIMULATIONS.test(moduleId));
    return (await super.sort(files)).sort((a, b) => place(a) - place(b));
  }
}
