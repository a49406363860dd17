/** The twelve dances that play to a synthesised score. Each fills its arrangement's beats. */

import { disco, lowRider, serpent, street, swagger, sweetStep } from "./club-dances.ts";
import type { ScoredDance } from "./notation.ts";
import { farmyard, hoedown, jelly, lazyDragon, neverMind, penguin } from "./playful-dances.ts";

export const scoredDances: Record<string, ScoredDance> = {
  "chicken-banana": farmyard,
  toothless: lazyDragon,
  mamushi: serpent,
  sugar: sweetStep,
  "khong-sao-ca": neverMind,
  "im-legit": swagger,
  penguins: penguin,
  jellyfish: jelly,
  "gang-gang": lowRider,
  freestyle: street,
  "sugar-v2": disco,
  gangnam: hoedown,
};
