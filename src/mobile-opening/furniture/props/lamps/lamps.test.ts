/*
 * Tests both kinds of lamp on sample rooms: the proof of the baked one, its split and restoration,
 * and the single use of a touch on the added one. Measures and place are passed in, so the cases
 * don't lean on the defaults of the build. Within a test the steps build on each other and can't
 * be reordered freely.
 */
import { type Mesh, type MeshBasicMaterial, ShaderLib, Texture, type WebGLRenderer } from "three";
import { expect, it, vi } from "vitest";
import { calibrateLamp, LAMP_PLACE } from "../../../../../sample-world/reviewed-bakes.ts";
import { geometryLayout } from "../../../navigation/sidecar/geometry-layout.ts";
import { createPresencePreparation } from "../../../room-model/presence-preparation.ts";
import { REVIEWED_ROOMS } from "../reviewed-rooms.ts";
import { reviewedWorld } from "../testing/reviewed-world.ts";
import { type LampMesh, type LampProfile, partitionOriginalBulb } from "./bulb-partition.ts";
import { createOriginalGreyblueLamp } from "./original-greyblue-lamp.ts";
import { createPilotLamp } from "./pilot-lamp.ts";

const { roomId: shareId, modelSha256 } = REVIEWED_ROOMS.greyblue;
const profile: LampProfile = { id: "bulb", shareId, modelSha256, ...calibrateLamp(1) };

async function study() {
  const world = await reviewedWorld("study");
  return { world, mesh: world.model.getObjectByName(profile.node) as LampMesh };
}

it("names the proof that a baked lamp fails", async () => {
  const { world, mesh } = await study();
  const reason = (change: Partial<LampProfile>) => {
    const partition = partitionOriginalBulb(world, { ...profile, ...change });
    // Gives true for a proven lamp, otherwise the reason as a string.
    return partition.ready || partition.reason;
  };
  const [x, y, z] = profile.capMin;
  expect(reason({})).toBe(true);
  expect(reason({ modelSha256: "1" })).toBe("model-identity");
  expect(reason({ assetId: "other" })).toBe("lamp-identity");
  expect(reason({ capTriangles: profile.capTriangles + 1 })).toBe("cap-calibration-mismatch");
  // Twice the tolerance of 0.0001, on one axis only.
  expect(reason({ capMin: [x, y + 0.0002, z] })).toBe("cap-calibration-mismatch");
  // Must stay last: it raises the buffer's version, which can't be taken back by clearing the
  // flag, so later proofs on this mesh fail as well.
  mesh.geometry.attributes.position.needsUpdate = true;
  expect(reason({})).toBe("original-material-or-geometry");
});

it("lights only the bulb, follows the room's atlas, and gives the lamp back as it was", async () => {
  const { world, mesh } = await study();
  const { geometry, material } = mesh;
  const pinnedRoom = createPresencePreparation({ root: world.model });
  const layout = geometryLayout(world.model);
  const lamp = createOriginalGreyblueLamp({ world, profile, shadeTransmission: true });
  if ("reason" in lamp) throw new Error(lamp.reason);
  const bulb = lamp.root as Mesh<typeof geometry, MeshBasicMaterial>;
  // The real shader text with an empty set of uniforms, so the hook adds its own without writing
  // to the library's shared object. Calling the hook by hand needs no renderer.
  const shader = { ...ShaderLib.basic, uniforms: {} } as Parameters<
    typeof material.onBeforeCompile
  >[0];
  bulb.material.onBeforeCompile(shader, {} as WebGLRenderer);
  const emission = () => shader.uniforms.uOriginalBulbLevel.value;
  expect(mesh.geometry.index!.count + bulb.geometry.index!.count).toBe(geometry.index!.count);

  // Elements are evaluated from left to right. 2 is clamped to 1, NaN is refused and leaves the
  // level at 1, and the bulb then gets 1.2 × 1.
  expect([lamp.setLevel(2), lamp.setLevel(Number.NaN), lamp.level, emission()]).toEqual([
    true,
    false,
    1,
    1.2,
  ]);
  lamp.pause(true);
  expect([lamp.level, emission(), lamp.snapshot().on]).toEqual([1, 0, false]);
  lamp.pause(false);
  // Stands in for a change of the room's atlas on the source material; `sync` has to carry it over
  // to both parts.
  material.map = new Texture();
  expect([lamp.sync(), emission()]).toEqual([true, 1.2]);
  expect(bulb.material.map).toBe(material.map);
  expect(mesh.material.map).toBe(material.map);

  // To the resident it stays the same room, before the lamp is split and after.
  pinnedRoom.check();
  expect(geometryLayout(world.model)).toEqual(layout);
  const pinnedWithLamp = createPresencePreparation({ root: world.model });
  // The mesh uses this geometry again after the lamp is gone, so disposing the lamp must not
  // release it.
  const released = vi.spyOn(geometry, "dispose");
  lamp.dispose();
  pinnedWithLamp.check();
  expect(released).not.toHaveBeenCalled();
  expect([mesh.material, mesh.children]).toEqual([material, []]);
  expect(partitionOriginalBulb(world, profile).ready).toBe(true);
});

it("lets a touch switch the added lamp once, and only if nothing has changed since it was asked for", async () => {
  const world = await reviewedWorld("cafe");
  const lamp = createPilotLamp(world, LAMP_PLACE)!;
  const touch = lamp.createTouchAction(0.65)!;
  // The base's middle lies 0.0045 above the lamp's origin and the touch 0.0045 above that, so
  // 0.849 is a surface at 0.84 plus 0.009.
  expect(touch.target()?.point.toArray()).toEqual(
    [-0.86, 0.849, -1.8275].map((at) => expect.closeTo(at)),
  );
  expect([touch.commit(), touch.commit(), lamp.level]).toEqual([true, false, 0.65]);
  // Setting the same level again, or pausing and resuming, counts as a change too. Disposal comes
  // last because no new touch can be made after it.
  for (const change of [
    () => lamp.setLevel(0.65),
    () => [true, false].map((value) => lamp.pause(value)),
    () => lamp.dispose(),
  ]) {
    const stale = lamp.createTouchAction(0)!;
    change();
    expect([stale.target(), stale.commit(), lamp.level]).toEqual([undefined, false, 0.65]);
  }
  expect(lamp.root.parent).toBeNull();
});
