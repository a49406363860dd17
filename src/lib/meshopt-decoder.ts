import type { MeshoptDecoder } from "three/addons/libs/meshopt_decoder.module.js";

/** For a GLTF loader. Its code comes with the first model that is compressed so. */
export const meshoptDecoder = {
  supported: typeof WebAssembly === "object",
  async decodeGltfBufferAsync(...buffer) {
    const { MeshoptDecoder } = await import("three/addons/libs/meshopt_decoder.module.js");
    return MeshoptDecoder.decodeGltfBufferAsync(...buffer);
  },
} satisfies Partial<typeof MeshoptDecoder> as typeof MeshoptDecoder;
