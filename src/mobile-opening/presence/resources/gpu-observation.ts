/** The time that one reveal may spend waiting for the GPU, shared by its resident and its pets. */

/** The reveal: its room's root and that room's load generation. */
export interface GpuObservationKey {
  owner?: object;
  epoch?: number;
}

interface Budget {
  epoch?: number;
  budgetMs: number;
  spentMs: number;
  open: number;
  updatedAt: number;
  participants: number;
}

interface RendererRecord {
  canvas: EventTarget;
  losses: number;
  context: object;
  budgets: WeakMap<object, Budget>;
}

const records = new WeakMap<object, RendererRecord>();
const lossCounts = new WeakMap<EventTarget, number>();
const lossesOf = (canvas: EventTarget) => lossCounts.get(canvas) ?? 0;

/**
 * Listens for as long as the canvas lives. A function made while a reveal is under way would keep that
 * reveal's room, so this one stands by itself.
 */
function countLoss({ currentTarget }: Event) {
  lossCounts.set(currentTarget!, lossesOf(currentTarget!) + 1);
}

/** A restored context is the same object as before, so only its losses tell that it is new. */
function budgetsOf(renderer: { domElement: EventTarget }, context: object) {
  const canvas = renderer.domElement;
  canvas.addEventListener("webglcontextlost", countLoss);
  const losses = lossesOf(canvas);
  let record = records.get(renderer);
  if (record?.canvas !== canvas || record.losses !== losses || record.context !== context) {
    record = { canvas, losses, context, budgets: new WeakMap() };
    records.set(renderer, record);
  }
  return record.budgets;
}

/** Time counts while any participant is open: once where they overlap, and not between them. */
export function beginGpuObservation(
  renderer: { domElement: EventTarget },
  context: object,
  { owner, epoch }: GpuObservationKey,
  budgetMs: number,
  now: () => number,
) {
  let budget: Budget = { epoch, budgetMs, spentMs: 0, open: 0, updatedAt: now(), participants: 0 };
  if (owner && Number.isFinite(epoch)) {
    const budgets = budgetsOf(renderer, context);
    const known = budgets.get(owner);
    if (known && known.epoch === epoch) budget = known;
    else budgets.set(owner, budget);
  }

  function spent() {
    const time = Math.max(budget.updatedAt, now());
    if (budget.open > 0) budget.spentMs += time - budget.updatedAt;
    budget.updatedAt = time;
    return budget.spentMs;
  }
  const remaining = () => Math.max(0, budget.budgetMs - spent());

  const initialRemainingMs = remaining();
  let released = false;
  budget.open++;
  return {
    shared: budget.participants++ > 0,
    budgetMs: budget.budgetMs,
    initialRemainingMs,
    remaining,
    spent,
    release() {
      if (released) return;
      released = true;
      spent();
      budget.open--;
    },
  };
}

export type GpuObservation = ReturnType<typeof beginGpuObservation>;
