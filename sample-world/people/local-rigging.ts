/** The names by which the runtime finds the fingers, faces and materials of the local people. */
import type { LocalKey } from "./roster.ts";
import type { Rigging } from "./sculpt/person.ts";
import type { Side } from "./skeleton.ts";

const letter = (side: Side) => side[0]!.toLowerCase();
const row = (stem: string, side: Side) => [1, 2, 3].map((at) => `${stem}_0${at}.${letter(side)}`);
const FINGER_WORDS = {
  thumb: "Thumb",
  index: "Index",
  middle: "Mid",
  ring: "Ring",
  pinky: "Pinky",
};

export const LOCAL_RIGGING: Record<LocalKey, Rigging> = {
  "dazoziva-casual": {
    face: {
      bones: (side) => ({
        upperLid: row("c_eyelid_top", side),
        lowerLid: row("c_eyelid_bot", side),
        brow: row("c_eyebrow", side),
        lipCorner: [`c_lips_smile.${letter(side)}`],
      }),
      jaw: "jawbone.x",
    },
    fingers: (side, finger, segment) =>
      `${segment > 1 ? "c_" : ""}${finger}${segment}.${letter(side)}`,
    materials: { body: "body", features: "eyes", hair: "hair" },
  },
  "nitro-preview": {
    face: { bones: () => ({}), jaw: "Nitro_Facial_Jaw", morphs: true },
    fingers: (side, finger, segment) => `CC_Base_${side[0]}_${FINGER_WORDS[finger]}${segment}`,
    materials: {
      body: "Rezor-BodySkin",
      head: "Rezor-Face",
      features: "Rezor-Eyes",
      hair: "Rezor-Hair",
    },
  },
};
