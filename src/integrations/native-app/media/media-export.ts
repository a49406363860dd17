/**
 * Saving to the phone's album. No code may ask for it directly: a trusted page posts a request with
 * a permit, which the account product's authority must accept.
 */

import { MIB } from "../../../lib/bytes.ts";
import { matching } from "../../../lib/record-forms.ts";
import type { Answer, MediaFile } from "../shell-plugins.ts";
import { trustedRoamPhotoSource } from "./trusted-senders.ts";

type MediaKind = "photo" | "video";
type Outcome = { status: "saved" | "cancelled" } | { status: "error"; message: string };
type Save = (file: MediaFile) => Promise<Answer>;

export interface MediaSaveAuthority {
  consume(
    permit: unknown,
    source: Window,
    kind: MediaKind,
    requestId: string,
  ): { current(): boolean } | null | undefined;
}

declare global {
  interface Window {
    __MARQUIL_MEDIA_SAVE_AUTHORITY__?: MediaSaveAuthority;
  }
}

/** All that differs between photos and videos. */
interface Medium {
  kind: MediaKind;
  maxDataUrl: number;
  /** The file name's ending for each type. */
  endings: Record<string, string>;
  busy: Outcome;
  invalid: Outcome;
  /** By the shell's error code. */
  failures: Map<unknown, Outcome>;
  failed: Outcome;
}

const error = (message: string): Outcome => ({ status: "error", message });

const PHOTO: Medium = {
  kind: "photo",
  maxDataUrl: 16 * MIB + "data:image/jpeg;base64,".length,
  endings: { "image/jpeg": "jpg" },
  busy: error("正在保存上一张照片，请稍候"),
  invalid: error("照片数据无效或超过保存大小限制"),
  failures: new Map([
    ["CANCELLED", { status: "cancelled" }],
    [
      "PHOTO_PERMISSION_DENIED",
      error("未获得相册写入权限，照片仍在应用图库；请在系统设置中允许后重试"),
    ],
  ]),
  failed: error("照片未能保存到系统相册，请检查可用空间后重试"),
};

const VIDEO: Medium = {
  kind: "video",
  maxDataUrl: 4 * Math.ceil((25 * MIB) / 3) + 32,
  endings: { "video/mp4": "mp4", "video/webm": "webm" },
  busy: error("上一段视频仍在保存，请稍后查看系统相册"),
  invalid: error("视频数据无效或过大，原视频仍在应用图库"),
  failures: new Map([
    [
      "VIDEO_PERMISSION_DENIED",
      error("未获得相册写入权限，请在系统设置中允许后重试；原视频仍在应用图库"),
    ],
    ["VIDEO_FORMAT_UNSUPPORTED", error("这段视频无法写入相册，请重新录制；原视频仍在应用图库")],
  ]),
  failed: error("视频保存失败，请检查设备可用空间后重试；原视频仍在应用图库"),
};

const SIGNED_OUT = error("登录状态已变化，请重新登录后保存");
const REMEMBERED_REQUESTS = 64;
const isRequestId = matching(/^[A-Za-z0-9-]{1,64}$/);
const FILE_NAME = /^marquil-roam-[\w-]{1,80}\.(\w+)$/;
/** One character class: a pattern of groups overflows the stack on a long video. */
const DATA_URL = /^data:(\w+\/\w+);base64,[A-Za-z0-9+/]+={0,2}$/;

export const mediaSaveAuthority = (host: Window) => host.__MARQUIL_MEDIA_SAVE_AUTHORITY__;

export function rejectDirectMediaSave(_input?: unknown): Promise<never> {
  const refusal = new Error("请从照片或视频保存入口操作");
  return Promise.reject(Object.assign(refusal, { code: "MEDIA_SAVE_ENTRY_REQUIRED" }));
}

function fileOf({ fileName, dataUrl }: Answer, medium: Medium, types: readonly string[]) {
  if (typeof fileName !== "string" || typeof dataUrl !== "string") return null;
  const ending = FILE_NAME.exec(fileName)?.[1];
  const type = ending && dataUrl.length <= medium.maxDataUrl && DATA_URL.exec(dataUrl)?.[1];
  return type && types.includes(type) && medium.endings[type] === ending
    ? { fileName, dataUrl }
    : null;
}

/** Gives true once for each id of a window. */
function createRequestMemory() {
  const seen = new WeakMap<Window, string[]>();
  return (sender: Window, id: string): boolean => {
    const ids = seen.get(sender) ?? [];
    if (ids.includes(id)) return false;
    seen.set(sender, [...ids, id].slice(-REMEMBERED_REQUESTS));
    return true;
  };
}

async function outcomeOf(save: Save, file: MediaFile, medium: Medium): Promise<Outcome> {
  try {
    return (await save(file))?.saved === true ? { status: "saved" } : medium.failed;
  } catch (failure) {
    return medium.failures.get(Object(failure).code) ?? medium.failed;
  }
}

function bindExport(host: Window, medium: Medium, types: readonly string[], save: Save) {
  const lifetime = new AbortController();
  const isNew = createRequestMemory();
  let busy = false;

  async function serve(request: Answer, sender: Window, id: string): Promise<Outcome | null> {
    if (busy) return medium.busy;
    const file = fileOf(request, medium, types);
    if (!file) return medium.invalid;
    const permission = mediaSaveAuthority(host)?.consume(request.permit, sender, medium.kind, id);
    if (!permission) return SIGNED_OUT;
    busy = true;
    const outcome = await outcomeOf(save, file, medium);
    busy = false;
    return permission.current() ? outcome : null;
  }

  async function hear(event: MessageEvent): Promise<void> {
    const { source, type, requestId } = event.data ?? {};
    if (source !== "marquil-roam" || type !== `${medium.kind}-save`) return;
    const sender = event.source as Window;
    const isTrusted = () => !lifetime.signal.aborted && trustedRoamPhotoSource(event, host);
    if (!isRequestId(requestId) || !isTrusted() || !isNew(sender, requestId)) return;
    const outcome = await serve(event.data, sender, requestId);
    if (!outcome || !isTrusted()) return;
    const answer = { source: "marquil-native-media", type: `${type}-result`, requestId };
    try {
      sender.postMessage({ ...answer, ...outcome }, host.location.origin);
    } catch {
      // The sender has gone.
    }
  }

  host.addEventListener("message", hear, { signal: lifetime.signal });
  return () => lifetime.abort();
}

export const bindNativePhotoExport = (options: { window: Window; savePhoto: Save }) =>
  bindExport(options.window, PHOTO, ["image/jpeg"], options.savePhoto);

export const bindNativeVideoExport = (options: {
  window: Window;
  saveVideo: Save;
  mimeTypes?: readonly string[];
}) => bindExport(options.window, VIDEO, options.mimeTypes ?? ["video/mp4"], options.saveVideo);
