import {
  CanvasTexture,
  Color,
  LinearFilter,
  SRGBColorSpace,
  Texture,
  Vector2,
  type WebGLRenderer,
} from "three";
import type { Triple } from "../../../lib/numbers.ts";
import { ui } from "../../../localization/ui-text.ts";
import { roomKey } from "./sphere-keys.ts";
import { dominantPhotoColor } from "./sphere-photo-color.ts";
import type { CoverImage } from "./sphere-thumbnails.ts";
import type { PixelRect, SphereRoom } from "./sphere-types.ts";

/** What shows through a transparent cover: the ground of the plaza's tiles. */
const TILE_GROUND = "#16232a";
const STREAMING_UPLOAD_MS = 200;
const TINT_SAMPLE_PX = 12;

function squareCanvas(size: number, settings?: CanvasRenderingContext2DSettings) {
  const canvas = document.createElement("canvas");
  canvas.width = canvas.height = size;
  return canvas.getContext("2d", settings);
}

/** Phones give a canvas's memory back much sooner when it is shrunk than when it is dropped. */
function shrink(context: CanvasRenderingContext2D | null) {
  if (context) context.canvas.width = context.canvas.height = 1;
}

const box = ({ x, y, width, height }: PixelRect) => [x, y, width, height] as const;

/** The one picture that holds a square for every cell. */
export class SphereAtlas {
  readonly texture: CanvasTexture;
  /** Where the canvas is newer than the texture. */
  private changed: PixelRect[] | "all" = "all";
  uploads = 0;
  private lastUpload = -Infinity;
  private readonly context: CanvasRenderingContext2D;
  private sample: CanvasRenderingContext2D | null = null;

  constructor(readonly size: number) {
    // Kept off the GPU, so that single squares can be read out without waiting for it.
    const context = squareCanvas(size, { alpha: false, willReadFrequently: true });
    if (!context) throw new Error("无法创建星球缩略图图集");
    context.imageSmoothingQuality = "high";
    this.context = context;
    this.texture = new CanvasTexture(context.canvas);
    this.texture.colorSpace = SRGBColorSpace;
    this.texture.generateMipmaps = false;
    this.texture.minFilter = this.texture.magFilter = LinearFilter;
  }

  get dirty() {
    return this.changed === "all" || this.changed.length > 0;
  }

  /** The room's title on a muted colour of its own. */
  paintPlaceholder(square: PixelRect, room: SphereRoom) {
    const { context } = this;
    const units = roomKey(room).split("");
    const hash = Math.abs(units.reduce((h, unit) => (h * 31 + unit.charCodeAt(0)) | 0, 0));
    this.fill(square, `hsl(${(hash % 70) + 155}, 18%, ${27 + (hash % 13)}%)`);
    context.fillStyle = "#d8e3df";
    context.font = "500 15px sans-serif";
    context.textAlign = "center";
    context.textBaseline = "middle";
    const text = (room.title || room.name || ui("空间")).slice(0, 6);
    const { x, y, width, height } = square;
    context.fillText(text, x + width / 2, y + height / 2, width - 14);
  }

  paintPhoto(square: PixelRect, image: CoverImage, crop: PixelRect) {
    this.fill(square, TILE_GROUND);
    this.context.drawImage(image, ...box(crop), ...box(square));
  }

  private fill(square: PixelRect, color: string) {
    this.context.fillStyle = color;
    this.context.fillRect(...box(square));
    if (this.changed !== "all") this.changed.push(square);
  }

  /** The atlas as it is now, to move squares from; null when there is no memory for a copy. */
  snapshot() {
    const copy = squareCanvas(this.size, { willReadFrequently: true });
    if (!copy) return null;
    copy.drawImage(this.context.canvas, 0, 0);
    return {
      move: (from: PixelRect, to: PixelRect) => {
        this.context.drawImage(copy.canvas, ...box(from), ...box(to));
        this.changed = "all";
      },
      release: () => shrink(copy),
    };
  }

  /** The photograph's rim colour in linear RGB; null when it is neutral or can't be read. */
  tintOf(image: CoverImage, crop: PixelRect): Triple | null {
    const whole = [0, 0, TINT_SAMPLE_PX, TINT_SAMPLE_PX] as const;
    try {
      const sample = (this.sample ??= squareCanvas(TINT_SAMPLE_PX, { willReadFrequently: true }));
      if (!sample) return null;
      sample.clearRect(...whole);
      sample.drawImage(image, ...box(crop), ...whole);
      const srgb = dominantPhotoColor(sample.getImageData(...whole).data);
      return srgb && (new Color().setRGB(...srgb, SRGBColorSpace).toArray() as Triple);
    } catch {
      return null;
    }
  }

  /** The next frame uploads the atlas even while covers stream in. */
  forceUpload() {
    this.changed = "all";
    this.lastUpload = -Infinity;
  }

  /** While covers stream in, only their squares go to the GPU and not all 16 MB. */
  uploadIfDue(renderer: WebGLRenderer, now: number, streaming: boolean) {
    if (!this.dirty || (streaming && now - this.lastUpload < STREAMING_UPLOAD_MS)) return;
    if (this.changed === "all") this.texture.needsUpdate = true;
    else {
      for (const square of this.changed) {
        const pixels = new Texture(this.context.getImageData(...box(square)));
        const fromBottom = new Vector2(square.x, this.size - square.y - square.height);
        renderer.copyTextureToTexture(pixels, this.texture, null, fromBottom);
      }
    }
    this.changed = [];
    this.lastUpload = now;
    this.uploads++;
  }

  dispose() {
    this.texture.dispose();
    shrink(this.context);
    shrink(this.sample);
  }
}
