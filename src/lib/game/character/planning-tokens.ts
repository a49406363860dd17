/** Stands for one recorded state; only who minted it can read it. */
export type PlanningToken = Readonly<object>;

/** How a pose layer lets a refused trial be undone. The bones are the caller's to put back. */
export interface PlanningTokens {
  capturePlanningState(): PlanningToken | null | undefined;
  /** False for a token that is foreign or was released. */
  restorePlanningState(token: PlanningToken): boolean;
  releasePlanningState(token: PlanningToken): boolean;
}

/** `capture` records a layer's state and returns what puts it back, any number of times. */
export function createPlanningTokens(capture: () => () => void): PlanningTokens {
  const records = new WeakMap<PlanningToken, () => void>();
  return {
    capturePlanningState() {
      const token = Object.freeze({});
      records.set(token, capture());
      return token;
    },
    restorePlanningState(token) {
      const restore = records.get(token);
      restore?.();
      return restore !== undefined;
    },
    releasePlanningState: (token) => records.delete(token),
  };
}
