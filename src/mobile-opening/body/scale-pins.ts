import { type KeyframeTrack, type Object3D, PropertyBinding, type Vector3 } from "three";
import type { Character } from "../../lib/game/character/character.ts";
import { isCharacterBone } from "../../lib/game/character/character-rig.ts";

/** Two steps of a single-precision number, as a share of it. */
const ROUNDING = 2 * 2 ** -23;

function onlyRepeats({ values }: KeyframeTrack, neutral: Vector3): boolean {
  return values.every((value, at) => {
    const rest = neutral.getComponent(at % 3);
    const size = Math.max(Math.abs(value), Math.abs(rest), Number.MIN_VALUE);
    return value === values[at % 3] && Math.abs(value - rest) <= ROUNDING * size;
  });
}

export interface ScaleChange {
  name: string;
  before: number[];
  after: number[];
}

export interface ScalePins {
  /** Gives the pinned nodes their exact scale back. */
  restore(): void;
  /** The pinned nodes whose scale, or whose tracks, somebody has changed. */
  changes(): ScaleChange[];
}

function scaleTracks({ model, locomotion }: Character): Map<Object3D, KeyframeTrack[]> {
  const tracks = new Map<Object3D, KeyframeTrack[]>();
  for (const track of Object.values(locomotion).flatMap((action) => action.getClip().tracks)) {
    const path = PropertyBinding.parseTrackName(track.name);
    if (path.propertyName !== "scale" || path.objectName || path.propertyIndex) continue;
    if (!path.nodeName || track.getValueSize() !== 3) continue;
    const node = PropertyBinding.findNode(model, path.nodeName) as Object3D | null;
    if (node && !isCharacterBone(node)) tracks.set(node, [...(tracks.get(node) ?? []), track]);
  }
  return tracks;
}

function pinTrack(track: KeyframeTrack): () => boolean {
  const { values } = track;
  const first = values.slice(0, 3);
  return () => track.values === values && values.every((value, at) => value === first[at % 3]);
}

/** Some clips repeat the scale of a node that is no bone, rounded. One that is really scaled is left. */
export function pinAuthoredScales(character: Character): ScalePins {
  const pins = [...scaleTracks(character)]
    .filter(([node, tracks]) => tracks.every((track) => onlyRepeats(track, node.scale)))
    .map(([node, tracks]) => ({ node, scale: node.scale.clone(), tracks: tracks.map(pinTrack) }));
  return {
    restore() {
      for (const { node, scale } of pins) node.scale.copy(scale);
    },
    changes: () =>
      pins
        .filter(
          ({ node, scale, tracks }) =>
            !node.scale.equals(scale) || tracks.some((holds) => !holds()),
        )
        .map(({ node, scale }) => ({
          name: node.name,
          before: [...scale],
          after: [...node.scale],
        })),
  };
}
