/** How the illustrated characters look. Lengths in metres, angles in degrees. */
export interface IllustrationSettings {
  /** The style's program: -1 unstyled, 0 toon, 1 painterly, 2 toy. */
  mode: number;
  /** Number of toon bands. */
  levels: number;
  saturation: number;
  brightness: number;
  /** Contrast and saturation on top. */
  colorBoost: number;
  /** Posterisation. */
  flatness: number;
  keyLightPower: number;
  fillLightPower: number;
  ambientLightPower: number;
  /** Horizontal turn of the key light. */
  lightYaw: number;
  /** 0 hides the outline. */
  outlineWidth: number;
  paintBlock: number;
  paintShadowTint: number;
  paintStroke: number;
  paintWarmth: number;
  toySoftness: number;
  toySheen: number;
  toyPastel: number;
}

export type IllustrationStyle = "original" | "toon" | "painterly" | "toy";

const TOON = {
  ...{ mode: 0, levels: 2, saturation: 0.8, brightness: 1.35, colorBoost: 0.05, flatness: 0.05 },
  ...{ keyLightPower: 2.05, fillLightPower: 1.15, ambientLightPower: 1.45, outlineWidth: 0.0025 },
};

const PAINT = { paintBlock: 0.25, paintShadowTint: 0.18, paintStroke: 0.12, paintWarmth: 0.22 };

const TOY = { toySoftness: 0.72, toySheen: 0.35, toyPastel: 0.28 };

/** What a style leaves open. Its keys are the only names of parameters. */
export const ILLUSTRATION_DEFAULTS: Readonly<IllustrationSettings> = {
  ...TOON,
  ...PAINT,
  ...TOY,
  lightYaw: 0,
};

/** Every style with its label (zh-CN source text) and what it changes of the defaults, in panel order. */
export const ILLUSTRATION_STYLES: Readonly<
  Record<IllustrationStyle, { label: string; values: Partial<IllustrationSettings> }>
> = {
  original: { label: "原始", values: { mode: -1 } },
  toon: { label: "三渲二", values: TOON },
  painterly: {
    label: "柔光",
    values: {
      ...{ mode: 1, saturation: 0.9, brightness: 1.28, colorBoost: 0.08, flatness: 0.12 },
      ...{ keyLightPower: 1.75, fillLightPower: 0.75, ambientLightPower: 1.65, outlineWidth: 0 },
      ...PAINT,
    },
  },
  toy: {
    label: "插画",
    values: {
      ...{ mode: 2, levels: 2, saturation: 0.86, brightness: 1.14, colorBoost: 0.03 },
      ...{ flatness: 0.02, keyLightPower: 4, fillLightPower: 0.65, ambientLightPower: 1.8 },
      ...{ outlineWidth: 0.0019, lightYaw: -5 },
      ...PAINT,
      ...TOY,
    },
  },
};

/** The look of every character of the app: the toy style as it is. */
export const ILLUSTRATION_PRESET: Readonly<IllustrationSettings> = Object.freeze({
  ...ILLUSTRATION_DEFAULTS,
  ...ILLUSTRATION_STYLES.toy.values,
});
