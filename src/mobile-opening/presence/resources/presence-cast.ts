import { abortError } from "../../../lib/abort.ts";
import type { CharacterChoice } from "../../../lib/game/character-files/character-choice.ts";
import type {
  LoadableChoice,
  LoadedCharacter,
} from "../../../lib/game/character-files/character-resources.ts";

const secureRandom = () => crypto.getRandomValues(new Uint32Array(1))[0] / 2 ** 32;
const usable = (choices: readonly CharacterChoice[]) =>
  choices.filter(({ available, modelUrl }) => available && modelUrl);

/** Gives each room one character of a pool, everybody once before anybody twice. Loads nothing. */
export function createRoomCast(
  choices: readonly CharacterChoice[],
  { random = secureRandom } = {},
) {
  let pool = usable(choices);
  let bag: CharacterChoice[] = [];
  const assigned = new Map<string, CharacterChoice>();

  function refill() {
    bag = [...pool];
    for (let i = bag.length - 1; i > 0; i--) {
      const j = Math.floor(random() * (i + 1));
      [bag[i], bag[j]] = [bag[j], bag[i]];
    }
  }

  return {
    forRoom(id: string): CharacterChoice | undefined {
      if (assigned.has(id)) return assigned.get(id);
      if (bag.length === 0) refill();
      const choice = bag.pop();
      if (choice) assigned.set(id, choice);
      return choice;
    },
    replace(id: string, choice: CharacterChoice) {
      assigned.set(id, choice);
    },
    /** False, and nothing changes, when none of them is usable. */
    setChoices(next: readonly CharacterChoice[]): boolean {
      const offered = usable(next);
      if (offered.length === 0) return false;
      pool = offered;
      bag = [];
      for (const [room, { id }] of assigned) {
        const kept = pool.find((choice) => choice.id === id);
        if (kept) assigned.set(room, kept);
        else assigned.delete(room);
      }
      return true;
    },
    get choices() {
      return [...pool];
    },
  };
}

/** Words of the loader's refusal of a model that doesn't fit beside the others. */
const OVER_BUDGET = /内存预算/;

/**
 * Keeps the last decoded residents, so that the way back to a room decodes nothing. What it answers
 * stays its own: take a resident off the screen before asking for another, and never release one.
 */
export function createResidentCache(
  resources: { load(choice: LoadableChoice, signal?: AbortSignal): Promise<LoadedCharacter> },
  { maxEntries = 2, onReuse }: { maxEntries?: number; onReuse?(): void } = {},
) {
  /** In the order of their last use. */
  const entries = new Map<string, LoadedCharacter>();
  let disposed = false;

  function keepAtMost(count: number) {
    for (const [key, loaded] of entries) {
      if (entries.size <= count) return;
      entries.delete(key);
      loaded.release();
    }
  }

  function touch(key: string) {
    const loaded = entries.get(key);
    if (loaded && entries.delete(key)) entries.set(key, loaded);
    return loaded;
  }

  function reportReuse() {
    try {
      onReuse?.();
    } catch {
      // The report is for diagnostics only.
    }
  }

  /** A kept neighbour must never cost the shown resident its place. */
  async function load(choice: LoadableChoice, signal?: AbortSignal) {
    try {
      return await resources.load(choice, signal);
    } catch (error) {
      const crowded = entries.size > 0 && error instanceof Error && OVER_BUDGET.test(error.message);
      if (!crowded || signal?.aborted) throw error;
      keepAtMost(0);
      return resources.load(choice, signal);
    }
  }

  return {
    async get(choice: LoadableChoice, signal?: AbortSignal): Promise<LoadedCharacter> {
      signal?.throwIfAborted();
      if (disposed) throw abortError("已退出");
      const key = `${choice.id}|${choice.modelUrl}|${choice.gender}`;
      const kept = touch(key);
      if (kept) {
        reportReuse();
        return kept;
      }
      keepAtMost(maxEntries - 1);
      const loaded = await load(choice, signal);
      if (disposed || signal?.aborted) {
        loaded.release();
        throw abortError("人物加载已取消");
      }
      const earlier = touch(key);
      if (earlier) {
        loaded.release();
        return earlier;
      }
      keepAtMost(maxEntries - 1);
      entries.set(key, loaded);
      return loaded;
    },
    get size() {
      return entries.size;
    },
    clear: () => keepAtMost(0),
    dispose() {
      disposed = true;
      keepAtMost(0);
    },
  };
}

export type ResidentCache = ReturnType<typeof createResidentCache>;
