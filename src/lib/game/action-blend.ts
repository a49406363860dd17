import { type AnimationAction, MathUtils } from "three";

/**
 * Cross-fades the actions of one mixer along a smoothstep curve. It decides weights, and when a
 * faded action stops; playing the actions and advancing the mixer is the caller's part.
 *
 * All state lies in plain fields, because checkpoints of an actor copy it by walking them.
 */
export class ActionBlend {
  /** Every action that takes part, with its present weight. */
  readonly weights = new Map<AnimationAction, number>();
  /** The weights when the running fade began; empty once it has settled. */
  from = new Map<AnimationAction, number>();
  target: AnimationAction | undefined;
  /** Seconds. */
  elapsed = 0;
  duration = 0;

  has(action: AnimationAction): boolean {
    return this.weights.has(action);
  }

  /** Fades to `action` from the weights reached so far. The first action snaps in. */
  to(action: AnimationAction, duration: number): void {
    if (action === this.target) return;
    this.target = action;
    this.elapsed = 0;
    this.duration = this.weights.size ? Math.max(0, duration) : 0;
    this.from = new Map(this.weights);
    if (!this.weights.has(action)) this.weights.set(action, 0);
    for (const [member, weight] of this.weights) member.stopFading().setEffectiveWeight(weight);
    this.update(0);
  }

  update(dt: number): void {
    if (!this.target) return;
    this.elapsed += Math.max(0, dt);
    const settled = this.elapsed >= this.duration;
    const alpha = settled ? 1 : MathUtils.smoothstep(this.elapsed, 0, this.duration);
    for (const action of this.weights.keys()) {
      const isTarget = action === this.target;
      const weight = (this.from.get(action) ?? 0) * (1 - alpha) + (isTarget ? alpha : 0);
      action.setEffectiveWeight(weight);
      if (settled && !isTarget) this.weights.delete(action.stop());
      else this.weights.set(action, weight);
    }
    if (settled && this.from.size) this.from.clear();
  }

  /** Stops every action of the blend and forgets them. */
  clear(): void {
    for (const action of this.weights.keys()) action.stop();
    this.weights.clear();
    this.from.clear();
    this.target = undefined;
  }
}
