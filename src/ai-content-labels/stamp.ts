import { finiteOr } from "../lib/numbers.ts";
import type { Certainty } from "./label-record.ts";
import {
  AI_DISCLOSURE_FONT_SIZE,
  AI_GENERATED_TEXT,
  AI_POSSIBLE_TEXT,
  SHORT_TEXTS,
} from "./label-texts.ts";

const PADDING_PX = 3;

export interface StampOptions {
  compact?: boolean;
  /** "possible" unless given. */
  certainty?: Certainty;
  /** The left and the lower edge of the stamp; the picture's lower left corner unless given. */
  x?: number;
  bottom?: number;
}

type Context = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

/** There are four texts, and a video stamps one of them on every frame. */
const measured = new Map<string, { ascent: number; descent: number }>();

function extents(context: Context, text: string) {
  if (!measured.has(text)) {
    const metrics = context.measureText(text);
    measured.set(text, {
      ascent: finiteOr(metrics.actualBoundingBoxAscent, 0.8 * AI_DISCLOSURE_FONT_SIZE),
      descent: finiteOr(metrics.actualBoundingBoxDescent, 0.2 * AI_DISCLOSURE_FONT_SIZE),
    });
  }
  return measured.get(text)!;
}

function stampText({ compact, certainty }: StampOptions): string {
  if (certainty === "generated") return compact ? SHORT_TEXTS.generated : AI_GENERATED_TEXT;
  return compact ? SHORT_TEXTS.possible : AI_POSSIBLE_TEXT;
}

/** Draws the visible label: light glyphs with a soft shadow, readable on any picture without a box. */
export function stampAiContentLabel(
  context: Context,
  width: number,
  height: number,
  options: StampOptions = {},
) {
  const text = stampText(options);
  const inset = Math.max(4, Math.ceil(Math.min(width, height) * 0.02));
  const { x = inset, bottom = height - inset } = options;
  context.save();
  try {
    // The baseline counts for the measuring too.
    Object.assign(context, {
      font: `400 ${AI_DISCLOSURE_FONT_SIZE}px sans-serif`,
      textAlign: "left",
      textBaseline: "alphabetic",
      globalAlpha: 1,
      fillStyle: "#eeeeee",
      shadowColor: "rgba(0,0,0,.45)",
      shadowBlur: 1,
      shadowOffsetX: 0,
      shadowOffsetY: 1,
    });
    const { ascent, descent } = extents(context, text);
    context.fillText(text, x + PADDING_PX, bottom - PADDING_PX - descent);
    return { text, glyphHeight: ascent + descent, fontSize: AI_DISCLOSURE_FONT_SIZE };
  } finally {
    context.restore();
  }
}
