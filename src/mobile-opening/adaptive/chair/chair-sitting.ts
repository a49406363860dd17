/** Sitting on the moved chair: a director of its own, over the room as it is now. */
import type { Character } from "../../../lib/game/character/character.ts";
import type { PresenceMotion } from "../contact-pose/motion-types.ts";
import { createPresenceActionContext } from "../planning/presence-action-context.ts";
import { createPresenceActionPreparationContext } from "../planning/presence-action-preparation-context.ts";
import { createRoutineDirector } from "../routine/presence-routine.ts";
import type { PreparedChair } from "./chair-adapter.ts";

export type SittingRun = NonNullable<Awaited<ReturnType<typeof prepareSittingRun>>>;

/** Null without a safe way onto the seat. The resident must stand still until it answers. */
export async function prepareSittingRun(
  character: Character,
  motion: PresenceMotion,
  { room, key, viewOptions }: PreparedChair,
) {
  const context = createPresenceActionPreparationContext({
    character,
    room,
    context: createPresenceActionContext({ character, room, motion }),
    getOrigin: () => director.navigationOrigin,
    yieldControl: viewOptions.yieldControl,
  });
  const director = createRoutineDirector(character, room, { motion, actionContext: context });
  const run = {
    tick: director.tick,
    getUp: () => director.commandInPlace("idle"),
    dispose() {
      director.dispose();
      context.dispose();
    },
  };
  let isAccepted = false;
  try {
    const request = { id: "relax", anchor: room.anchors.seats.find((seat) => seat.key === key) };
    const prepared =
      request.anchor && (await context.prepareRequest(request, character.root.position));
    if (prepared?.status !== "ready") return null;
    const command = { ...request, anchor: prepared.anchor, preparedOnly: true };
    isAccepted = director.command(command, { prepared });
    return isAccepted ? run : null;
  } finally {
    if (!isAccepted) run.dispose();
  }
}
