/**
 * Makes the resident's watering can: `tsx sample-world/props/watering-can.ts`. The file is committed,
 * and the digest that this prints belongs into `can-model.ts`. The spout points along +z; metres.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { Document, NodeIO } from "@gltf-transform/core";
import {
  BufferAttribute,
  type BufferGeometry,
  CatmullRomCurve3,
  Color,
  LatheGeometry,
  Quaternion,
  TorusGeometry,
  TubeGeometry,
  Vector2,
  Vector3,
} from "three";
import { mergeGeometries } from "three/examples/jsm/utils/BufferGeometryUtils.js";
import { sha256Hex } from "../../src/lib/digest.ts";
import { CAN_FILE } from "../../src/mobile-opening/body/plant-care/watering/can-model.ts";
import { CAN_CALIBRATION as CAN } from "../../src/mobile-opening/body/plant-care/watering/presence-watering-prop.ts";

const [ENAMEL, INSIDE, TRIM, HOLES] = ["#f4b63f", "#7a5520", "#f6efe0", "#9a9488"];
/**
 * The widest part of the can: the foot hoop is drawn at this radius less its own thickness, 0.0915
 * + 0.004, so that its outer edge ends exactly here.
 */
const RADIUS = 0.0955;
const ROSE_RADIUS = 0.0245;

/**
 * The first number is a radius for `turned`, but a position along z for `bent`; the second is the
 * height in both.
 */
type Outline = [number, number][];

/**
 * Gives every vertex the same three values: for two vertices, `at` runs from 0 to 5 and yields r,
 * g, b, r, g, b. Each part must go through here, because `mergeGeometries` only joins geometries
 * that have the same attributes.
 */
function painted(geometry: BufferGeometry, colour: string): BufferGeometry {
  const rgb = new Color(colour).toArray();
  const values = Float32Array.from(
    { length: 3 * geometry.attributes.position!.count },
    (_, at) => rgb[at % 3]!,
  );
  return geometry.setAttribute("color", new BufferAttribute(values, 3));
}

/** The outline is radius and height, from the bottom up. */
const turned = (outline: Outline, colour: string, segments = 28) =>
  painted(
    new LatheGeometry(
      outline.map((point) => new Vector2(...point)),
      segments,
    ),
    colour,
  );

/**
 * A torus stands upright in the xy plane, so a quarter turn about x lays it flat around the can's
 * axis. The turn has to come before the shift, or the height would be turned into a shift along z.
 */
const hoop = (radius: number, height: number, thickness: number) =>
  painted(
    new TorusGeometry(radius, thickness, 6, 28).rotateX(Math.PI / 2).translate(0, height, 0),
    TRIM,
  );

/** The way is z and height. */
function bent(way: Outline, radius: number): BufferGeometry {
  // Swaps the pair into y and z and keeps x at 0, so the handle lies in the can's middle plane.
  // The curve passes through every given point.
  const curve = new CatmullRomCurve3(way.map(([z, y]) => new Vector3(0, y, z)));
  // The tube has no caps. The handle's first and last points therefore lie 0.07 and 0.085 from the
  // axis, inside the body's wall, where the open ends are hidden.
  return painted(new TubeGeometry(curve, 20, radius, 8), ENAMEL);
}

/** Spout and rose, turned about the line on which the water leaves. */
function spout(): BufferGeometry[] {
  const direction = new Vector3(...CAN.direction).normalize();
  // The outlines below are drawn upright, with height 0 where the water leaves and negative
  // heights running back to the can. This rotation takes +y onto the pouring direction, which must
  // have length 1 for it. Rotating before the shift to the nozzle keeps height 0 exactly on the
  // nozzle.
  const lean = new Quaternion().setFromUnitVectors(new Vector3(0, 1, 0), direction);
  return [
    turned(
      [
        [0, -0.245],
        [0.017, -0.24],
        [0.017, -0.22],
        [0.008, -0.035],
      ],
      ENAMEL,
      12,
    ),
    turned(
      [
        [0.0095, -0.045],
        [0.0095, -0.032],
        [ROSE_RADIUS, -0.004],
        [ROSE_RADIUS, 0],
        [0.02, 0],
      ],
      TRIM,
      16,
    ),
    turned(
      [
        [0.02, 0],
        [0, 0.001],
      ],
      HOLES,
      16,
    ),
  ].map((part) => part.applyQuaternion(lean).translate(...CAN.nozzle));
}

function can(): BufferGeometry {
  // The handle's centre line stays one tube radius, 0.007, in front of the calibrated back, so
  // that its outer surface and not its middle reaches `CAN.min[2]`.
  const [floor, gripHeight, back] = [CAN.min[1], CAN.grip[1], CAN.min[2] + 0.007];
  // Joins all parts into one geometry, so that the can needs a single mesh and material and only
  // the vertex colours tell the parts apart. The inside starts at the rim point where the outside
  // ends and runs downward; that reversed direction turns its faces inward, to be seen from above.
  return mergeGeometries([
    turned(
      [
        [0, floor],
        [0.088, floor],
        [0.093, 0.004],
        [0.092, 0.02],
        [0.085, 0.13],
        [0.08, 0.146],
        [0.06, 0.16],
        [0.048, 0.163],
      ],
      ENAMEL,
    ),
    turned(
      [
        [0.048, 0.163],
        [0.046, 0.145],
        [0, 0.145],
      ],
      INSIDE,
    ),
    hoop(RADIUS - 0.004, 0.006, 0.004),
    hoop(0.084, 0.132, 0.003),
    hoop(0.048, 0.164, 0.004),
    bent(
      [
        [-0.07, 0.14],
        [-0.115, 0.155],
        [-0.155, 0.13],
        [back, gripHeight],
        [-0.145, 0.035],
        [-0.085, 0.022],
      ],
      0.007,
    ),
    ...spout(),
  ]);
}

function glb({ attributes, index }: BufferGeometry): Promise<Uint8Array<ArrayBuffer>> {
  const document = new Document();
  const buffer = document.createBuffer();
  const accessor = (
    type: "SCALAR" | "VEC2" | "VEC3",
    values: Float32Array<ArrayBuffer> | Uint16Array<ArrayBuffer>,
  ) => document.createAccessor("", buffer).setType(type).setArray(values);
  const floats = (name: string) => new Float32Array(attributes[name]!.array);
  // Enamel: the resident's light has no surroundings for bare metal to mirror.
  const material = document
    .createMaterial("enamel")
    .setMetallicFactor(0.1)
    .setRoughnessFactor(0.45);
  // Indices are stored in 16 bits, which reaches vertex 65,535. The can has 1,288 vertices; with
  // far finer segments the numbers would wrap without an error and join the wrong points.
  const primitive = document
    .createPrimitive()
    .setMaterial(material)
    .setIndices(accessor("SCALAR", new Uint16Array(index!.array)))
    .setAttribute("POSITION", accessor("VEC3", floats("position")))
    .setAttribute("NORMAL", accessor("VEC3", floats("normal")))
    .setAttribute("COLOR_0", accessor("VEC3", floats("color")))
    .setAttribute("TEXCOORD_0", accessor("VEC2", floats("uv")));
  // The name from the calibration is given to the node, while the mesh under it stays unnamed.
  const node = document.createNode(CAN.mesh).setMesh(document.createMesh().addPrimitive(primitive));
  document.getRoot().setDefaultScene(document.createScene().addChild(node));
  return new NodeIO().writeBinary(document);
}

const bytes = await glb(can());
/**
 * Starts from this script's own directory, so the file lands in the same place from whatever
 * directory the script is run.
 */
const file = join(import.meta.dirname, "../../public", CAN_FILE);
mkdirSync(dirname(file), { recursive: true });
writeFileSync(file, bytes);
// Hashes the very bytes that were written, and only after writing, so a failed write prints no
// digest.
console.log(await sha256Hex(bytes));
