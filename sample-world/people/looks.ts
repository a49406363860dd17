/** How each sample person looks. They are meant to be told apart from across a room. */
import type { Stop } from "../figures/palette.ts";
import type { Build } from "./sculpt/body.ts";
import { dungarees, shoes, trousers } from "./sculpt/legwear.ts";
import type { Look } from "./sculpt/person.ts";
import { cardigan, cropTop, hoodie, rollNeck, teeShirt } from "./sculpt/tops.ts";

const CREAM = "#f7eddb";

const SLIGHT: Build = {
  shoulder: 0.142,
  chest: 0.116,
  waist: 0.1,
  hip: 0.152,
  depth: 0.088,
  belly: 0,
  bust: 0.016,
  limbs: 0.96,
};
const CURVY: Build = {
  shoulder: 0.154,
  chest: 0.128,
  waist: 0.12,
  hip: 0.168,
  depth: 0.098,
  belly: 0.006,
  bust: 0.022,
  limbs: 1.1,
};
const LEAN: Build = {
  shoulder: 0.16,
  chest: 0.135,
  waist: 0.128,
  hip: 0.148,
  depth: 0.092,
  belly: 0,
  bust: 0,
  limbs: 1.06,
};
const STOUT: Build = {
  shoulder: 0.176,
  chest: 0.148,
  waist: 0.168,
  hip: 0.17,
  depth: 0.108,
  belly: 0.055,
  bust: 0,
  limbs: 1.2,
};

/** Evenly spaced stripes of one colour on another. */
function stripes(
  ground: string,
  stripe: string,
  from: number,
  count: number,
  step: number,
): Stop[] {
  return Array.from({ length: 2 * count }, (_, edge) => [
    from + step * (Math.floor(edge / 2) + 0.42 * (edge % 2)),
    edge % 2 ? ground : stripe,
  ]);
}

export const LOOKS = {
  xiaoman: {
    build: SLIGHT,
    skin: "#f8d0b2",
    blush: "#f2917f",
    head: { chin: 0.026, nose: 0.01, blush: 0.85 },
    face: {
      iris: "#9a5c30",
      brows: "#5d3624",
      lips: "#bd544e",
      browWeight: 0.0024,
      lashes: true,
      grin: 0,
    },
    hair: { style: "bob", dark: "#6a402c", light: "#a56b43" },
    bare: "hands",
    clothes: (body) => [
      ...rollNeck(body, {
        colour: "#ea9a6e",
        trim: "#dc865c",
        stripes: stripes("#ea9a6e", CREAM, 0.2, 3, 0.13),
      }),
      trousers(body, { colour: "#7897b8", trim: "#bccddc", cut: "wide" }),
      ...shoes(body, { upper: CREAM, sole: "#c8996b", socks: "#e2ad45", laces: "#ea9a6e" }),
    ],
  },
  ahe: {
    build: LEAN,
    skin: "#f0c19d",
    blush: "#e08c70",
    head: { chin: 0.04, nose: 0.012, blush: 0.5 },
    face: {
      iris: "#7d4c2c",
      brows: "#3a2a25",
      lips: "#9c5040",
      browWeight: 0.0036,
      lashes: false,
      grin: 0,
    },
    hair: { style: "tousled", dark: "#42312a", light: "#735441" },
    glasses: "#7a4a2a",
    bare: "hands",
    clothes: (body) => [
      ...cardigan(
        body,
        { colour: "#8ab49d", trim: "#729e88" },
        { colour: CREAM, trim: CREAM, stripes: stripes(CREAM, "#4b6484", 0.1, 7, 0.11) },
        0.6,
      ),
      trousers(body, { colour: "#a3866a", trim: "#cdb491", cut: "straight" }),
      ...shoes(body, { upper: "#4b6484", sole: CREAM, socks: "#d9774f", laces: CREAM }),
    ],
  },
  nora: {
    build: CURVY,
    skin: "#c28d6c",
    blush: "#c0634f",
    head: { chin: 0.03, nose: 0.012, blush: 0.8 },
    face: {
      iris: "#74421f",
      brows: "#2c1c1a",
      lips: "#83352f",
      browWeight: 0.0027,
      lashes: true,
      grin: 0.013,
    },
    hair: { style: "curls", dark: "#3a2723", light: "#664436", ornament: "#e8705a" },
    bare: "arms",
    clothes: (body) => [
      ...teeShirt(body, { colour: "#f6cc6a", trim: CREAM }, true),
      ...dungarees(body, { colour: "#6b9fb6", trim: "#a5c8d5" }, "#f5d98a"),
      ...shoes(body, { upper: "#e06550", sole: CREAM, socks: CREAM, laces: CREAM }),
    ],
  },
  laochen: {
    build: STOUT,
    skin: "#e9b590",
    blush: "#df8068",
    head: { chin: 0.045, nose: 0.0155, blush: 0.75 },
    face: {
      iris: "#6b4a30",
      brows: "#d9d4cd",
      lips: "#99503f",
      browWeight: 0.0055,
      lashes: false,
      grin: 0,
    },
    hair: { style: "bearded", dark: "#dcd7d0", light: "#c4bfbb" },
    bare: "hands",
    clothes: (body) => [
      ...cardigan(
        body,
        { colour: "#c66e62", trim: "#b05a51" },
        { colour: "#e9eef0", trim: "#e9eef0" },
        1.06,
      ),
      trousers(body, { colour: "#717d91", trim: "#8c97a9", cut: "straight" }),
      ...shoes(body, { upper: "#9a6a42", sole: "#5b4030", socks: "#d8b25c" }),
    ],
  },
  lizi: {
    build: SLIGHT,
    skin: "#fadac2",
    blush: "#f59a92",
    head: { chin: 0.024, nose: 0.009, blush: 0.95 },
    face: {
      iris: "#70493c",
      brows: "#2e2730",
      lips: "#c75c5c",
      browWeight: 0.0022,
      lashes: true,
      grin: 0.007,
    },
    hair: { style: "buns", dark: "#352f3c", light: "#5b5267", ornament: "#f3c75c" },
    bare: "hands",
    clothes: (body) => [
      ...hoodie(body, { colour: "#b6a2dc", trim: "#a38ecd" }, CREAM),
      trousers(body, { colour: "#efe3cd", trim: "#dccbae", cut: "joggers" }),
      ...shoes(body, { upper: "#f3c75c", sole: "#fffaf2", socks: "#fffaf2", laces: "#fffaf2" }),
    ],
  },
  "dazoziva-casual": {
    build: { ...SLIGHT, limbs: 1 },
    skin: "#f0c09e",
    blush: "#e27f68",
    head: { chin: 0.027, nose: 0.01, blush: 0.7 },
    face: {
      iris: "#5f8f62",
      brows: "#8a4524",
      lips: "#b44d48",
      browWeight: 0.0025,
      lashes: true,
      grin: 0.007,
    },
    hair: { style: "ponytail", dark: "#a85a32", light: "#d88d52", ornament: "#5fb0aa" },
    bare: "trunk",
    clothes: (body) => [
      ...cropTop(body, { colour: "#5fb0aa", trim: CREAM }).map((part) => ({
        ...part,
        material: "racerback_crop_sport",
      })),
      trousers(body, { colour: "#747c9c", trim: "#626987", cut: "joggers" }),
      ...shoes(body, { upper: "#fffaf2", sole: "#f09a80", socks: "#5fb0aa", laces: "#f09a80" }),
    ],
  },
  "nitro-preview": {
    build: { ...LEAN, shoulder: 0.168, chest: 0.142, limbs: 1.14 },
    skin: "#d8a57f",
    blush: "#d07c60",
    head: { chin: 0.044, nose: 0.0125, blush: 0.45 },
    face: {
      iris: "#7a4a26",
      brows: "#2a211f",
      lips: "#8a4436",
      browWeight: 0.004,
      lashes: false,
      grin: 0.008,
    },
    hair: { style: "beanie", dark: "#26201f", light: "#40322d", ornament: "#edb05c" },
    bare: "arms",
    clothes: (body) => [
      ...teeShirt(body, {
        colour: "#6485b5",
        trim: CREAM,
        stripes: [
          [0.42, CREAM],
          [0.5, "#edb05c"],
          [0.55, "#6485b5"],
        ],
      }),
      trousers(body, { colour: "#969f77", trim: "#828b66", cut: "joggers" }),
      ...shoes(body, { upper: "#3b3a42", sole: "#fffaf2", socks: "#fffaf2", laces: "#fffaf2" }),
    ],
  },
} satisfies Record<string, Look>;
