/** Tells the account product whether it may send its own analytics right now. Sends none itself. */
import { normalizeNativeAnalyticsDeployment } from "../../../distribution/native-analytics-deployment.ts";
import { createListeners } from "../listeners.ts";
import { type AnalyticsHostOptions, isInstalled, isIssuedFor } from "./host-options.ts";

/** Rejects when the record applies and the app's identity can't be read. */
export async function createFirstPartyAnalyticsHost(options: AnalyticsHostOptions) {
  const record = normalizeNativeAnalyticsDeployment(options.record);
  const licence = record?.production_qualification;
  if (!record || licence?.mode !== "first-party-api" || !isIssuedFor(licence, options))
    return undefined;
  const app = await options.identity();
  if (!isInstalled(app, licence.package, licence.app_version, licence.app_build)) return undefined;

  const listeners = createListeners();
  let active = false;
  let disposed = false;
  let generation = 0;

  function change(isActive: boolean): void {
    generation += 1;
    active = isActive;
    listeners.tellAll();
  }

  return Object.freeze({
    describe: record,
    allowed: () => !disposed && active && normalizeNativeAnalyticsDeployment(record) !== null,
    /** Changes whenever `allowed` may have. */
    get generation() {
      return generation;
    },
    subscribe: listeners.subscribe,
    setActive(isActive: boolean): void {
      if (isActive !== active) change(isActive);
    },
    dispose(): void {
      disposed = true;
      change(false);
      listeners.clear();
    },
  });
}
