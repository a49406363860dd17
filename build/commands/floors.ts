import { houseFaults } from "../floors.ts";

/** Part of `npm run check`: fails on an import that points up. */
export function run(): void {
  const faults = houseFaults();
  for (const fault of faults) console.error(fault);
  if (faults.length) process.exitCode = 1;
}
