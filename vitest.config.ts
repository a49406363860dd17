import { playwright } from "@vitest/browser-playwright";
import { defineConfig } from "vitest/config";
import { testBrowserPath } from "./build/chromium.ts";
import { localization } from "./build/localization/plugin.ts";
import { LongestFirst, testsThatMock } from "./build/test-runs.ts";

const unitTests = {
  environment: "node" as const,
  include: ["{src,sample-world,build}/**/*.test.ts"],
  globalSetup: "sample-world/testing/sculpt-figures.ts",
  setupFiles: "build/test-process.ts",
};
const browserTests = "src/**/*.browser.test.ts";
const browserPath = testBrowserPath();
const mocking = testsThatMock(["src", "sample-world", "build"]);

/**
 * What may be late on a machine whose cores are all busy, as in a run of everything, and with whole
 * pages; what never comes still fails. A single file's fault should show within seconds.
 */
const PATIENT = { poll: { timeout: 120_000 } };
const QUICK = { poll: { timeout: 10_000 } };

export default defineConfig({
  plugins: [localization()],
  test: {
    expect: process.env.WHOLE_RUN ? PATIENT : QUICK,
    // Nothing is told of a file before its last test has ended, be it one that waits for what never comes.
    testTimeout: process.env.WHOLE_RUN ? 600_000 : 120_000,
    hookTimeout: 600_000,
    sequence: { sequencer: LongestFirst },
    // Vitest reads this one here and nowhere else.
    browser: { connectTimeout: 300_000 },
    projects: [
      {
        extends: true,
        test: {
          ...unitTests,
          name: "node",
          // Loading modules anew for each file would take a third of the time.
          isolate: false,
          exclude: [browserTests, ...mocking],
          // Residents go about their tasks there, which takes two minutes where all cores are busy.
          testTimeout: process.env.WHOLE_RUN ? 600_000 : 300_000,
        },
      },
      {
        extends: true,
        test: { ...unitTests, name: "node-mocking", include: mocking },
      },
      {
        extends: true,
        // Found only in the middle of a run, these would make Vite reload the running tests.
        optimizeDeps: {
          include: [
            "three/addons/libs/meshopt_decoder.module.js",
            "three/addons/loaders/DRACOLoader.js",
            "three/addons/exporters/GLTFExporter.js",
            "three/addons/loaders/GLTFLoader.js",
            "three/addons/loaders/KTX2Loader.js",
            "three/addons/utils/SkeletonUtils.js",
          ],
        },
        test: {
          name: "browser",
          include: [browserTests],
          setupFiles: "build/test-window.ts",
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: browserPath } }),
            instances: [{ browser: "chromium", viewport: { width: 390, height: 844 } }],
          },
        },
      },
      {
        extends: true,
        test: {
          name: "page",
          environment: "node",
          expect: PATIENT,
          testTimeout: 600_000,
          include: ["tests/**/*.test.ts"],
          env: { CHROMIUM: browserPath },
          globalSetup: "tests/harness/global-setup.ts",
        },
      },
    ],
  },
});
