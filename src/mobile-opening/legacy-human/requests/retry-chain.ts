import type { ActionAnchor } from "../../room-model/action-request.ts";
import {
  isFitRefusal,
  isTransferRefusal,
  prepareFailedLegacyBedApproachVariant,
  prepareFailedLegacyBedContactVariant,
  prepareFailedLegacyBedVariant,
  prepareFailedLegacyPlantVariant,
  prepareFailedLegacySeatVariant,
  type VariantRetry,
  type VariantRetryOptions,
} from "./legacy-variant-retries.ts";
import type { Admission } from "./request-types.ts";

/** A target with the driver's answer to it. */
export type Attempt = Pick<VariantRetryOptions, "anchor" | "admission">;

export interface RetryChain extends Omit<VariantRetryOptions, keyof Attempt> {
  /** Offers a target to be walked to. */
  dispatch(anchor: ActionAnchor): Admission;
  /** The second way for a refused one; null where there is none. */
  present(anchor: ActionAnchor): Admission | null;
  /** Throws when the request is no longer wanted. */
  check(): void;
}

/** Offers the target and then its variants until one is accepted; answers the last attempt. */
export async function runRetryChain(target: ActionAnchor, chain: RetryChain): Promise<Attempt> {
  const { dispatch, present, check, ...options } = chain;
  let refusedAtTransfer: Attempt | undefined;

  function offer(anchor: ActionAnchor): Attempt {
    const admission = dispatch(anchor);
    if (admission.accepted) return { anchor, admission };
    if (isTransferRefusal(chain.id, admission)) refusedAtTransfer = { anchor, admission };
    return { anchor, admission: present(anchor) ?? admission };
  }

  async function vary(start: Attempt, retry: VariantRetry, limit: number): Promise<Attempt> {
    let attempt = start;
    for (let made = 0; made < limit && !attempt.admission.accepted; made += 1) {
      const variant = await retry({ ...options, ...attempt });
      check();
      if (!variant) break;
      attempt = offer(variant);
    }
    return attempt;
  }

  const first = offer(target);
  let last = await vary(first, prepareFailedLegacyBedContactVariant, 6);
  if (last.admission.accepted) return last;
  const across = await vary(first, prepareFailedLegacyBedVariant, 1);
  if (across !== first) last = await vary(across, prepareFailedLegacyBedContactVariant, 6);
  // A pose that only lacked a way in is a better start than one that doesn't fit at all.
  if (isFitRefusal(last.admission) || isTransferRefusal(chain.id, last.admission)) {
    last = refusedAtTransfer ?? last;
  }
  last = await vary(last, prepareFailedLegacyBedApproachVariant, 6);
  last = await vary(last, prepareFailedLegacySeatVariant, 6);
  return vary(last, prepareFailedLegacyPlantVariant, 3);
}
