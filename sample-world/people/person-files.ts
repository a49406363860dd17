/** The bytes of a person's files, and of the clips that all residents share. */
import { reviewedLocalSources } from "../../src/distribution/local-characters.ts";
import { buildFigure } from "../figures/figure.ts";
import { clipsGlb, figureGlb, type ModelContents } from "../figures/figure-glb.ts";

import { photograph, type View } from "../figures/snapshot.ts";
import { type Family, personClips } from "./clips.ts";
import { LOCAL_RIGGING } from "./local-rigging.ts";
import { LOOKS } from "./looks.ts";
import { assetId, isLocal, type LocalKey, PEOPLE, type PersonKey } from "./roster.ts";
import { personSkeleton, RESIDENT_RIGGING, sculptPerson } from "./sculpt/person.ts";

export interface PersonFiles {
  model: Uint8Array;
  /** Head and shoulders, as WebP. */
  portrait: Uint8Array;
  /** The whole person waving, as WebP with a clear background. */
  fullbody: Uint8Array;
}

const PORTRAIT: View = {
  width: 384,
  height: 384,
  centre: [0, 1.45, 0],
  span: 0.56,
  yaw: 12,
  pitch: 8,
};
const FULL_BODY: View = {
  width: 448,
  height: 768,
  centre: [-0.08, 0.85, 0],
  span: 1.82,
  yaw: 10,
  pitch: 8,
};

export async function makePersonFiles(key: PersonKey): Promise<PersonFiles> {
  const { gender, backdrop } = PEOPLE[key];
  const rigging = isLocal(key) ? LOCAL_RIGGING[key] : RESIDENT_RIGGING;
  const figure = await buildFigure(sculptPerson(LOOKS[key], rigging));
  const { idle, wave } = personClips(gender);
  const encoding = { quality: 90 };
  const portrait = photograph(figure, idle.pose(0.1), PORTRAIT).flatten({ background: backdrop });
  return {
    model: await figureGlb(figure, isLocal(key) ? localContents(key) : {}),
    portrait: await portrait.webp(encoding).toBuffer(),
    fullbody: await photograph(figure, wave.pose(0.45), FULL_BODY).webp(encoding).toBuffer(),
  };
}

function localContents(key: LocalKey): ModelContents {
  const tolvaneLocalRig = {
    schema: "tolvane-local-rig/v1",
    runtimeKey: key,
    assetId: assetId(key),
    revision: 1,
    retarget: "reviewed-world-space",
    sourceSha256: reviewedLocalSources[key],
  };
  return { clips: Object.values(personClips(PEOPLE[key].gender)), extras: { tolvaneLocalRig } };
}

export function locomotionFile(family: Family): Promise<Uint8Array> {
  const { build } = family === "girl" ? LOOKS.xiaoman : LOOKS.ahe;
  return clipsGlb(personSkeleton(build, RESIDENT_RIGGING), Object.values(personClips(family)));
}
