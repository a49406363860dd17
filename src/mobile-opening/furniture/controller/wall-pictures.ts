import type { ObjectSessionAdapter } from "../object-view/object-session-adapter.ts";
import { capabilityOf, type FurnitureAction } from "../world/furniture-action.ts";
import { getObjectActions, planObjectFocus } from "../world/object-focus.ts";
import type { CreateProp, PropHost } from "./room-prop.ts";

/** The caption is the room's own content, and is shown as it is. */
function pictureAdapter(
  { controls, world }: PropHost,
  action: FurnitureAction,
): ObjectSessionAdapter {
  const page = controls.ownerDocument;
  const caption = Object.assign(page.createElement("p"), { className: "furniture-caption" });
  const { description = "", credit = "" } = action.caption ?? {};
  caption.append(description, Object.assign(page.createElement("small"), { textContent: credit }));
  return {
    action,
    enter: () => true,
    ready: (value) => (value ? controls.append(caption) : caption.remove()),
    shots(cameraAspect) {
      const shot = planObjectFocus({
        frame: action.frame,
        cameraAspect,
        roomBounds: world.metadata.bounds,
      });
      return shot ? [shot] : [];
    },
    finish: () => true,
    abort() {},
    release: () => caption.remove(),
  };
}

/** Baked pictures that are worth a closer look, because there is something to read about them. */
export const createWallPictures: CreateProp = (host) => {
  const pictures = getObjectActions(host.world, "studio", "photo");
  return {
    actions: () => pictures,
    capability(action) {
      const { evidence, caption } = action;
      const isProven = evidence?.originalTexture && evidence.sampledSurface;
      return capabilityOf(action, { content: Boolean(isProven && caption?.description?.trim()) });
    },
    adapter: (action) => pictureAdapter(host, action),
    dispose() {},
  };
};
