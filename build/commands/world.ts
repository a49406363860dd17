import { generateWorld } from "../../sample-world/generate.ts";

/** Makes the sample world in this folder for the process that forked this one, and ends with it. */
export async function run([outDir]: string[]): Promise<void> {
  if (!process.connected) return;
  process.once("disconnect", () => process.exit());
  await generateWorld({ outDir: outDir!, onProgress: console.log });
  process.disconnect();
}
