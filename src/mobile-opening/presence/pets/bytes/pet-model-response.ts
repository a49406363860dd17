import { joinChunks, MIB, readChunks } from "../../../../lib/bytes.ts";
import { finiteOr } from "../../../../lib/numbers.ts";

/** Where the optional assets keep the pets' files. */
export const PET_RESOURCE_FOLDER = "marquil-roam/assets/pets/";

/** Of one model, and of all that are kept at a time. */
export const MAX_PET_MODEL_BYTES = 12 * MIB;

const OVER_BUDGET = "宠物资源超出运行预算";
const ERROR_DOCUMENTS = ["text/html", "application/json", "application/xhtml+xml"];

export const overBudget = () => new Error(OVER_BUDGET);
export const isOverBudget = (error: unknown) =>
  error instanceof Error && error.message === OVER_BUDGET;

async function refuse(response: Response, error: Error): Promise<never> {
  await response.body?.cancel().catch(() => {});
  throw error;
}

/** A host may answer a missing file with its home page, and call that a success. */
export async function rejectPetModelErrorPage(response: Response): Promise<void> {
  const [type] = (response.headers.get("content-type") ?? "").split(";");
  if (!ERROR_DOCUMENTS.includes(type.trim().toLowerCase())) return;
  const error = new Error("宠物资源返回了错误页面，请重试");
  await refuse(response, Object.assign(error, { code: "PET_MODEL_ERROR_DOCUMENT" }));
}

export interface PetModelProgress {
  loaded: number;
  /** 0 when the length is unknown. */
  total: number;
}

/** The body of a model's answer, of at most `maxBytes`. `onProgress` may throw to end the read. */
export async function readPetModelBody(
  response: Response,
  maxBytes: number,
  signal: AbortSignal,
  onProgress: (progress: PetModelProgress) => void = () => {},
): Promise<ArrayBuffer> {
  if (!response.ok) await refuse(response, new Error("宠物加载失败，请重试"));
  await rejectPetModelErrorPage(response);
  if (signal.aborted) await refuse(response, signal.reason);
  const total = Math.max(0, finiteOr(Number(response.headers.get("content-length")), 0));
  if (total > maxBytes) await refuse(response, overBudget());
  const count = (loaded: number) => {
    if (loaded > maxBytes) throw overBudget();
    onProgress({ loaded, total });
  };
  count(0);
  if (response.body) {
    const { chunks, length } = await readChunks(response.body, count, signal);
    return joinChunks(chunks, length).buffer;
  }
  const bytes = await response.arrayBuffer();
  signal.throwIfAborted();
  count(bytes.byteLength);
  return bytes;
}
