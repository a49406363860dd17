/** Pins all of a resident that plans depend on, and nothing of its animated pose. */
import { DetachedBindMode, Mesh, type Object3D, SkinnedMesh, type Vector3 } from "three";
import { attributeVersion } from "../../../lib/attribute-version.ts";
import type { Character } from "../../../lib/game/character/character.ts";
import { nodesOf } from "../../../lib/game/character/character-rig.ts";
import { sameItems } from "../../../lib/same-items.ts";
import { type PlanningPoseAuthority, sameScale } from "./pose-authority.ts";

/** Whoever edits a rig or a shape in place raises one of these. */
type Revisioned = Character &
  Partial<Record<"rigRevision" | "morphRevision" | "shapeRevision", unknown>>;

export interface SourceChange {
  kind: string;
  name?: string;
  attribute?: string;
  before?: number[];
  after?: number[];
}

export interface PlanningActorSource {
  readonly character: Character;
  /** A change that is undone makes it current again. */
  current(options?: { ignorePoseScale?: boolean }): boolean;
  /** For diagnostics: not everything that `current` notices has a name. */
  changes(): SourceChange[];
}

interface Pin {
  change: SourceChange | null;
  holds(): boolean;
}

function pin(change: SourceChange | null, read: () => ArrayLike<unknown>): Pin {
  const pinned = Array.from(read());
  return { change, holds: () => sameItems(read(), pinned) };
}

const changeOf = ({ change, holds }: Pin): SourceChange[] =>
  change && !holds() ? [{ ...change }] : [];

const meshesOf = (model: Object3D) => nodesOf(model).filter((node) => node instanceof Mesh);

function ownerPins(actor: Revisioned): Pin[] {
  return [
    pin({ kind: "owner" }, () => [actor.root, actor.model, actor.root.parent, actor.bones]),
    pin({ kind: "measurements" }, () => [actor.contactMeasurements]),
    pin({ kind: "root-scale" }, () => actor.root.scale.toArray()),
    pin(null, () => [
      actor.rigRevision ?? actor.model.userData.rigRevision,
      actor.morphRevision ?? actor.shapeRevision ?? actor.model.userData.morphRevision,
      meshesOf(actor.model).length,
      Object.keys(actor.bones).length,
    ]),
  ];
}

function bonePins(actor: Character, name: string, bone: Object3D) {
  const readRest = () => {
    const rest = actor.rest.get(bone);
    if (!rest) return [];
    const { position: p, quaternion: q, scale: s } = rest;
    return [rest, p.x, p.y, p.z, q.x, q.y, q.z, q.w, s.x, s.y, s.z];
  };
  return {
    owner: pin({ kind: "bone-owner", name }, () => [actor.bones[name], bone.parent]),
    rest: pin({ kind: "rest", name }, readRest),
  };
}

function attributePins(mesh: Mesh): Pin[] {
  type Attribute = Mesh["geometry"]["attributes"][string];
  const { geometry } = mesh;
  const morphs = () => geometry.morphAttributes as Record<string, Attribute[]>;
  const pinAttribute = (attribute: string, read: () => Attribute | null | undefined) =>
    pin({ kind: "attribute", name: mesh.name, attribute }, () => {
      const found = read();
      return [found, found?.array, attributeVersion(found), found?.count];
    });
  return [
    pin(null, () => [
      Object.keys(geometry.attributes).length,
      Object.values(morphs()).flat().length,
    ]),
    ...Object.keys(geometry.attributes).map((key) =>
      pinAttribute(key, () => geometry.attributes[key]),
    ),
    ...Object.entries(morphs()).flatMap(([key, targets]) =>
      targets.map((_, at) => pinAttribute(`morph:${key}:${at}`, () => morphs()[key]?.[at])),
    ),
    pinAttribute("index", () => geometry.index),
  ];
}

/**
 * Matrices are compared as copies. V8 boxes the numbers of a list for good when code that also serves
 * mixed lists reads it, and three.js then spreads that to every matrix: each frame made megabytes of garbage.
 */
function skinPins(mesh: SkinnedMesh): Pin[] {
  const { skeleton } = mesh;
  const readBind = () => [
    mesh.bindMode,
    ...mesh.bindMatrix.elements,
    ...(mesh.bindMode === DetachedBindMode ? mesh.bindMatrixInverse.elements : []),
  ];
  return [
    pin({ kind: "mesh-bind", name: mesh.name }, readBind),
    pin(null, () => skeleton.bones),
    ...skeleton.bones.map((_, at) =>
      pin(null, () => [...(skeleton.boneInverses[at]?.elements ?? [])]),
    ),
  ];
}

function meshPins(actor: Character, mesh: Mesh): Pin[] {
  const { name } = mesh;
  const posed = new Set(actor.planningMorphPoseIndices(mesh));
  const hasShapes = Boolean(mesh.geometry.morphAttributes.position?.length);
  const readShape = () =>
    (mesh.morphTargetInfluences ?? []).map((weight, at) => (posed.has(at) ? 0 : weight));
  const readNames = () => [
    mesh.morphTargetDictionary,
    ...Object.entries(mesh.morphTargetDictionary ?? {}).flat(),
  ];
  return [
    pin({ kind: "mesh-owner", name }, () => [mesh.geometry, (mesh as SkinnedMesh).skeleton]),
    ...(mesh instanceof SkinnedMesh ? skinPins(mesh) : []),
    ...(hasShapes ? [pin({ kind: "shape-morph", name }, readShape)] : []),
    pin(null, readNames),
    ...attributePins(mesh),
  ];
}

interface Verdicts {
  revision: number;
  rig?: boolean;
  scales?: boolean;
}

let openScope: Map<PlanningActorSource, Verdicts> | null = null;

/**
 * Runs `read` so that each source is walked once, however many guards ask. `read` must not change
 * the resident, and must be synchronous: no verdict may outlive a paint.
 */
export function withPlanningSourceValidation<Value>(read: () => Value): Value {
  if (read.constructor.name === "AsyncFunction") {
    throw new TypeError("Planning source validation must be synchronous");
  }
  const outer = openScope;
  openScope ??= new Map();
  try {
    const value = read();
    if (value instanceof Promise) {
      throw new TypeError("Planning source validation cannot retain an await");
    }
    return value;
  } finally {
    openScope = outer;
  }
}

export function capturePlanningActorSource(
  character: Character,
  { poseAuthority }: { poseAuthority?: PlanningPoseAuthority } = {},
): PlanningActorSource {
  const bones = Object.entries(character.bones).flatMap(([name, bone]) =>
    bone ? [{ name, bone, scale: bone.scale.clone(), ...bonePins(character, name, bone) }] : [],
  );
  const whole = ownerPins(character);
  const meshes = meshesOf(character.model).flatMap((mesh) => meshPins(character, mesh));
  const pins = [...whole, ...bones.flatMap(({ owner, rest }) => [owner, rest]), ...meshes];
  const hasScale = ({ bone, scale }: { bone: Object3D; scale: Vector3 }) =>
    poseAuthority ? poseAuthority.scaleCurrent(bone, scale) : sameScale(bone.scale, scale);
  const scaleChange = (pinned: (typeof bones)[number]): SourceChange[] => {
    const { name, bone, scale } = pinned;
    const [before, after] = [scale.toArray(), bone.scale.toArray()];
    return hasScale(pinned) ? [] : [{ kind: "bone-scale", name, before, after }];
  };

  const source: PlanningActorSource = {
    character,
    current({ ignorePoseScale = false } = {}) {
      const revision = poseAuthority?.revision ?? 0;
      const known = openScope?.get(source);
      const verdicts = known?.revision === revision ? known : { revision };
      openScope?.set(source, verdicts);
      verdicts.rig ??= !character.disposed && pins.every((held) => held.holds());
      return verdicts.rig && (ignorePoseScale || (verdicts.scales ??= bones.every(hasScale)));
    },
    changes: () => [
      ...whole.flatMap(changeOf),
      ...bones.flatMap((pinned) => [
        ...changeOf(pinned.owner),
        ...scaleChange(pinned),
        ...changeOf(pinned.rest),
      ]),
      ...meshes.flatMap(changeOf),
    ],
  };
  return source;
}
