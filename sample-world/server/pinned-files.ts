/** A deployment that delivers its optional files from the store, named by their digests. */
import { optionalAssetPolicy, pinOptionalAssets } from "../../build/optional-assets.ts";
import { findFile, networkFileResponse } from "./files.ts";

/** Answers for the policy and for the files that it enforces; nothing for any other request. */
export function pinnedFiles(folder: string): (request: Request) => Promise<Response | undefined> {
  const release = pinOptionalAssets([folder]);
  return async (request) => {
    const { pathname } = new URL(request.url);
    if (pathname.endsWith("/optional-asset-policy.json")) {
      return Response.json(optionalAssetPolicy(release, true));
    }
    const pinned = release.assets.find(({ sha256 }) => pathname.includes(`/sha256/${sha256}.`));
    const file = pinned && (await findFile([folder], pinned.path));
    return file && networkFileResponse(request, file.name, file.bytes);
  };
}
