/** Hands items out cheapest first; among equal costs the same pushes always give the same order. */
export class MinHeap<Item> {
  readonly #items: Item[] = [];
  readonly #costs: number[] = [];

  push(item: Item, cost: number): void {
    let at = this.#items.length;
    while (at > 0) {
      const parent = (at - 1) >> 1;
      if (this.#costs[parent] <= cost) break;
      this.#put(at, this.#items[parent], this.#costs[parent]);
      at = parent;
    }
    this.#put(at, item, cost);
  }

  pop(): Item | undefined {
    const [items, costs] = [this.#items, this.#costs];
    const first = items[0];
    const item = items.pop() as Item;
    const cost = costs.pop() as number;
    if (!items.length) return first;
    let at = 0;
    for (let child = 1; child < items.length; child = 2 * at + 1) {
      if (child + 1 < items.length && costs[child + 1] < costs[child]) child += 1;
      if (cost <= costs[child]) break;
      this.#put(at, items[child], costs[child]);
      at = child;
    }
    this.#put(at, item, cost);
    return first;
  }

  #put(at: number, item: Item, cost: number): void {
    this.#items[at] = item;
    this.#costs[at] = cost;
  }
}
