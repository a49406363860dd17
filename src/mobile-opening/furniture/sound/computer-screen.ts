import { Group, Mesh, MeshBasicMaterial, PlaneGeometry, Vector3 } from "three";
import { markRoomProp } from "../../geometry/room-meshes.ts";
import { findScreenFace } from "../camera/screen-face.ts";
import { createPageImages, showPicture } from "../props/page-images.ts";
import { disposeProp, unlit } from "../props/prop-scene.ts";
import type { FurnitureAction } from "../world/furniture-action.ts";
import type { FurnitureWorld } from "../world/furniture-world.ts";

/** Metres before the glass, and again between the ground and the picture. */
const LIFT = 0.001;
const GROUND = "#f4ecdd";

/** The track's picture on the monitor that was baked with the room, which keeps its own until then. */
export function createComputerScreen(
  { furniture, root }: FurnitureWorld,
  { id, sourceInstance, frame }: FurnitureAction,
  onChange: () => void,
) {
  const monitor = furniture.find(({ key }) => key === String(sourceInstance));
  const face = findScreenFace(monitor?.nodes ?? [], new Vector3(...frame!.normal));
  if (!face) return undefined;
  const { center, normal, width, height } = face;
  const side = Math.min(width, height);
  const cover = new Mesh(
    new PlaneGeometry(side, side),
    // A room's cover is cut out along its walls.
    new MeshBasicMaterial({ transparent: true }),
  );
  cover.position.z = LIFT;
  const screen = new Group().add(new Mesh(new PlaneGeometry(width, height), unlit(GROUND)), cover);
  const outward = new Vector3(...normal);
  screen.position.set(...center).addScaledVector(outward, LIFT);
  screen.lookAt(outward.add(screen.position));
  root.add(Object.assign(markRoomProp(screen), { name: id }));
  screen.updateMatrixWorld(true);

  let pictures: readonly { src: string }[] = [];
  let track = 0;
  const images = createPageImages({ aspect: 1, onLoad: paint });

  function paint() {
    const picture = images.get(track);
    screen.visible = picture !== undefined;
    showPicture(cover.material, picture, GROUND);
    onChange();
  }

  function show(index: number) {
    track = index;
    images.centreOn(track, pictures);
    paint();
  }

  paint();
  return {
    /** One for each track; none returns the screen to what was baked. */
    setPictures(next: typeof pictures) {
      images.clear();
      pictures = next;
      show(0);
    },
    setTrack: (index: number) => index !== track && show(index),
    dispose() {
      images.clear();
      disposeProp(screen);
    },
  };
}
