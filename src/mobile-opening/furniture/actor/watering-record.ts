import { setData } from "../dots/dot-entry.ts";
import { createFurnitureSocialSession } from "../service/furniture-social-session.ts";
import { createPlantWateringCommit } from "../service/plant-watering-commit.ts";
import { furnitureSocialBinding } from "../service/social-panel.ts";
import type { ActorHost } from "./actor-host.ts";

/** The commit of one watering, bound to the viewer and the publication under which it was begun. */
export function openWateringRecord(host: ActorHost, ownsCommand: () => boolean) {
  const { hooks, action, world } = host;
  const identity = () => {
    const { accountId, identityEpoch, roomId, room } = hooks.getContext();
    return JSON.stringify([accountId, identityEpoch, roomId, room?.publicationId]);
  };
  const begunAs = identity();
  const binding = furnitureSocialBinding(world, action);
  const social = createFurnitureSocialSession(hooks.socialPort, { actionId: action.id, binding });
  const commit = createPlantWateringCommit({
    action,
    social,
    current: () => host.allowed() && host.isSelected() && identity() === begunAs && ownsCommand(),
    onChange() {
      setData(hooks.viewport, "furnitureWateringRecord", commit.snapshot().status);
      hooks.draw();
    },
  });
  setData(hooks.viewport, "furnitureWateringRecord", "idle");
  return {
    update: commit.update,
    dispose() {
      commit.dispose();
      social.reset();
    },
  };
}
