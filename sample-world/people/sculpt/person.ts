/*
 * Turns the description of a person into one sculpture with its skeleton. A single body, made from
 * the build, is shared by the bare skin and the clothes, so cloth and skin are shaped on the same
 * surfaces. The head has a shape of its own, and the face is laid on a ground taken from that
 * shape. The rigging names the bones of face and fingers, and the same finger names feed both the
 * skeleton and the skin that follows it.
 */
import { blend, type Field, grown, layer, within } from "../../figures/fields.ts";
import type { Part, Sculpture } from "../../figures/figure.ts";
import type { Ramp } from "../../figures/palette.ts";
import { flowingSkin } from "../../figures/skin.ts";
import { bodySkeleton, PELVIS } from "../skeleton.ts";
import { type Body, type Build, createBody, joinArms, SCULPTED_POSE, WRIST } from "./body.ts";
import { type Face, type FaceRig, faceJoints, faceSheets } from "./face.ts";
import { type Hair, hairParts } from "./hair.ts";
import { type FingerNames, fingerHandovers, fingerJoints, hands } from "./hands.ts";
import { faceGround, glasses, type HeadShape, head } from "./head.ts";
import { SLEEVE } from "./tops.ts";

export interface Look {
  build: Build;
  skin: string;
  blush: string;
  head: HeadShape;
  face: Face;
  hair: Hair;
  glasses?: string;
  /** How much the clothes leave uncovered. */
  bare: "hands" | "arms" | "trunk";
  clothes(body: Body): Part[];
}

/** What a person has besides the body's skeleton. */
export interface Rigging {
  face: FaceRig;
  fingers?: FingerNames;
  /** What has no name here shares one material. */
  materials?: Partial<Record<"body" | "head" | "features" | "hair", string>>;
}

/** A resident's hands don't move; the eyes blink, because the clips turn these bones. */
export const RESIDENT_RIGGING: Rigging = {
  face: { bones: (side) => ({ upperLid: [`${side}Eyelid`], lowerLid: [`${side}LowerLid`] }) },
};

export function personSkeleton(build: Build, { face, fingers }: Rigging) {
  const digits = fingers ? fingerJoints(build, fingers) : [];
  return [...bodySkeleton(build.shoulder), ...faceJoints(face), ...digits];
}

export function sculptPerson(look: Look, rigging: Rigging): Sculpture {
  const { materials = {} } = rigging;
  const body = createBody(look.build);
  const tone: Ramp = [
    [0, look.skin],
    [1, look.blush],
  ];
  // The first hair part also shapes the head below, so there has to be at least one.
  const hair = hairParts(look.hair);
  const features = faceSheets(faceGround(look.head), look.face, rigging.face);
  return {
    skeleton: personSkeleton(look.build, rigging),
    sculpted: SCULPTED_POSE,
    parts: [
      { ...head(look.head, tone, look.build.limbs, hair[0]!.shape), material: materials.head },
      { ...bareSkin(body, look.bare, rigging.fingers), ramp: tone, material: materials.body },
      ...hair.map((part) => ({ ...part, material: materials.hair })),
      ...(look.glasses ? [glasses(look.glasses)] : []),
      ...look.clothes(body),
    ],
    sheets: features.map((sheet) => ({ ...sheet, material: materials.features })),
  };
}

function bareSkin(body: Body, bare: Look["bare"], fingers?: FingerNames): Omit<Part, "ramp"> {
  // Keep this on the same condition as the digits in personSkeleton: skin handed over to finger
  // bones needs those bones.
  const handovers = [...body.handovers, ...(fingers ? fingerHandovers(body, fingers) : [])];
  const arms = blend(0.012, body.arms, hands(body));
  /** The arms from a little inside their sleeves. */
  const outOf = (sleeve: number): Field =>
    within(
      0,
      arms,
      body.onArms((x) => sleeve - 0.03 - x),
    );
  const trunk = within(0, grown(body.trunk, -0.001), layer(0.945, 2));
  // Skin under sleeves starts 0.03 before their end, with short ones at 0.13 - 0.03 = 0.10 from
  // the shoulder, so no gap opens at the edge.
  const { shape, triangles } = {
    hands: { shape: outOf(SLEEVE.long), triangles: 1800 },
    arms: { shape: outOf(SLEEVE.short), triangles: 2600 },
    trunk: { shape: joinArms(trunk, arms), triangles: 5200 },
  }[bare];
  // Paint is 0 up to the wrist and then grows by 2 per metre: 0.1 beyond it gives 0.2 on the way
  // from skin to blush.
  return {
    shape,
    triangles,
    skin: flowingSkin(PELVIS, handovers),
    paint: body.onArms((x) => Math.max(0, 2 * (x - WRIST))),
    cell: bare === "trunk" ? 0.0036 : 0.003,
    shade: 0.6,
  };
}
