import sharp from "sharp";
import { expect, test } from "vitest";
import { downsizeModel } from "./character-downsize.ts";
import { imageDimensions, packGlb, parseCharacterGlb, rangeOf } from "./character-glb.ts";
import { modelFile, pngHeader } from "./test-model.ts";

function withWord(at: number, word: number): ArrayBuffer {
  const file = modelFile();
  new DataView(file).setUint32(at, word, true);
  return file;
}

test.each([
  ["27 bytes", modelFile().slice(0, 27), "角色资源需要完整的 GLB 模型"],
  ["version 1", withWord(4, 1), "角色资源需要完整的 GLB 模型"],
  ["a JSON length past the end", withWord(12, 1e6), "角色模型文件不完整"],
  ["a cut in the binary data", modelFile().slice(0, -8), "角色模型文件不完整"],
  ["a buffer elsewhere", modelFile({ changes: { buffers: [{ uri: "a.bin" }] } }), "引用了外部文件"],
  [
    "a mesh where only a fallback is",
    packGlb(
      {
        buffers: [{}, { extensions: { EXT_meshopt_compression: { fallback: true } } }],
        bufferViews: [{ buffer: 1, byteLength: 4 }],
      },
      [undefined],
    ),
    "引用了外部文件",
  ],
  ["an image elsewhere", modelFile({ changes: { images: [{ uri: "a.png" }] } }), "引用了外部文件"],
])("a file with %s is refused", (_, file, message) => {
  expect(() => parseCharacterGlb(file)).toThrow(message);
});

test("the sizes of real images are read from their headers", async () => {
  const picture = (channels: 3 | 4) =>
    sharp({ create: { width: 301, height: 17, channels, background: "#f008" } });
  const files = [
    picture(3).png(),
    picture(3).jpeg(),
    picture(3).jpeg({ progressive: true }),
    picture(3).webp(),
    picture(3).webp({ lossless: true }),
    picture(4).webp(),
  ];
  for (const file of files) expect(imageDimensions(await file.toBuffer())).toEqual([301, 17]);
  const endless = Uint8Array.from([0xff, 0xd8, 0xff, 0xe0, ...new Uint8Array(20)]);
  expect(() => imageDimensions(endless)).toThrow("角色贴图格式无法读取");
});

test("repacking aligns the views and carries Meshopt's bytes along", async () => {
  const extension = { buffer: 0, byteOffset: 2, byteLength: 3 };
  const bufferViews = [
    { byteLength: 0 },
    { byteLength: 0, extensions: { EXT_meshopt_compression: extension } },
  ];
  const file = packGlb({ buffers: [{}], bufferViews }, [
    Uint8Array.of(1, 2, 3, 4, 5),
    Uint8Array.of(6, 7, 8),
  ]);
  const { json, binary } = parseCharacterGlb(await downsizeModel(file, []));
  expect(json.bufferViews!.map((view) => view.byteOffset)).toEqual([0, 8, 12]);
  expect([json.buffers[0].byteLength, binary.length]).toEqual([16, 16]);
  const moved = json.bufferViews![1].extensions!.EXT_meshopt_compression!;
  expect([moved.byteOffset, ...rangeOf(binary, moved)]).toEqual([12, 3, 4, 5]);
});

test("only images over their cap shrink, never to nothing, and compressed ones never", async () => {
  const sizesFor = async (file: ArrayBuffer) => {
    const sizes = new Map();
    expect(await downsizeModel(file, [1024], undefined, undefined, undefined, sizes)).toBe(file);
    return [...sizes.values()];
  };
  expect(await sizesFor(modelFile({ image: pngHeader(3000, 1) }))).toEqual([[1024, 1]]);
  expect(await sizesFor(modelFile({ image: pngHeader(1024, 1024) }))).toEqual([]);
  const changes = { images: [{ bufferView: 3, mimeType: "image/ktx2" }] };
  await expect(sizesFor(modelFile({ image: pngHeader(2048, 4), changes }))).rejects.toThrow(
    "压缩角色贴图超过手机尺寸",
  );
});
