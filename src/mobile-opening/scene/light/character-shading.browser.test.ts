import {
  AmbientLight,
  Bone,
  BoxGeometry,
  Color,
  DirectionalLight,
  Float32BufferAttribute,
  HemisphereLight,
  type Material,
  Mesh,
  MeshBasicMaterial,
  MeshPhysicalMaterial,
  MeshStandardMaterial,
  PlaneGeometry,
  Skeleton,
  SkinnedMesh,
  SphereGeometry,
} from "three";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import {
  createCharacterLightUniforms,
  injectCharacterLighting,
  sampleCharacterLighting,
  writeCharacterLight,
} from "../../../lib/game/character-lighting.ts";
import { ILLUSTRATION_PRESET } from "../../../lib/game/illustration/illustration-preset.ts";
import {
  overrideIllustration,
  selectIllustrationStyle,
} from "../../../lib/game/illustration/illustration-settings.ts";
import {
  attachMigratedCharacterStyle,
  configureIllustration,
  disposeCharacterStyle,
  getIllustrationSettings,
} from "../../../lib/game/illustration/illustration-style.ts";
import { createPixelProbe, type Pixel } from "../testing/pixel-probe.ts";
import { bindPresenceMaterialLighting } from "./presence-lighting.ts";

let probe: ReturnType<typeof createPixelProbe>;
beforeEach(() => {
  probe = createPixelProbe({ background: 0xffffff });
});
afterEach(() => {
  selectIllustrationStyle("toy");
  probe.dispose();
});

function ball(material: Material = new MeshStandardMaterial({ roughness: 0.9 })) {
  const mesh = new Mesh(new SphereGeometry(0.8, 32, 16), material);
  probe.scene.add(mesh);
  return mesh;
}

function lightLikeCharacter(material: Material, position = 0) {
  const uniforms = createCharacterLightUniforms(sampleCharacterLighting(position));
  bindPresenceMaterialLighting(material, { ...uniforms }, injectCharacterLighting);
  return uniforms;
}

const difference = (a: Pixel, b: Pixel) =>
  Math.max(...a.map((channel, at) => Math.abs(channel - b[at])));

describe("character lighting", () => {
  test.each([
    ["a plain material", () => new MeshStandardMaterial({ roughness: 0.9 })],
    [
      "a coated one",
      () => new MeshPhysicalMaterial({ clearcoat: 0.6, iridescence: 0.5, sheen: 0.4 }),
    ],
  ])("gives %s what the renderer's own lights would", (_, create) => {
    for (const position of [0, 1.5]) {
      const material = create();
      lightLikeCharacter(material, position);
      const mesh = ball(material);
      const shaded = probe.centre();

      const { sky, ground, key, fill, direction, fillDirection } =
        sampleCharacterLighting(position);
      mesh.material = create();
      const lights = [new DirectionalLight(key, 1), new DirectionalLight(fill, 1)];
      lights[0].position.copy(direction);
      lights[1].position.copy(fillDirection);
      probe.scene.add(...lights, new HemisphereLight(sky, ground, Math.PI));
      expect(difference(shaded, probe.centre())).toBeLessThanOrEqual(3);
      probe.scene.clear();
    }
  });

  test("lies between the times of day, and never beyond them", () => {
    const [day, evening, night] = [0, 1, 2].map((position) => sampleCharacterLighting(position));
    const dusk = sampleCharacterLighting(1.5);
    expect(dusk.key.g).toBeCloseTo((evening.key.g + night.key.g) / 2, 10);
    expect(dusk.shadowOpacity).toBeCloseTo(0.2, 10);
    expect(dusk.direction.length()).toBeCloseTo(1, 10);
    expect(sampleCharacterLighting(3)).toEqual(night);
    expect(sampleCharacterLighting(undefined)).toEqual(day);
  });

  test("follows its uniforms and no light of the scene", () => {
    const { material } = ball();
    const uniforms = lightLikeCharacter(material);
    const day = probe.centre();
    probe.scene.add(new AmbientLight(0xffffff, 9));
    expect(probe.centre()).toEqual(day);
    writeCharacterLight(uniforms, sampleCharacterLighting(1));
    expect(probe.centre()[0]).toBeLessThan(day[0] - 20);
  });

  test("refuses a program without physical lighting", () => {
    expect(() => injectCharacterLighting("void main() {}")).toThrow(
      "Unsupported character material",
    );
  });
});

describe("illustration style", () => {
  const BLUE = "#5a7fa8";
  /** Its linear values, which the styles grade and show as they are. */
  const blue: Pixel = [26, 54, 100];
  /** The outline's dark red-brown. */
  const outlined = (pixels = probe.draw()) =>
    pixels.filter((pixel) => difference(pixel, [61, 18, 18]) <= 2).length;

  test("keeps a character's colours, follows the room and outlines it", () => {
    configureIllustration({ ...ILLUSTRATION_PRESET, outlineWidth: 0.1 });
    const mesh = ball(new MeshStandardMaterial({ color: BLUE }));
    const uniforms = lightLikeCharacter(mesh.material as Material);
    const handle = attachMigratedCharacterStyle(mesh);
    expect(attachMigratedCharacterStyle(mesh)).toBe(handle);
    // The next room comes after the character, and must not paint over its outline.
    const wall = new Mesh(new PlaneGeometry(2, 2), new MeshBasicMaterial());
    wall.position.z = -1;
    probe.scene.add(wall);
    probe.draw();
    expect(difference(probe.centre(), blue)).toBeLessThan(40);
    expect(outlined()).toBeGreaterThan(20);
    const [day] = probe.centre();
    writeCharacterLight(uniforms, sampleCharacterLighting(1));
    expect(probe.centre()[0]).toBeLessThan(day);

    // The hull stands beside the character, and follows it out of the scene.
    expect(mesh.children).toHaveLength(0);
    expect(probe.scene.children).toHaveLength(3);
    mesh.removeFromParent();
    probe.draw();
    expect(probe.scene.children).toEqual([wall]);
    handle.dispose();
  });

  test("every style paints, and the original one is the plain material", () => {
    configureIllustration();
    const mesh = ball(new MeshStandardMaterial({ color: BLUE }));
    lightLikeCharacter(mesh.material as Material);
    const plain = probe.centre();
    attachMigratedCharacterStyle(mesh);
    const styles = (["toy", "toon", "painterly"] as const).map((style) => {
      selectIllustrationStyle(style);
      return probe.centre();
    });
    for (const pixel of styles) expect(difference(pixel, blue)).toBeLessThan(60);
    expect(new Set(styles.map(String)).size).toBe(3);
    const programs = probe.renderer.info.programs!.length;
    selectIllustrationStyle("original");
    expect(probe.centre()).toEqual(plain);
    expect(outlined()).toBe(0);
    expect(probe.renderer.info.programs).toHaveLength(programs);
    disposeCharacterStyle(mesh);
  });

  test.each<[string, number, Pixel]>([
    ["shadow", 0, [77, 79, 86]],
    ["light", 1.2, [114, 114, 114]],
    ["full light", 4, [159, 156, 145]],
  ])("the toon band of %s scales the material's own colour", (_, power, expected) => {
    selectIllustrationStyle("toon");
    const ungraded = { brightness: 1, colorBoost: 0, flatness: 0 };
    const lights = { keyLightPower: power, fillLightPower: power, ambientLightPower: power };
    for (const [key, value] of Object.entries({ ...ungraded, ...lights })) {
      overrideIllustration(key as keyof typeof ILLUSTRATION_PRESET, value);
    }
    const mesh = ball(new MeshStandardMaterial({ color: new Color(0.4, 0.4, 0.4) }));
    attachMigratedCharacterStyle(mesh);
    const shown = probe.centre();
    overrideIllustration();
    disposeCharacterStyle(mesh);
    expect(difference(shown, expected)).toBeLessThanOrEqual(1);
  });

  test("the outline moves with a character's bones", () => {
    configureIllustration({ outlineWidth: 0.1 });
    const geometry = new SphereGeometry(0.3, 32, 16);
    const perVertex = (...values: number[]) =>
      new Float32BufferAttribute(Array(geometry.attributes.position.count).fill(values).flat(), 4);
    geometry.setAttribute("skinIndex", perVertex(0, 0, 0, 0));
    geometry.setAttribute("skinWeight", perVertex(1, 0, 0, 0));
    const bone = new Bone();
    const mesh = new SkinnedMesh(geometry, new MeshStandardMaterial()).add(bone);
    mesh.bind(new Skeleton([bone]));
    probe.scene.add(mesh);
    attachMigratedCharacterStyle(mesh);
    probe.draw();
    bone.position.y = 0.5;
    const pixels = probe.draw();
    const half = pixels.length / 2;
    expect(outlined(pixels.slice(0, half))).toBe(0);
    expect(outlined(pixels.slice(half))).toBeGreaterThan(20);
    disposeCharacterStyle(mesh);
  });

  test("an unlit part of a character is left without an outline", () => {
    const complaints = vi.fn();
    probe.renderer.debug.onShaderError = complaints;
    const materials = [new MeshStandardMaterial(), new MeshBasicMaterial()];
    const mesh = new Mesh(new BoxGeometry(), materials);
    probe.scene.add(mesh);
    attachMigratedCharacterStyle(mesh);
    probe.draw();
    probe.draw();
    const hull = probe.scene.getObjectByName("CharacterStyleOutline") as Mesh;
    disposeCharacterStyle(mesh);
    expect(complaints).not.toHaveBeenCalled();
    expect((hull.material as Material[]).map(({ visible }) => visible)).toEqual([true, false]);
  });

  test("a spent handle leaves a later attachment of the same character alone", () => {
    const mesh = ball();
    const spent = attachMigratedCharacterStyle(mesh);
    spent.dispose();
    const handle = attachMigratedCharacterStyle(mesh);
    spent.dispose();
    expect(attachMigratedCharacterStyle(mesh)).toBe(handle);
    handle.dispose();
  });

  test("a second character is outlined too, and again when it is styled anew, though nothing is compiled then", () => {
    configureIllustration({ outlineWidth: 0.1 });
    const first = ball();
    attachMigratedCharacterStyle(first);
    probe.draw();
    first.removeFromParent();
    const second = ball();
    for (const _ of ["styled", "anew"]) {
      disposeCharacterStyle(second);
      attachMigratedCharacterStyle(second);
      probe.draw();
      expect(outlined()).toBeGreaterThan(20);
    }
    // Losing its material takes the outline away while the style stays attached.
    (second.material as Material).dispose();
    expect(outlined()).toBe(0);
    disposeCharacterStyle(first);
    disposeCharacterStyle(second);
  });

  test("a transparent character has no outline", () => {
    const mesh = ball(new MeshStandardMaterial({ transparent: true }));
    attachMigratedCharacterStyle(mesh);
    probe.draw();
    probe.draw();
    expect(probe.scene.children).toEqual([mesh]);
    disposeCharacterStyle(mesh);
  });

  test("detaching gives everything back except what somebody wrapped meanwhile", () => {
    const { render } = probe.renderer;
    const mesh = ball();
    const wrapped = ball();
    const originals = [mesh, wrapped].map(({ material }) => (material as Material).onBeforeCompile);
    for (const each of [mesh, wrapped]) attachMigratedCharacterStyle(each);
    probe.draw();
    expect(probe.renderer.render).not.toBe(render);
    const wrapper = () => {};
    (wrapped.material as Material).onBeforeCompile = wrapper;
    for (const each of [mesh, wrapped]) disposeCharacterStyle(each);
    expect((mesh.material as Material).onBeforeCompile).toBe(originals[0]);
    expect((wrapped.material as Material).onBeforeCompile).toBe(wrapper);
    expect(probe.renderer.render).toBe(render);
  });

  test("bad parameters change nothing", () => {
    configureIllustration(ILLUSTRATION_PRESET);
    expect(getIllustrationSettings()).toEqual(ILLUSTRATION_PRESET);
    expect(() => configureIllustration({ toString: 1 } as never)).toThrow("Unknown");
    expect(() => configureIllustration({ levels: "3" } as never)).toThrow("Non-finite");
    expect(getIllustrationSettings()).toEqual(ILLUSTRATION_PRESET);
    overrideIllustration();
  });
});
