import { createContext, runInContext } from "node:vm";
import { expect, test } from "vitest";
import { KTX2_PIXELS } from "../src/lib/game/character-files/test-model.ts";
import { readDecoderFiles } from "./decoders.ts";

const RGBA = 13;

test("a compressed texture is read where no text may be evaluated, as under the site's policy", async () => {
  const files = new Map(readDecoderFiles());
  const file = (ending: string) =>
    files.get(`marquil-roam/assets/basis/basis_transcoder.${ending}`);
  const page = createContext({ TextDecoder }, { codeGeneration: { strings: false, wasm: true } });
  expect(() => runInContext("Function('')", page)).toThrow("Code generation from strings");
  const open = runInContext(`${file("js")}; BASIS`, page);
  const transcoder = await open({ wasmBinary: file("wasm") });
  transcoder.initializeBasis();
  const texture = new transcoder.KTX2File(Uint8Array.from(Buffer.from(KTX2_PIXELS, "base64")));
  expect([texture.getWidth(), texture.startTranscoding()]).toEqual([4, 1]);
  const pixels = new Uint8Array(4 * 4 * 4);
  expect(texture.transcodeImage(pixels, 0, 0, 0, RGBA, 0, -1, -1)).toBe(1);
  expect([...pixels.slice(0, 4)]).toEqual([200, 100, 50, 255]);
  texture.delete();
});
