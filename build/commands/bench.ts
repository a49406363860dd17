import { readdirSync } from "node:fs";
import { resolve } from "node:path";
import { pathToFileURL } from "node:url";
import {
  compare,
  compareWithLimit,
  type LimitedTime,
  type Measurement,
} from "../../bench/compare.ts";
import { repository } from "../bundle.ts";

/** `npm run bench`: one line a measurement, all of them or those whose file's name has the word. */
export async function run([word = ""]: string[]): Promise<void> {
  const folder = resolve(repository, "bench");
  const names = readdirSync(folder).filter((name) => name.endsWith(".bench.ts"));
  for (const name of names.filter((name) => name.includes(word))) {
    const module = await import(pathToFileURL(resolve(folder, name)).href);
    for (const measurement of module.default as (Measurement | LimitedTime)[]) {
      const ratio = "limitMs" in measurement ? compareWithLimit(measurement) : compare(measurement);
      console.log(`${measurement.name}: ${(await ratio).toFixed(2)}`);
    }
    await module.close?.();
  }
}
