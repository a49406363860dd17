/** Sharing through the system's sheet, which takes files only from the app's cache directory. */
import { MIB } from "../../../lib/bytes.ts";
import { shellPlugin } from "../native-shell.ts";

const MAX_FILE_BYTES = 25 * MIB;

function base64Of(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => {
      const dataUrl = String(reader.result);
      resolve(dataUrl.slice(dataUrl.indexOf(",") + 1));
    };
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
}

/** The files stay in the cache: the receiving app may read them long after the sheet has gone. */
export async function shareThroughShell({ title, text, url, files }: ShareData = {}) {
  const uris: string[] = [];
  for (const file of files ?? []) {
    if (file.size > MAX_FILE_BYTES) throw new Error("文件超过分享大小限制");
    const base64 = await base64Of(file);
    const path = `share/${crypto.randomUUID()}-${file.name.replace(/[^\w.-]/g, "_")}`;
    uris.push((await shellPlugin("CacheFiles").write({ path, base64, makeFolders: true })).uri);
  }
  await shellPlugin("ShareSheet").present({
    title,
    text,
    url,
    ...(uris.length > 0 && { files: uris }),
  });
}

/** For a web view that has none of its own. */
export function installShareFunctions(navigator: Navigator, share: Navigator["share"]): void {
  const canShare = (data?: ShareData) => !data?.files?.some(({ size }) => size > MAX_FILE_BYTES);
  if (!navigator.share) Object.defineProperty(navigator, "share", { value: share });
  if (!navigator.canShare) Object.defineProperty(navigator, "canShare", { value: canShare });
}
