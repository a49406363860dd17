import { type ResourceReadOptions, readResource } from "../reads/share-client.ts";
import { ShareReadError } from "../reads/share-locator.ts";

/** Whether an answer came whole, but isn't the document that was asked for. */
function isWrongAnswer(error: unknown): boolean {
  if (!(error instanceof ShareReadError) || !error.stage) return true;
  return (error.cause as { name?: string } | undefined)?.name === "SyntaxError";
}

/**
 * One of the JSON documents of a baked room, as `accept` takes it. The browser may have kept a
 * hotel's sign-in page or a damaged copy, which every retry would meet again; so a wrong answer is
 * followed by a second request past the cache.
 */
export async function readRoomDocument<Document>(
  url: string,
  accept: (body: unknown) => Document,
  options: Omit<ResourceReadOptions, "type" | "business"> = {},
): Promise<Document> {
  const read = async (pastCache: boolean) =>
    accept(await readResource(url, { ...options, type: "json", business: false, pastCache }));
  try {
    return await read(false);
  } catch (error) {
    if (!isWrongAnswer(error)) throw error;
    return read(true);
  }
}
