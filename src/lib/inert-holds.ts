interface Hold {
  holders: number;
  wasInert: boolean;
}

const holds = new WeakMap<HTMLElement, Hold>();

/**
 * Keeps the elements out of the visitor's reach until the returned function is called. Several may
 * hold the same element and let go in any order; the last gives it back the reach that it had.
 */
export function holdInert(elements: Iterable<HTMLElement>): () => void {
  const held = [...elements];
  for (const element of held) {
    const hold = holds.get(element) ?? { holders: 0, wasInert: element.inert };
    hold.holders += 1;
    holds.set(element, hold);
    element.inert = true;
  }
  return () => {
    for (const element of held.splice(0)) {
      const hold = holds.get(element)!;
      hold.holders -= 1;
      if (hold.holders > 0) continue;
      holds.delete(element);
      element.inert = hold.wasInert;
    }
  };
}
