import { readdirSync, readFileSync } from "node:fs";
import { BaseSequencer, type TestSpecification } from "vitest/node";

/** Unit tests that replace modules: they can't share theirs with others. */
export function testsThatMock(folders: readonly string[]): string[] {
  const files = folders.flatMap((folder) =>
    readdirSync(folder, { recursive: true, encoding: "utf8" }).map((name) => `${folder}/${name}`),
  );
  return files.filter(
    (path) =>
      /(?<!\.browser)\.test\.ts$/.test(path) &&
      /\bvi\.(mock|doMock|resetModules)\(/.test(readFileSync(path, "utf8")),
  );
}

/** Residents and pets live there for up to half an hour: one of these must not be the last to start. */
const SIMULATIONS = /\/(adaptive\/routine|pets\/at-home|legacy-human\/transfers)\//;

/** Long simulations start first, also where no earlier run has measured them. */
export class SimulationsFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const late = ({ moduleId }: TestSpecification) => Number(!SIMULATIONS.test(moduleId));
    const sorted = await super.sort(files);
    const projects = [...new Set(sorted.map(({ project }) => project))];
    return projects.flatMap((project) =>
      sorted.filter((file) => file.project === project).sort((a, b) => late(a) - late(b)),
    );
  }
}
