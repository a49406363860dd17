import { expect, test } from "vitest";
import { createRandom } from "../../sample-world/random.ts";
import { englishOrder } from "./english-order.ts";

test("texts have the order that the platform gives them", () => {
  const random = createRandom(7);
  const signs = [..."é椅", ...Array.from({ length: 95 }, (_, at) => String.fromCharCode(32 + at))];
  const { compare } = new Intl.Collator("en");
  for (let round = 0; round < 20_000; round += 1) {
    const few = signs.slice(Math.floor(random() * signs.length)).slice(0, 4);
    const [a, b] = [0, 1].map(() =>
      Array.from({ length: Math.floor(random() * 5) }, () =>
        few[Math.floor(random() * few.length)][random() < 0.5 ? "toUpperCase" : "toLowerCase"](),
      ).join(""),
    );
    expect([a, b, Math.sign(englishOrder(a, b))]).toEqual([a, b, compare(a, b)]);
  }
});
