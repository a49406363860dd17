import { Box3 } from "three";
import { layOutAtlases } from "../../../../../sample-world/bake/atlas-layout.ts";
import { objectsDocument } from "../../../../../sample-world/export/documents.ts";
import { writeGlb } from "../../../../../sample-world/export/glb.ts";
import { buildRoom } from "../../../../../sample-world/rooms/index.ts";
import { parseModel } from "../../../../../sample-world/testing/sample-person.ts";
import { roomMeshes } from "../../../geometry/room-meshes.ts";
import { plainBounds } from "../../world/furniture-target.ts";
import type { FurnitureWorld, WorldItem } from "../../world/furniture-world.ts";
import { REVIEWED_ROOMS } from "../reviewed-rooms.ts";

const ROOMS = {
  studio: { roomKey: "studio", roomId: "studio", modelUrl: "/scene.glb", modelSha256: "0" },
  records: { roomKey: "bedroom", ...REVIEWED_ROOMS.bedroom },
  cafe: { roomKey: "cafe", ...REVIEWED_ROOMS.cafe },
  study: { roomKey: undefined, ...REVIEWED_ROOMS.greyblue },
} as const;

/** A sample room's exported model, without its light, under the identity that its props ask for. */
export async function reviewedWorld(key: keyof typeof ROOMS): Promise<FurnitureWorld> {
  const room = buildRoom(key, 1);
  const charts = layOutAtlases(room, 0.25);
  const { scene: root } = await parseModel(
    writeGlb(
      room,
      charts,
      room.atlases.map(() => new Uint8Array(4)),
    ),
  );
  const { objects } = objectsDocument(room, charts, { model: "", source: "" });
  const furniture = objects.map(({ sourceInstance, parts }) => {
    const nodes = roomMeshes(root).filter(({ name }) => parts.includes(name));
    const bounds = nodes.reduce((box, node) => box.expandByObject(node), new Box3());
    return { key: String(sourceInstance), nodes, bounds } as WorldItem;
  });
  const { roomId: shareId, ...identity } = ROOMS[key];
  const metadata = { ...identity, shareId, bounds: plainBounds(new Box3().setFromObject(root)) };
  return {
    root,
    model: root,
    geometryRoot: root,
    metadata,
    storyObjects: JSON.parse(JSON.stringify(objects)),
    furniture,
    inspectActions: [],
  };
}
