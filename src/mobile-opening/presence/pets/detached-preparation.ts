/** The pets are read, parsed and placed under the room's cover while the resident still has the GPU. */
import { abortError, unlessAborted } from "../../../lib/abort.ts";
import type { PresenceContext } from "../presence-context.ts";
import { sameStage } from "../shown-stage.ts";
import {
  type Controller,
  type DetachedPreparation,
  isDisposed,
  isOpen,
  selectionKey,
} from "./controller.ts";
import { liveReveal } from "./deferred-reveal.ts";
import { giveUpRoom } from "./detach.ts";
import type { Owned } from "./pet-records.ts";
import { sync } from "./sync.ts";

type Startup = Owned & { ready: Promise<void> };

const isCovered = ({ presencePreparing, renderCovered }: PresenceContext) =>
  presencePreparing && renderCovered?.() === true;

const runsCovered = ({ options }: Controller, { signal, current }: Startup) =>
  !signal.aborted && current() && isCovered(options.getContext());

function createDetachedPreparation(pets: Controller, startup: Startup) {
  const { getContext, deferLoading } = pets.options;
  const [stage, key] = [{ ...getContext() }, selectionKey(pets)];
  const life = new AbortController();
  let released = false;
  const abandon = () => preparation.retire({ detach: true });
  const stopListening = () => startup.signal.removeEventListener("abort", abandon);

  function current(): boolean {
    const live = getContext();
    if (life.signal.aborted || !isOpen(pets, live) || !sameStage(stage, live)) return false;
    if (released) return true;
    const { reveal } = preparation;
    return reveal?.currentHuman
      ? reveal.current()
      : runsCovered(pets, startup) && selectionKey(pets) === key;
  }

  function end(): void {
    stopListening();
    if (pets.detached === preparation) pets.detached = undefined;
  }

  const preparation: DetachedPreparation = {
    reveal: liveReveal(pets),
    ready: unlessAborted(startup.ready, life.signal).then(() => {
      if (!current() || deferLoading?.()) throw abortError("Detached pet owner changed");
    }),
    current,
    promote: stopListening,
    retire({ detach = false } = {}) {
      if (life.signal.aborted || released) return;
      life.abort(abortError("Detached pet preparation retired"));
      end();
      if (detach && preparation.generation === pets.generation) giveUpRoom(pets);
    },
  };
  startup.signal.addEventListener("abort", abandon);
  preparation.ready.catch(abandon);

  /** Its pets live on like any others. */
  function release() {
    if (!current()) return abandon();
    released = true;
    end();
  }
  return { preparation, release };
}

/** Answers the load that it started, or nothing when it declines. */
export function prepareDetached(pets: Controller, startup: Startup): Promise<void> | undefined {
  const isIdle = !isDisposed(pets) && !pets.attachment && !pets.pending && !pets.detached;
  const isWanted = selectionKey(pets) !== "" && pets.options.deferLoading?.();
  if (!isIdle || !isWanted || !runsCovered(pets, startup)) return undefined;
  const { preparation, release } = createDetachedPreparation(pets, startup);
  pets.detached = preparation;
  const load = sync(pets, { retryFailed: false });
  void Promise.allSettled([load, preparation.ready]).then(release);
  return load;
}
