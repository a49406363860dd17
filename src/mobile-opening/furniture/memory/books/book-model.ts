import {
  BackSide,
  BoxGeometry,
  CanvasTexture,
  DoubleSide,
  Group,
  Mesh,
  MeshBasicMaterial,
  PlaneGeometry,
  SRGBColorSpace,
  type Texture,
} from "three";
import { ui } from "../../../../localization/ui-text.ts";
import { showPicture } from "../../props/page-images.ts";
import { contactShadow, unlit } from "../../props/prop-scene.ts";

export const PAGE_COLOR = "#f2eadb";
/** A page's share of the book's width and depth. */
export const PAGE = { width: 0.89, depth: 0.87 };

const ALBUM = { cover: "#657966", spine: "#536a55", title: "相 册", line: "我的片刻" };
const GUESTBOOK = { cover: "#9d7459", spine: "#805c46", title: "留 言 本", line: "留句话" };
const lookOf = (kind: string) => (kind === "guestbook" ? GUESTBOOK : ALBUM);

/** Both desks are seen from −z, where a print would stand on its head. */
export function orientPrintedTexture<Print extends Texture>(texture: Print): Print {
  texture.center.set(0.5, 0.5);
  texture.rotation = Math.PI;
  return texture;
}

export function textureFor(page: Document | undefined, kind: string): Texture | undefined {
  const canvas = page && Object.assign(page.createElement("canvas"), { width: 512, height: 384 });
  const pen = canvas?.getContext("2d");
  if (!canvas || !pen) return undefined;
  const { cover, title, line } = lookOf(kind);
  pen.fillStyle = cover;
  pen.fillRect(0, 0, canvas.width, canvas.height);
  Object.assign(pen, {
    strokeStyle: "#eadfca",
    lineWidth: 3,
    fillStyle: "#f4ead7",
    textAlign: "center",
  });
  pen.strokeRect(42, 35, 428, 314);
  pen.font = "500 58px serif";
  pen.fillText(ui(title), 256, 173, 390);
  pen.font = "25px sans-serif";
  pen.fillText(ui(line), 256, 243, 390);
  return orientPrintedTexture(
    Object.assign(new CanvasTexture(canvas), { colorSpace: SRGBColorSpace }),
  );
}

const flat = (width: number, depth: number, rows = 1) =>
  new PlaneGeometry(width, depth, 1, rows).rotateX(-Math.PI / 2);
const backOf = (color: string) => new MeshBasicMaterial({ color, side: BackSide });

/** A closed book around its origin: an album opens away from its reader, a guestbook to the side. */
export function buildBook(kind: string, width: number, depth: number, print: Texture | undefined) {
  const isAlbum = kind !== "guestbook";
  const look = lookOf(kind);
  const [x, z] = isAlbum ? [0, depth / 2] : [-width / 2, 0];
  const spineShape = isAlbum
    ? new BoxGeometry(width + 0.006, 0.021, 0.009)
    : new BoxGeometry(0.009, 0.021, depth + 0.006);
  const spine = new Mesh(spineShape, unlit(look.spine));
  spine.position.set(x, 0.002, z);
  const cover = new Mesh(flat(width, depth), new MeshBasicMaterial({ side: DoubleSide }));
  showPicture(cover.material, print, look.cover);
  cover.position.set(-x, 0, -z);
  // Or the title would show through the open cover, mirrored.
  const endpaper = new Mesh(
    flat(width * 0.94, depth * 0.92).translate(0, -0.0004, 0),
    backOf("#e4d9c3"),
  );
  const hinge = new Group().add(cover.add(endpaper));
  hinge.position.set(x, 0.0105, z);
  const paper = new Mesh(new BoxGeometry(width, 0.017, depth), unlit("#ede5d4"));
  return {
    group: new Group().add(contactShadow(width, depth, -0.0085), paper, spine, hinge),
    hinge,
  };
}

/** The album's page, and the leaf that rises from it during a turn. */
export function buildPages(width: number, depth: number) {
  const [across, length] = [PAGE.width * width, PAGE.depth * depth];
  const photo = () => new MeshBasicMaterial({ color: PAGE_COLOR, alphaTest: 0.5 });
  const page = new Mesh(flat(across, length), photo());
  page.position.y = 0.0095;
  const sheet = flat(across, length, 10).translate(0, 0, -length / 2);
  const leaf = new Mesh(sheet, photo());
  const leafHinge = new Group().add(leaf, new Mesh(sheet, backOf("#e9dfcc")));
  leafHinge.position.set(0, 0.011, length / 2);
  leafHinge.visible = false;
  return {
    page,
    leaf,
    leafHinge,
    /** Radians; the free edge curls ahead. */
    lift(angle: number) {
      const { position } = sheet.attributes;
      leafHinge.rotation.x = angle;
      for (let vertex = 0; vertex < position.count; vertex++) {
        position.setY(
          vertex,
          Math.sin(angle) * 0.018 * width * (position.getZ(vertex) / length) ** 2,
        );
      }
      position.needsUpdate = true;
    },
  };
}
