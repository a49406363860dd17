import { isAbortError } from "../../../lib/abort.ts";
import { loadState, pageVisible } from "../guards.ts";
import type { Home } from "../home.ts";
import type { RevealOwner } from "../state.ts";

const PETS_MISSING = "宠物暂未就绪，点击重试";

/** Pets join a room after it is shown; this follows them, and brings them back when they failed. */
export function createPetRecovery(home: Home<"draw" | "status" | "room-load">) {
  const { elements, peers, ops, state } = home;
  const { dataset } = elements.viewport;

  /** Whether the room that `owner` shows now is still the same room on the same living canvas. */
  function ownership(owner: RevealOwner, live: () => boolean): () => boolean {
    const { renderer } = home.stage;
    const context = renderer?.getContext();
    return () =>
      live() &&
      owner === state.load.revealOwner &&
      owner.room === state.list.current &&
      owner.root === state.attached.root &&
      owner.generation === state.attached.generation &&
      renderer === home.stage.renderer &&
      context?.isContextLost() === false &&
      pageVisible();
  }

  function publish(owner: RevealOwner, status: "prepared" | "partial", reason?: string) {
    owner.failureReason = reason;
    dataset.roomReveal = JSON.stringify({ status, reason, generation: owner.generation });
    peers.revealDiagnostics?.refresh(owner.generation);
  }

  function showMissing(owner: RevealOwner, error: string | null | undefined) {
    dataset.presencePetsReveal = "unavailable";
    publish(owner, "partial", "pets-unavailable");
    ops.showRetry(PETS_MISSING, error ?? dataset.petError);
  }

  function showPrepared(owner: RevealOwner) {
    dataset.presencePetsReveal = "prepared";
    publish(owner, "prepared");
    ops.hideRetry();
  }

  function refresh(owner: RevealOwner, owns: () => boolean): boolean {
    const settled = owner.revealed && !owner.blocked && !owner.preparing && !owner.petRetry;
    if (!settled || !owns() || loadState(home) !== "ready") return false;
    const pets = peers.presence?.petRevealStatus();
    if (!pets) return false;
    if (pets.loading) {
      dataset.presencePetsReveal = "deferred";
      ops.hideRetry();
      return false;
    }
    if (!pets.ready) {
      showMissing(owner, pets.error);
      return false;
    }
    if (dataset.presencePetsReveal === "prepared") return true;
    // Without pets the room's own frame has shown everything.
    const shown = pets.requestedIds.length === 0 || ops.drawProvenFrame();
    if (!shown || !owns()) return false;
    showPrepared(owner);
    return true;
  }

  async function retry(owner: RevealOwner, owns: () => boolean, signal: AbortSignal) {
    const pets = await peers.presence?.retryPets({ signal, current: owns });
    if (!owns()) return false;
    if (!pets?.ready) {
      showMissing(owner, pets?.error);
      return false;
    }
    if (!ops.drawProvenFrame()) throw new Error("pet-retry-frame-unavailable");
    delete dataset.presenceRevealFailure;
    showPrepared(owner);
    return true;
  }

  /**
   * Gives the owner its pet operations and the retry button its action. `onRecovered` hears of pets
   * that a retry has brought.
   */
  function bind(
    owner: RevealOwner,
    owns: () => boolean,
    controller: AbortController,
    onRecovered: () => void,
  ) {
    const { retryRoom } = elements;
    const settle = () => {
      owner.petRetry = undefined;
      if (!owns()) return;
      retryRoom.disabled = false;
      refresh(owner, owns);
    };
    owner.refreshPets = () => refresh(owner, owns);
    owner.resumePetRecovery = (retained = () => true) => resume(owner, retained, onRecovered);
    ops.setRetryAction(() => {
      if (owner.petRetry || !owns()) return;
      retryRoom.disabled = true;
      dataset.presencePetsReveal = "retrying";
      owner.petRetry = retry(owner, owns, controller.signal)
        .then((recovered) => {
          if (recovered) onRecovered();
          return recovered;
        })
        .catch((error) => {
          if (owns() && !isAbortError(error)) showMissing(owner, error?.message);
          return false;
        })
        .finally(settle);
    });
  }

  /** The load that showed the room is over; whoever brings the room back owns its pets from now on. */
  function resume(owner: RevealOwner, retained: () => boolean, onRecovered: () => void): boolean {
    const controller = new AbortController();
    const { requestId } = state.load;
    const owns = ownership(
      owner,
      () =>
        retained() &&
        requestId === state.load.requestId &&
        !controller.signal.aborted &&
        owner.revealed &&
        !owner.blocked &&
        !owner.preparing,
    );
    if (!owns()) return false;
    ops.adoptActiveLoad(controller);
    bind(owner, owns, controller, onRecovered);
    refresh(owner, owns);
    return true;
  }

  return { ownership, publish, bind };
}
