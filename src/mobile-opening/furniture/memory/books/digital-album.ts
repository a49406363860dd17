import {
  BoxGeometry,
  CanvasTexture,
  Group,
  Mesh,
  MeshBasicMaterial,
  PlaneGeometry,
  SRGBColorSpace,
} from "three";
import { markRoomProp } from "../../../geometry/room-meshes.ts";
import { createPageImages, showPicture } from "../../props/page-images.ts";
import { disposeProp, shadedMesh, unlit } from "../../props/prop-scene.ts";
import type { FurnitureAction } from "../../world/furniture-action.ts";
import { PHOTO_FRAME } from "./memory-actions.ts";
import type { MemoryProp, MemoryPropOptions } from "./memory-prop.ts";

const SCREEN = { width: PHOTO_FRAME.width - 0.036, height: PHOTO_FRAME.height - 0.036 };
const MAT = "#f4ecdd";
/** Radians by which the frame leans back. */
const LEAN = 0.2;

/** What the screen shows while the album is closed: hills under an evening sun. */
function wallpaper(page: Document | undefined) {
  const canvas = page && Object.assign(page.createElement("canvas"), { width: 480, height: 320 });
  const pen = canvas?.getContext("2d");
  if (!canvas || !pen) return undefined;
  const sky = pen.createLinearGradient(0, 0, 0, 240);
  sky.addColorStop(0, "#9dbbd4");
  sky.addColorStop(1, "#fbd7a8");
  const discs = [
    [sky, 240, 160, 300],
    ["#fff3d9", 320, 150, 38],
    ["#9db3a8", 420, 520, 330],
    ["#6d9486", 70, 540, 350],
    ["#3f6a62", 330, 760, 500],
  ] as const;
  for (const [paint, x, y, radius] of discs) {
    pen.fillStyle = paint;
    pen.beginPath();
    pen.arc(x, y, radius, 0, 2 * Math.PI);
    pen.fill();
  }
  return Object.assign(new CanvasTexture(canvas), { colorSpace: SRGBColorSpace });
}

function buildFrame(screen: Mesh): Group {
  const { base, width, height, foot } = PHOTO_FRAME;
  const mat = new Mesh(new PlaneGeometry(width - 0.018, height - 0.018), unlit(MAT));
  mat.position.set(0, height / 2, 0.0075);
  screen.position.set(0, height / 2, 0.0085);
  const panel = new Group().add(
    shadedMesh(new BoxGeometry(width, height, 0.014), "#35302c", [0, height / 2, 0]),
    mat,
    screen,
  );
  panel.rotation.x = -LEAN;
  panel.position.set(0, 0.004, 0.03);
  const group = new Group().add(
    panel,
    shadedMesh(new BoxGeometry(width * 0.55, 0.008, foot * 0.8), "#c39b58", [0, 0.004, 0]),
  );
  group.position.set(...base);
  group.rotation.y = Math.PI / 2;
  return group;
}

/** A photo frame with a screen, which changes its picture at once. */
export function createDigitalAlbumProp(
  action: FurnitureAction,
  options: MemoryPropOptions = {},
): MemoryProp {
  const { document = globalThis.document, imageLoader, onChange } = options;
  const idle = wallpaper(document);
  const screen = new Mesh(
    new PlaneGeometry(SCREEN.width, SCREEN.height),
    new MeshBasicMaterial({ alphaTest: 0.5 }),
  );
  const group = Object.assign(markRoomProp(buildFrame(screen)), { name: action.id });
  group.userData.memoryObject = action.kind;
  let entries: readonly { src: string }[] = [];
  let page = 0;
  let isOpen = false;
  /** An open album without photos is empty, as its panel says. */
  const paint = () =>
    showPicture(screen.material, images.get(page) ?? (isOpen ? undefined : idle), MAT);
  const images = createPageImages({
    imageLoader,
    aspect: SCREEN.width / SCREEN.height,
    onLoad() {
      paint();
      onChange?.();
    },
  });

  function show(index: number): true {
    page = index;
    images.centreOn(page, entries);
    paint();
    return true;
  }

  paint();
  return {
    group,
    setEntries(next) {
      entries = next;
      images.clear();
      show(0);
    },
    setPage: (index) => index !== page && index in entries && show(index),
    update(_dt, { open }) {
      if (open !== isOpen) {
        isOpen = open;
        paint();
      }
      return false;
    },
    snapshot: () => ({ flipping: false }),
    dispose() {
      images.clear();
      disposeProp(group);
      idle?.dispose();
    },
  };
}
