import { firefox, webkit } from "../../tests/other-browsers/drivers.ts";
import { visit } from "../../tests/other-browsers/visit.ts";

/** `npm run test:other-browsers -- <address>`: one visit each in Firefox and WebKit. */
export async function run([address = "http://localhost:4600/app/"]: string[]): Promise<void> {
  for (const [name, start] of Object.entries({ firefox, webkit })) {
    const browser = await start();
    try {
      await visit(name, browser, address);
      console.log(
        `${name}: a room was found, its resident danced, a pet obeyed, night fell, the next room came`,
      );
    } finally {
      await browser.close();
    }
  }
}
