export type ReactionOptions = false | { react?: boolean };

/** Called as a method, it also heeds the `react` of its object. */
export type ReactionHandler = (
  this: { react?: boolean } | undefined | void,
  options?: ReactionOptions,
) => boolean | Promise<boolean>;

/** Starts the reaction and answers true when it did; `live` holds while the reaction is its own. */
export type Respond = (live: () => boolean) => unknown;

interface Slot {
  active?: object;
  pending?: object;
  acceptedAt: number;
}

const isPromiseLike = (value: unknown): value is PromiseLike<unknown> =>
  typeof (value as PromiseLike<unknown> | undefined)?.then === "function";

function attempt(slot: Slot, time: number, holds: () => boolean, respond: Respond) {
  const token = {};
  let alive = true;
  const live = () => (alive &&= (slot.active === token || slot.pending === token) && holds());
  function finish(value: unknown) {
    const accepted = value === true && live();
    if (slot.pending === token) slot.pending = undefined;
    if (accepted) Object.assign(slot, { active: token, acceptedAt: time });
    return accepted;
  }
  slot.pending = token;
  try {
    const answer = live() && respond(live);
    if (!isPromiseLike(answer)) return finish(answer);
    return Promise.resolve(answer).then(finish, () => finish(false));
  } catch {
    return finish(false);
  }
}

/** Lets an actor react to a tap once in a while: one reaction at a time, `cooldown` ms apart. */
export function createPresenceReactionGate({
  now = () => performance.now(),
  cooldown = 3000,
} = {}) {
  let owners = new WeakMap<object, Map<string, Slot>>();
  let epoch = 0;
  let disposed = false;

  function slotOf(owner: object, id: string): Slot {
    const slots = owners.get(owner) ?? new Map<string, Slot>();
    const slot = slots.get(id) ?? { acceptedAt: Number.NEGATIVE_INFINITY };
    owners.set(owner, slots.set(id, slot));
    return slot;
  }

  function cancel() {
    epoch++;
    owners = new WeakMap();
  }

  return {
    bind(
      owner: object,
      id: string,
      current: () => boolean,
      respond: Respond,
      { enabled = false } = {},
    ): ReactionHandler {
      const boundAt = epoch;
      const holds = () => !disposed && epoch === boundAt && current();
      return function onReact(options) {
        const declined = options === false || options?.react === false;
        if (!enabled || declined || (this && this.react === false) || !holds()) return false;
        const slot = slotOf(owner, id);
        const time = now();
        if (slot.pending || time - slot.acceptedAt < cooldown) return false;
        return attempt(slot, time, holds, respond);
      };
    },
    /** Makes every handler that was bound so far inert. */
    cancel,
    dispose() {
      disposed = true;
      cancel();
    },
  };
}

export type PresenceReactionGate = ReturnType<typeof createPresenceReactionGate>;

type Scope = Partial<Record<"root" | "scene" | "camera" | "loadGeneration", unknown>>;

/** A test that holds while the same load of the same room is shown through the same camera. */
export function capturePresenceReactionScope(getContext: () => Scope): () => boolean {
  const { root, scene, camera, loadGeneration } = getContext();
  return () => {
    const now = getContext();
    return (
      now.root === root &&
      now.scene === scene &&
      now.camera === camera &&
      now.loadGeneration === loadGeneration
    );
  };
}
