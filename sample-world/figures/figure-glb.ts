/** Figures and their clips as plain, self-contained GLB files. */
import { type Accessor, Document, type Node, NodeIO, type Texture } from "@gltf-transform/core";
import sharp from "sharp";
import type { Figure, FigureMesh } from "./figure.ts";
import type { Bitmap } from "./palette.ts";
import { boneMatrices, type Joint, localTransform, type Pose } from "./rig.ts";

/**
 * Needs at least two keys, since phases are spaced by 1 / (keys - 1). The pose function is called
 * detached from its clip, so it can't rely on `this`.
 */
export interface Clip {
  name: string;
  seconds: number;
  /** Evenly spaced keys, the first and the last included. */
  keys: number;
  /** The pose at a share of the clip from 0 to 1. Every pose moves the same bones. */
  pose(phase: number): Pose;
}

export interface ModelContents {
  clips?: readonly Clip[];
  /** The scene's user data. */
  extras?: Record<string, unknown>;
}

/** WebGL's numbers. Mipmaps would run the image's strips into each other. */
const LINEAR = 9729;
const CLAMP_TO_EDGE = 33071;

/** The bones stand at rest; the skin is bound in the pose that it was sculpted in. */
export async function figureGlb(figure: Figure, contents: ModelContents = {}): Promise<Uint8Array> {
  const { document, scene, bones } = riggedDocument(figure.skeleton, contents);
  // The inverse of a bone's matrix in the sculpted pose takes a vertex from where it was sculpted
  // into that bone's own space, from which the bone's current transform carries it on. Matrices of
  // another pose would displace the body.
  const unbinding = boneMatrices(figure.skeleton, figure.sculpted).flatMap(
    (matrix) => matrix.invert().elements,
  );
  const skin = document
    .createSkin()
    .setSkeleton(bones[0]!)
    .setInverseBindMatrices(accessor(document, "MAT4", new Float32Array(unbinding)));
  // Joints go in by skeleton order, because the meshes' joint numbers count bones that way.
  for (const bone of bones) skin.addJoint(bone);
  const image = await rawImage(figure.image).removeAlpha().png().toBuffer();
  const texture = document.createTexture("palette").setImage(image).setMimeType("image/png");
  for (const mesh of figure.meshes) {
    const node = document.createNode(`${mesh.material}-mesh`).setSkin(skin);
    scene.addChild(node.setMesh(writeMesh(document, mesh, texture)));
  }
  return new NodeIO().writeBinary(document);
}

/** A skeleton and its clips, without a body. */
export function clipsGlb(skeleton: readonly Joint[], clips: readonly Clip[]): Promise<Uint8Array> {
  // Builds its nodes as figureGlb does, so for one skeleton the bone names and hierarchy agree in
  // both files.
  return new NodeIO().writeBinary(riggedDocument(skeleton, { clips }).document);
}

export const rawImage = ({ width, height, pixels }: Bitmap) =>
  sharp(pixels, { raw: { width, height, channels: 4 } });

function riggedDocument(skeleton: readonly Joint[], { clips = [], extras = {} }: ModelContents) {
  const document = new Document();
  document.createBuffer();
  const scene = document.createScene("figure").setExtras(extras);
  document.getRoot().setDefaultScene(scene);
  const nodes = new Map<string | undefined, Node>();
  for (const joint of skeleton) {
    const { position, rotation } = localTransform(skeleton, joint);
    const node = document
      .createNode(joint.name)
      .setTranslation(position.toArray())
      .setRotation(rotation.toArray());
    // A parent has to come before its children in the skeleton: one that isn't in the map yet is
    // missed, and the joint would hang from the scene like a root.
    (nodes.get(joint.parent) ?? scene).addChild(node);
    nodes.set(joint.name, node);
  }
  // The map keeps skeleton order. Names have to be unique, or this list would be shorter than the
  // skeleton and later indices would shift.
  const bones = [...nodes.values()];
  for (const clip of clips) writeClip(document, skeleton, bones, clip);
  return { document, scene, bones };
}

function accessor(
  document: Document,
  type: ReturnType<Accessor["getType"]>,
  array: Float32Array<ArrayBuffer> | Uint16Array<ArrayBuffer> | Uint8Array<ArrayBuffer>,
): Accessor {
  const [buffer] = document.getRoot().listBuffers();
  return document.createAccessor().setType(type).setArray(array).setBuffer(buffer!);
}

function writeMesh(document: Document, mesh: FigureMesh, texture: Texture) {
  // Indices are stored in 16 bits, and glTF reserves 65535, so 65534 vertices are the most that
  // pass.
  if (mesh.positions.length / 3 >= 0xffff) throw new RangeError("Too many vertices in one mesh");
  const material = document
    .createMaterial(mesh.material)
    .setBaseColorTexture(texture)
    .setMetallicFactor(0)
    .setRoughnessFactor(0.85);
  material
    .getBaseColorTextureInfo()!
    .setMinFilter(LINEAR)
    .setMagFilter(LINEAR)
    .setWrapS(CLAMP_TO_EDGE)
    .setWrapT(CLAMP_TO_EDGE);
  const primitive = document
    .createPrimitive()
    .setMaterial(material)
    .setIndices(accessor(document, "SCALAR", new Uint16Array(mesh.indices)))
    .setAttribute("POSITION", accessor(document, "VEC3", new Float32Array(mesh.positions)))
    .setAttribute("NORMAL", accessor(document, "VEC3", new Float32Array(mesh.normals)))
    .setAttribute("TEXCOORD_0", accessor(document, "VEC2", new Float32Array(mesh.uvs)))
    .setAttribute("JOINTS_0", accessor(document, "VEC4", new Uint8Array(mesh.joints)))
    .setAttribute("WEIGHTS_0", accessor(document, "VEC4", new Float32Array(mesh.weights)));
  for (const [name, offsets] of mesh.morphs) {
    // A target needs an offset for each vertex, so holes and a short end become zeros. If only the
    // second of three vertices moves, the list has entries at 3 to 5, and this gives three zeros,
    // those offsets and three more zeros.
    const whole = Float32Array.from(mesh.positions, (_, at) => offsets[at] ?? 0);
    const target = document.createPrimitiveTarget(name);
    primitive.addTarget(target.setAttribute("POSITION", accessor(document, "VEC3", whole)));
  }
  return document.createMesh(mesh.material).addPrimitive(primitive);
}

function writeClip(document: Document, skeleton: readonly Joint[], bones: Node[], clip: Clip) {
  // Five keys over 2 seconds give phases 0, 0.25, 0.5, 0.75 and 1, hence times 0, 0.5, 1, 1.5 and
  // 2.
  const phases = Array.from({ length: clip.keys }, (_, key) => key / (clip.keys - 1));
  const poses = phases.map(clip.pose);
  const seconds = Float32Array.from(phases, (phase) => phase * clip.seconds);
  // The clip's tracks share this one list of times, so each has to hold one value per phase.
  const times = accessor(document, "SCALAR", seconds);
  const animation = document.createAnimation(clip.name);
  const addTrack = (bone: Node, path: "rotation" | "translation", values: number[]) => {
    const keys = accessor(
      document,
      path === "rotation" ? "VEC4" : "VEC3",
      new Float32Array(values),
    );
    const sampler = document.createAnimationSampler().setInput(times).setOutput(keys);
    const channel = document.createAnimationChannel().setTargetNode(bone).setTargetPath(path);
    animation.addSampler(sampler).addChannel(channel.setSampler(sampler));
  };
  skeleton.forEach((joint, index) => {
    const keys = poses.map((pose) => localTransform(skeleton, joint, pose));
    const rotations = keys.flatMap(({ rotation }) => rotation.toArray());
    const positions = keys.flatMap(({ position }) => position.toArray());
    // The first pose decides which bones get tracks; a bone that moved only in a later pose would
    // get none. The first bone's translation is written even if no pose slides it.
    if (poses[0]!.turns[joint.name]) addTrack(bones[index]!, "rotation", rotations);
    if (index === 0 || poses[0]!.slides?.[joint.name]) {
      addTrack(bones[index]!, "translation", positions);
    }
  });
}
