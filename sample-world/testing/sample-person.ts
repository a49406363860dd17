import { Texture } from "three";
import { type GLTF, GLTFLoader } from "three/examples/jsm/loaders/GLTFLoader.js";
import { personFiles } from "../people/person-cache.ts";
import { locomotionFile } from "../people/person-files.ts";
import { isLocal, PEOPLE, type PersonKey } from "../people/roster.ts";

export interface SamplePerson {
  /** The model's file. */
  bytes: Uint8Array;
  gltf: GLTF;
  /** The clips and the rig that they were made on: the family's file, or a local person's own. */
  animations: GLTF;
}

/** Parses a model in Node, which decodes no images: every texture is an empty one. */
export function parseModel(bytes: Uint8Array): Promise<GLTF> {
  return new GLTFLoader()
    .register(() => ({ name: "empty-textures", loadTexture: async () => new Texture() }))
    .parseAsync(new Uint8Array(bytes).buffer, "");
}

/**
 * A person of the sample world, parsed anew at each call. The first call after a change of the
 * people's sources sculpts for some seconds; later ones take milliseconds.
 */
export async function openSamplePerson(key: PersonKey = "xiaoman"): Promise<SamplePerson> {
  const { model: bytes } = await personFiles(key);
  const gltf = await parseModel(bytes);
  if (isLocal(key)) return { bytes, gltf, animations: gltf };
  return { bytes, gltf, animations: await parseModel(await locomotionFile(PEOPLE[key].gender)) };
}
