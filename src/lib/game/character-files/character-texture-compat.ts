/** Which way a device decodes the images of a character. */
import { ImageBitmapLoader, type Loader, TextureLoader } from "three";
import type { GLTFLoader, GLTFLoaderPlugin, GLTFParser } from "three/addons/loaders/GLTFLoader.js";
import type { KTX2Loader } from "three/addons/loaders/KTX2Loader.js";
import type { DecodeSizes } from "./character-downsize.ts";

export type DeviceIdentity = Partial<Pick<Navigator, "userAgent" | "platform" | "maxTouchPoints">>;

const thisDevice = (): DeviceIdentity => globalThis.navigator ?? {};

/** True on Apple's touch devices; an iPad may call itself a Mac. */
export function needsCharacterImageCompatibility(identity = thisDevice()): boolean {
  const { userAgent = "", platform = "", maxTouchPoints = 0 } = identity;
  return (
    /iPhone|iPad|iPod/i.test(`${userAgent} ${platform}`) ||
    (platform.includes("Mac") && maxTouchPoints > 1)
  );
}

export function supportsCharacterBitmapResize(): boolean {
  return (
    typeof createImageBitmap === "function" &&
    !needsCharacterImageCompatibility() &&
    /Chrom(?:e|ium)\//.test(thisDevice().userAgent ?? "")
  );
}

function withSettingsOf<T extends Loader>({ options }: GLTFParser, loader: T): T {
  return loader.setCrossOrigin(options.crossOrigin).setRequestHeader(options.requestHeader);
}

/** Lets Apple's touch devices decode through image elements instead of bitmaps. */
export function configureCharacterTextureCompatibility(
  loader: GLTFLoader,
  identity = thisDevice(),
): void {
  if (!needsCharacterImageCompatibility(identity)) return;
  loader.register((parser) => {
    parser.textureLoader = withSettingsOf(parser, new TextureLoader(parser.options.manager));
    return { name: "MARQUIL_character_image_compatibility" };
  });
}

/** Opens the reader of compressed textures, which is large, only for a file that has some. */
export function compressedCharacterTextures(open: () => Promise<KTX2Loader>) {
  return (parser: GLTFParser): GLTFLoaderPlugin => ({
    name: "MARQUIL_compressed_character_textures",
    async beforeRoot() {
      const textures: { extensions?: object }[] = parser.json.textures ?? [];
      if (!textures.some(({ extensions = {} }) => "KHR_texture_basisu" in extensions)) return;
      const reader = await open();
      // It would keep the failure of files that didn't come, and never ask for them again.
      if (!reader.transcoderBinary) reader.transcoderPending = null;
      parser.options.ktx2Loader = reader;
    },
  });
}

/** A loader plugin that decodes the listed images straight to their smaller sizes. */
export function resizedCharacterTextures(sizes: DecodeSizes, onDecodeError: () => void) {
  return (parser: GLTFParser): GLTFLoaderPlugin => {
    const loadSource = parser.loadImageSource.bind(parser);
    parser.loadImageSource = (index, loader) => {
      const size = sizes.get(index);
      if (!size || loader !== parser.textureLoader) return loadSource(index, loader);
      const resizing = withSettingsOf(parser, new ImageBitmapLoader(parser.options.manager));
      resizing.setOptions({
        premultiplyAlpha: "none",
        resizeWidth: size[0],
        resizeHeight: size[1],
        resizeQuality: "high",
      });
      return loadSource(index, resizing).catch((error) => {
        onDecodeError();
        throw error;
      });
    };
    return { name: "TOLVANE_character_bitmap_resize" };
  };
}
