import { Box3, type Mesh } from "three";
import type { Triple } from "../../../../lib/numbers.ts";
import { type Footprint, isSupported, SUPPORT_SAMPLES } from "../../props/prop-scene.ts";
import {
  BAR_COUNTER,
  LIFT_DESK,
  type ReviewedObject,
  STUDIO_DESK,
} from "../../props/reviewed-objects.ts";
import { isReviewedRoom, REVIEWED_ROOMS } from "../../props/reviewed-rooms.ts";
import type { FurnitureAction } from "../../world/furniture-action.ts";
import { boundsCorners, plainBounds } from "../../world/furniture-target.ts";
import type { FurnitureWorld, RoomProfile } from "../../world/furniture-world.ts";
import { boundsWithin, isIdentityRoot } from "../../world/room-proofs.ts";

interface TabletopMemoryProfile extends ReviewedObject {
  /** The height of the desk's top, and the footprint of a book. */
  y: number;
  width: number;
  depth: number;
  /** x and z of the album, then of the guestbook. */
  positions: [x: number, z: number][];
}

const profiles: Partial<Record<RoomProfile, TabletopMemoryProfile>> = {
  studio: {
    ...STUDIO_DESK,
    y: 0.7399,
    width: 0.19,
    depth: 0.15,
    positions: [
      [-0.43, 1.43],
      [-0.74, 1.73],
    ],
  },
  cafe: {
    ...BAR_COUNTER,
    y: 1.0399,
    width: 0.24,
    depth: 0.18,
    positions: [
      [-1.03, 0.45],
      [-1.03, 1.6],
    ],
  },
};

export const BEDROOM_ALBUM = { ...REVIEWED_ROOMS.bedroom, ...LIFT_DESK, node: LIFT_DESK.parts[0] };

/** The digital album's frame: where it stands, and its size. It faces +x. */
export const PHOTO_FRAME = {
  base: [-1.5, 0.741, -0.76] as Triple,
  width: 0.28,
  height: 0.2,
  foot: 0.12,
};

const BOOKS = [
  { kind: "album", label: "翻相册" },
  { kind: "guestbook", label: "留句话" },
];
const TOLERANCE = 0.003;
const UP: Triple = [0, 1, 0];

function isReviewedDesk(
  { root, model, storyObjects }: FurnitureWorld,
  desk: ReviewedObject,
): boolean {
  const [row, twin] = storyObjects.filter((one) => one?.instanceId === desk.instanceId);
  const isListed =
    row &&
    !twin &&
    (["assetId", "sourceInstance", "name"] as const).every((field) => row[field] === desk[field]);
  if (!isListed || !isIdentityRoot(root)) return false;
  const bounds = new Box3();
  for (const part of desk.parts) {
    const mesh = model.getObjectByName(part) as Mesh | undefined;
    if (!mesh?.isMesh || !mesh.geometry.attributes.position) return false;
    bounds.expandByObject(mesh);
  }
  return boundsWithin(plainBounds(bounds), desk.bounds, TOLERANCE);
}

/** What every prop on this desk says of itself. */
function onDesk(
  room: string,
  kind: string,
  desk: ReviewedObject,
  { base, width, depth }: Footprint,
  height: number,
) {
  const { sourceInstance, instanceId, parts } = desk;
  const [x, y, z] = base;
  return {
    id: `${room}-memory-${kind}-v1`,
    kind,
    sourceInstance,
    sourceInstances: [sourceInstance],
    subjectPoints: boundsCorners({
      min: [x - width / 2, y, z - depth / 2],
      max: [x + width / 2, y + height, z + depth / 2],
    }),
    evidence: {
      scope: `${room}-added-tabletop-memory-v1`,
      content: "explicit-new-prop",
      supportInstanceId: instanceId,
      supportNode: parts[0],
      node: parts[0],
      supportSamples: SUPPORT_SAMPLES,
      originalGeometryUnchanged: true,
    },
  };
}

export function getBedroomDigitalAlbumActions(world: FurnitureWorld): FurnitureAction[] {
  if (!isReviewedRoom(world.metadata, BEDROOM_ALBUM) || !isReviewedDesk(world, BEDROOM_ALBUM))
    return [];
  const { base, width, height, foot } = PHOTO_FRAME;
  const footprint = { base, width: foot, depth: width };
  if (!isSupported(world.model, BEDROOM_ALBUM.node, footprint)) return [];
  const [x, y, z] = base;
  return [
    {
      ...onDesk("bedroom", "digital-album", BEDROOM_ALBUM, footprint, height),
      label: "电子相册",
      worldPosition: [x, y + height + 0.025, z],
      frame: { center: [x, y + height / 2, z], normal: [1, 0, 0], width, height },
      cameraFacing: { normal: [1, 0, 0], source: "authored-interaction-surface" },
    },
  ];
}

/** The albums and the guestbook of a reviewed desk, each only where the desk's top is free for it. */
export function getMemoryObjectActions(world: FurnitureWorld): FurnitureAction[] {
  const digital = getBedroomDigitalAlbumActions(world);
  const { roomKey } = world.metadata;
  const desk = roomKey && profiles[roomKey];
  if (digital.length > 0 || !desk) return digital;
  if (!isReviewedDesk(world, desk)) return [];
  const { y, width, depth } = desk;
  return desk.positions.flatMap(([x, z], at) => {
    const footprint: Footprint = { base: [x, y, z], width, depth };
    if (!isSupported(world.model, desk.parts[0], footprint)) return [];
    return {
      ...onDesk(roomKey, BOOKS[at].kind, desk, footprint, 0.035),
      label: BOOKS[at].label,
      worldPosition: [x, y + 0.018, z],
      frame: { center: [x, y + 0.018, z], normal: [...UP], width, height: depth },
      cameraFacing: { normal: [...UP], source: "authored-interaction-surface" },
    };
  });
}
