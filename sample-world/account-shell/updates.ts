/** In the phone shell it is the account product that offers a newer package. */
export async function offerUpdates(): Promise<void> {
  if (!window.__MARQUIL_NATIVE_UPDATES_READY__) return;
  const prompt = await import("../../src/integrations/native-app/updates/package-update-prompt.ts");
  await prompt.mountOpeningPackageUpdates();
}
