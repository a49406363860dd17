import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { TestProject } from "vitest/node";
import { buildSite } from "../../build/build-site.ts";
import { repository } from "../../build/bundle.ts";
import { pinOptionalAssets } from "../../build/optional-assets.ts";
import { generateWorld } from "../../sample-world/generate.ts";
import { worldSettings } from "../../sample-world/reviewed-bakes.ts";
import { deploymentOrigins } from "../../src/distribution/deployment-origins.ts";

declare module "vitest" {
  interface ProvidedContext {
    siteDir: string;
    worldDir: string;
  }
}

/** Rooms at a quarter of their picture size: enough to see whether they are there and lit. */
const WORLD_SCALE = 0.25;

/** One site for all whole-page tests of a run; their world is kept for the next run. */
export default async function setup(project: TestProject): Promise<() => Promise<void>> {
  const folder = await mkdtemp(join(tmpdir(), "page-tests-"));
  const siteDir = join(folder, "site");
  const worldDir = resolve(repository, ".cache/test-world");
  const world = await generateWorld({
    outDir: worldDir,
    scale: WORLD_SCALE,
    onProgress: console.log,
  });
  // Generated files may differ by a byte from machine to machine, so this run's own are pinned.
  const __OPTIONAL_ASSETS__ = pinOptionalAssets([join(worldDir, "site")]);
  const { accountShell, constants } = worldSettings(world);
  await buildSite({
    outDir: siteDir,
    // Names that lead nowhere are left out of the policy unless they are given.
    origins: deploymentOrigins,
    accountShell,
    constants: { ...constants, __OPTIONAL_ASSETS__ },
  });
  project.provide("siteDir", siteDir);
  project.provide("worldDir", worldDir);
  return () => rm(folder, { recursive: true, force: true });
}
