import { publicAssetPath } from "../../every-page/mobile-deployment-paths.ts";

/** The picture behind the start-up and behind the account product's sign-in dialog. */

const DAY_PHOTOGRAPH = "mobile-assets/auth/home-day-bed-landing-v5.webp";
const NIGHT_PHOTOGRAPH = "mobile-assets/auth/home-night-rest-soft-v4.webp";

/** Height over width of a hexagon that stands on its corner. */
const HEX_RATIO = 2 / Math.sqrt(3);
const HEX_CORNERS = "50,0 100,28.867513 100,86.60254 50,115.470054 0,86.60254 0,28.867513";

/** Where a room's thumbnail lies in its hexagon, which is 100 wide: id, x, y, width, height. */
const ROOM_TILES: readonly [string, number, number, number, number][] = [
  ["a5bd9d6368034bd4a8a243cab9548f1c", -30.621619, -15.883721, 164.025353, 142.050122],
  ["27c5c62adc93488dbaaa2ae057adec95", -45.695327, -25.291845, 182.290418, 157.868133],
  ["6beb06b606b14f14aae1ce0d1b78a1d9", -43.843243, -35.23288, 189.32581, 163.960961],
  ["f432b4017e6c4998b8c72693427032a7", -29.644487, -16.256281, 157.452201, 136.357606],
  ["56d78e3be95444d7b23276b5c565560a", -72.679593, -41.220799, 213.163419, 184.604936],
  ["6f984d61f8cc4ec8892a11fa76391da9", -30.361425, -15.873473, 163.590808, 141.673796],
  ["3dd9a2ca95ef4cf7a636a90cb0b0092c", -53.693301, -30.056269, 185.085376, 160.288637],
  ["01ad0dfd75e9422d86fa2b3d7c9b7ae8", -30.466497, -15.861507, 163.797607, 141.852889],
  ["09ac53f8fdac4244ae5dfdabbec6156d", -30.32989, -15.867186, 163.854812, 141.90243],
  ["1466cf97f7084e4eabade2bfdeb44b9f", -30.320987, -15.597901, 163.399781, 141.508361],
  ["2136f383aa2645e096e4677ec77d5a4c", -34.097783, -18.278891, 168.195567, 145.661634],
  ["2f466a7f1bee4e89a4693ddb7aa5d9dd", -30.420847, -17.942686, 167.629295, 145.171228],
];

/**
 * Markup of the sign-in artwork: a wall of rooms unless it is left out, a veil, and the photograph
 * of a home. Only files that ship with the app are named. `id` keeps two artworks in one page apart.
 */
export function authSceneMarkup(
  theme = "day",
  id = "zul-auth",
  desktop = false,
  includeRooms = true,
): string {
  const photograph = publicAssetPath(theme === "night" ? NIGHT_PHOTOGRAPH : DAY_PHOTOGRAPH);
  const rooms = includeRooms ? roomWall(id.replace(/[^\w-]/g, ""), desktop ? 108 : 88) : "";
  return `${rooms}<div class="auth-veil"></div><div class="auth-ambience"><img class="auth-art" src="${photograph}" alt="" fetchpriority="high" decoding="async" draggable="false"></div>`;
}

/** A honeycomb that repeats every 6 columns and 4 rows, with one more cell on each side. */
function roomWall(prefix: string, width: number): string {
  const height = width * HEX_RATIO;
  const cells: string[] = [];
  for (let row = -1; row < 5; row++) {
    for (let column = -1; column < 7; column++) {
      const wrappedRow = (row + 4) % 4;
      const tile = ROOM_TILES[(3 * wrappedRow + 7 * ((column + 6) % 6)) % ROOM_TILES.length]!;
      const x = (column + (wrappedRow % 2) / 2) * width;
      cells.push(roomCell(tile, prefix, x, row * height * 0.75, width, height));
    }
  }
  const size = `width="${6 * width}" height="${3 * height}"`;
  return `<svg class="auth-rooms" width="100%" height="100%" aria-hidden="true" focusable="false"><defs><clipPath id="${prefix}-hex"><polygon points="${HEX_CORNERS}"/></clipPath><pattern id="${prefix}-rooms" patternUnits="userSpaceOnUse" ${size}>${cells.join("")}</pattern></defs><rect width="100%" height="100%" fill="url(#${prefix}-rooms)"/></svg>`;
}

function roomCell(
  [id, x, y, width, height]: (typeof ROOM_TILES)[number],
  prefix: string,
  left: number,
  top: number,
  cellWidth: number,
  cellHeight: number,
): string {
  const thumbnail = publicAssetPath(`/mobile-opening/thumbnails/${id}.webp`);
  const place = `x="${left}" y="${top}" width="${cellWidth}" height="${cellHeight}" style="width:${cellWidth}px;height:${cellHeight}px"`;
  const image = `<image href="${thumbnail}" x="${x}" y="${y * HEX_RATIO}" width="${width}" height="${height * HEX_RATIO}" preserveAspectRatio="none" transform="translate(-6 -6.9282) scale(1.12)"/>`;
  return `<svg ${place} viewBox="0 0 100 115.470054"><g transform="translate(1.5 1.73205) scale(.97)" clip-path="url(#${prefix}-hex)">${image}</g></svg>`;
}

/** Where the day photograph lies, in CSS pixels of the element that it stands in. */
export interface StartupArtLayout {
  /** Width of the frame that the photograph's middle is fitted to. */
  frameWidth: number;
  /** Width and top left corner of the whole photograph; `left` counts from the frame's. */
  imageWidth: number;
  left: number;
  top: number;
  /** Where the lower edge of the photographed floor meets the frame's sides. */
  edgeLeft: number;
  edgeRight: number;
}

/** In pixels of the photograph: the columns that are always seen, and the row a fifth down the page. */
const CROP = { left: 260, right: 1010, row: 650, width: 1024 };
/** The lower edge of the floor in the photograph. */
const edgeAt = (x: number) => 1408 - 0.546 * x;

/** Fits the photograph and its edge to a phone or a desktop frame; undefined without a size. */
export function startupArtLayout(
  width: number,
  height: number,
  desktop = false,
): StartupArtLayout | undefined {
  if (!(width > 0 && height > 0)) return undefined;
  const frameWidth = desktop ? Math.min(0.68 * width, 0.9 * height) : width;
  const scale = frameWidth / (CROP.right - CROP.left);
  const top = 0.2 * height - CROP.row * scale;
  return {
    frameWidth,
    imageWidth: CROP.width * scale,
    left: -CROP.left * scale,
    top,
    edgeLeft: top + edgeAt(CROP.left) * scale,
    edgeRight: top + edgeAt(CROP.right) * scale,
  };
}
