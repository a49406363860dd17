import type { Triple } from "../../../lib/numbers.ts";
import { isSupported, verifiedObject } from "../props/prop-scene.ts";
import {
  BAR_COUNTER,
  KEYBOARD,
  LAPTOP,
  MONITOR,
  MOUSE,
  RECORD_PLAYER,
  type ReviewedRow,
} from "../props/reviewed-objects.ts";
import { isReviewedRoom, REVIEWED_ROOMS, type ReviewedRoom } from "../props/reviewed-rooms.ts";
import type { FurnitureAction } from "../world/furniture-action.ts";
import { boundsCorners, boundsFrame, furnitureTarget } from "../world/furniture-target.ts";
import type { FurnitureWorld } from "../world/furniture-world.ts";
import { isIdentityRoot } from "../world/room-proofs.ts";

interface ReviewedDevice {
  id: string;
  sourceInstance: number;
  /** The device, or what an added one stands on. */
  object: ReviewedRow;
  worldPosition: Triple;
  /** `normal` is the side from which it is viewed. */
  frame: { center: Triple; normal: Triple; normalStatus: string };
  qualification: string;
  /** Steps of the review that are still open. */
  needs: readonly string[];
  mayMoveOriginalBakedMesh: false;
  note: string;
}

interface BakedDevice extends ReviewedDevice {
  kind: "computer" | "gramophone";
  content: "original-baked-object";
  label: string;
  companionStationObjects?: readonly ReviewedRow[];
}

interface AddedDevice extends ReviewedDevice {
  kind: "cd-player";
  content: "explicit-new-removable-prop";
  supportNode: string;
  basePosition: Triple;
  footprintXZ: [x: number, z: number];
  maxHeight: number;
  surfaceEvidence: string;
}

export interface SoundPilotProfile extends ReviewedRoom {
  feature: BakedDevice | AddedDevice;
}

const BAKED = {
  content: "original-baked-object",
  qualification: "authentic-object-and-cached-model-geometry",
  mayMoveOriginalBakedMesh: false,
  needs: [],
} as const;

export const PILOT_SOUND_PROFILES: readonly SoundPilotProfile[] = [
  {
    ...REVIEWED_ROOMS.greyblue,
    feature: {
      ...BAKED,
      id: "greyblue-computer-25",
      kind: "computer",
      label: "电脑播放器",
      sourceInstance: 25,
      object: MONITOR,
      companionStationObjects: [LAPTOP, KEYBOARD, MOUSE],
      worldPosition: [1.560247, 1.329368, 0.268344],
      frame: {
        center: [1.560247, 1.040091, 0.268344],
        normal: [-1, 0, 0],
        normalStatus: "screen side",
      },
      note: "Belongs to the monitor of this workstation alone. The laptop is an alternative, not a second dot.",
    },
  },
  {
    ...REVIEWED_ROOMS.bedroom,
    feature: {
      ...BAKED,
      id: "bedroom-gramophone-10",
      kind: "gramophone",
      label: "唱片机",
      sourceInstance: 10,
      object: RECORD_PLAYER,
      worldPosition: [-1.619608, 0.954956, -0.250015],
      frame: {
        center: [-1.619608, 0.835184, -0.250015],
        normal: [1, 0, 0],
        normalStatus: "room side",
      },
      note: "A record player, not a horn gramophone. Its baked disc doesn't turn.",
    },
  },
  {
    ...REVIEWED_ROOMS.cafe,
    feature: {
      id: "cafe-added-cd-player",
      kind: "cd-player",
      content: "explicit-new-removable-prop",
      sourceInstance: 14,
      object: BAR_COUNTER,
      worldPosition: [-1.03, 1.0849, 1.03],
      frame: { center: [-1.03, 1.0849, 1.03], normal: [1, 0, 0], normalStatus: "guests' side" },
      qualification: "cpu-surface-qualified",
      needs: ["recheck the support surface after moves"],
      mayMoveOriginalBakedMesh: false,
      note: "A prop of its own, which can be taken away again.",
      supportNode: "Instance_14_atlas_01",
      basePosition: [-1.03, 1.0399, 1.03],
      footprintXZ: [0.24, 0.24],
      maxHeight: 0.09,
      surfaceEvidence: "nine rays onto the bar's top, cast again at every load",
    },
  },
];

/** Where an added device stands, if its support is free there. */
function addedPlace(
  world: FurnitureWorld,
  device: AddedDevice,
): Partial<FurnitureAction> | undefined {
  const { supportNode, basePosition: base, footprintXZ, maxHeight } = device;
  const [[x, y, z], [width, depth]] = [base, footprintXZ];
  if (!isIdentityRoot(world.root) || !isSupported(world.model, supportNode, { base, width, depth }))
    return undefined;
  const bounds = {
    min: [x - width / 2, y, z - depth / 2] as Triple,
    max: [x + width / 2, y + maxHeight, z + depth / 2] as Triple,
  };
  return { bounds, frame: boundsFrame(bounds), subjectPoints: boundsCorners(bounds) };
}

function deviceAction(
  world: FurnitureWorld,
  device: SoundPilotProfile["feature"],
): FurnitureAction | undefined {
  const {
    id,
    kind,
    content,
    worldPosition,
    frame: { center, normal },
  } = device;
  const item = verifiedObject(world, device.object);
  const place = item && (kind === "cd-player" ? addedPlace(world, device) : {});
  if (!item || !place) return undefined;
  const target = {
    ...furnitureTarget(item, kind, kind === "cd-player" ? "CD机" : device.label),
    ...place,
  };
  return {
    ...target,
    id,
    worldPosition: [...worldPosition],
    frame: { ...target.frame!, center: [...center], normal: [...normal] },
    cameraFacing: { normal: [...normal], source: "authored-interaction-surface" },
    evidence: { ...target.evidence, content },
  };
}

export function getSoundObjectActions(
  world: FurnitureWorld,
  profiles = PILOT_SOUND_PROFILES,
): FurnitureAction[] {
  return profiles
    .filter((profile) => isReviewedRoom(world.metadata, profile))
    .flatMap(({ feature }) => deviceAction(world, feature) ?? []);
}
