/*
 * Makes the bulb of a baked lamp switchable without touching its source buffers. Once the
 * partition is proven, the mesh keeps only the triangles outside the bulb, and the bulb hangs
 * below it as a mesh with its own material. `SwitchedLamp` drives the two through the returned
 * body, whose `glow` writes to uniform objects that the materials share. Disposal puts the source
 * geometry and material back and releases what was made here.
 */
import { BufferGeometry, Mesh, Vector3 } from "three";
import { isShownUnder, markPartOf, markRoomProp } from "../../../geometry/room-meshes.ts";
import type { FurnitureAction } from "../../world/furniture-action.ts";
import { boxOf } from "../../world/furniture-target.ts";
import { isAttachedTo } from "../../world/room-proofs.ts";
import { closeUpShots } from "../close-up.ts";
import { bulbMaterial, shadeMaterial } from "./bulb-materials.ts";
import {
  type BulbPartition,
  type LampProfile,
  type LampWorld,
  ORIGINAL_GREYBLUE_LAMP,
  partitionOriginalBulb,
} from "./bulb-partition.ts";
import { type LampBody, SwitchedLamp } from "./switched-lamp.ts";

/**
 * Applies to the bulb alone. At full level the shader adds 1.2 times the warm colour: 1.2 to red,
 * but only 0.16 × 1.2 = 0.192 to blue.
 */
const BULB_GAIN = 1.2;

export interface OriginalLampOptions {
  world: LampWorld;
  profile?: LampProfile;
  initialLevel?: number;
  /** The lamp's body brightens with its bulb. */
  shadeTransmission?: boolean;
}

/** Some triangles of a geometry. Its buffers are copied, so that releasing it leaves the source whole. */
function partOf(source: BufferGeometry, index: number[]): BufferGeometry {
  const part = new BufferGeometry().copy(source).setIndex(index);
  // Copied groups and draw range would still count in the source's longer index.
  part.clearGroups();
  part.setDrawRange(0, index.length);
  part.computeBoundingBox();
  part.computeBoundingSphere();
  return part;
}

/** The lamp is looked at from the middle of its room. */
function lampAction(
  world: LampWorld,
  profile: LampProfile,
  partition: BulbPartition,
): FurnitureAction {
  const { mesh, position, anchor } = partition;
  const { id, sourceInstance, radius, modelSha256, capTriangles } = profile;
  // `localToWorld` writes into its argument, so it gets a clone; the partition's position is
  // needed again on later syncs.
  const center = mesh.localToWorld(position.clone());
  // Dropping the height keeps the view level: a bulb at [1, 1.5, 0] in a room centred on [0, 1, 0]
  // gives [-1, 0, 0].
  const side = boxOf(world.metadata.bounds).getCenter(new Vector3()).sub(center).setY(0);
  const normal = side.normalize().toArray();
  return {
    id,
    kind: "lamp",
    label: "落地灯",
    sourceInstance,
    sourceInstances: [sourceInstance],
    originalFurniture: true,
    levelLabel: "灯泡亮度",
    toggleLabel: "落地灯开关",
    anchorNode: mesh,
    anchorLocal: anchor.toArray(),
    worldPosition: mesh.localToWorld(anchor.clone()).toArray(),
    frame: { center: center.toArray(), normal, width: 2 * radius, height: 2 * radius },
    cameraFacing: { normal, source: "authored-interaction-surface" },
    evidence: {
      content: "original-baked-bulb-surface",
      node: mesh.name,
      modelSha256,
      sourceInstance,
      originalTriangles: capTriangles,
    },
  };
}

/** Draws the bulb apart from the rest of the lamp, until it is disposed. */
function splitLamp(
  options: OriginalLampOptions,
  profile: LampProfile,
  partition: BulbPartition,
): LampBody {
  const { world, shadeTransmission } = options;
  const { mesh, geometry, material } = partition;
  // Held by reference in the materials' uniforms, so writing `value` changes the light without a
  // new shader.
  const [emission, transmission] = [{ value: 0 }, { value: 0 }];
  const rest = partOf(geometry, partition.rest);
  markPartOf(geometry, rest);
  // Without transmission this is the source material itself, which `dispose` must then leave
  // alone.
  const body = shadeTransmission ? shadeMaterial(material, transmission) : material;
  const bulb = markRoomProp(
    new Mesh(partOf(geometry, partition.bulb), bulbMaterial(material, emission)),
  );
  bulb.name = profile.id;
  bulb.userData.originalFurnitureBulb = true;
  Object.assign(mesh, { geometry: rest, material: body }).add(bulb);
  bulb.updateMatrixWorld(true);
  const action = lampAction(world, profile, partition);
  // The same object as in the action, so what `isIntact` writes to it reaches everyone who holds
  // the action.
  const frame = action.frame!;
  const source = () => mesh.localToWorld(partition.position.clone());
  return {
    root: bulb,
    action,
    subject: [mesh, bulb],
    source,
    // More than a test: while the split still stands, it also passes on the current atlas and
    // moves the action's points along with the mesh.
    isIntact() {
      // If something else has replaced a part, it returns before writing to anything.
      if (mesh.geometry !== rest || mesh.material !== body || bulb.parent !== mesh) return false;
      // The light blend changes the atlas only on materials that it knows, and releases the old one.
      bulb.material.map = body.map = material.map;
      source().toArray(frame.center);
      mesh.localToWorld(partition.anchor.clone()).toArray(action.worldPosition);
      return isAttachedTo(mesh, world.model);
    },
    isShown: () => isShownUnder(bulb, world.model),
    // The body takes the plain level: at 1 its red is multiplied by 1 + 1.6 × 1 = 2.6 and its blue
    // by 1 + 1.6 × 0.16 = 1.256.
    glow(level) {
      emission.value = BULB_GAIN * level;
      transmission.value = level;
    },
    shots(aspect) {
      const [x, y, z] = frame.center;
      return closeUpShots(
        { center: [x, y - 0.16, z], radius: 0.55, side: frame.normal, elevation: 12 },
        aspect,
      );
    },
    dispose() {
      // The same scene may be shown again, and is then proven anew.
      if (mesh.geometry === rest) mesh.geometry = geometry;
      // Put back only if the lamp's own material is still there; a later replacement by other code
      // stays.
      if (mesh.material === body) mesh.material = material;
      bulb.removeFromParent();
      // Disposing a material leaves its textures alone, so the room's atlas survives.
      for (const own of [rest, bulb.geometry, bulb.material]) own.dispose();
      if (body !== material) body.dispose();
    },
  };
}

class OriginalLamp extends SwitchedLamp {
  /**
   * The intensity follows the shown level, so a paused lamp reports 0 here although it keeps its
   * level.
   */
  override snapshot() {
    return {
      ...super.snapshot(),
      sourcePosition: this.sourcePosition(),
      emissionIntensity: BULB_GAIN * this.shownLevel,
      controlledOriginalTriangles: this.action.evidence?.originalTriangles,
      scope: "original bulb surface only; baked room illumination unchanged",
    };
  }
}

/** A switch for the bulb of a baked lamp, or why the room has none. */
export function createOriginalGreyblueLamp(options: OriginalLampOptions) {
  const { world, profile = ORIGINAL_GREYBLUE_LAMP, initialLevel = 0 } = options;
  const partition = partitionOriginalBulb(world, profile);
  if (!partition.ready) return { available: false, reason: partition.reason } as const;
  // A profile is certain at this point, since the partition refuses a missing one.
  return new OriginalLamp(splitLamp(options, profile!, partition), initialLevel);
}
