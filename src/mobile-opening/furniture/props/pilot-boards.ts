/** Private records on a room's boards. No surface of any room qualifies as one yet. */
import { isRecord } from "../../../lib/strict-records.ts";
import { displayError } from "../../../localization/display-errors.ts";
import type { BoardScope } from "../furniture-context.ts";
import type { FurnitureAction } from "../world/furniture-action.ts";
import {
  codePoints,
  createGuardedRecord,
  parseStored,
  type RecordLocks,
  type RecordStorage,
} from "./guarded-record.ts";

const FIELDS = ["environment", "accountId", "ownerId", "roomId", "revision", "boardId"] as const;
const NOBODY = /^(anonymous|null|guest|undefined)$/i;
const MAX_LENGTH = 1_400_000;
const MAX_TEXT = 180;

type UncheckedScope = Partial<Record<keyof BoardScope, unknown>> | undefined;

export interface BoardRecord {
  version: 1;
  scope: string;
  kind: "graffiti" | "guestbook";
  content: unknown;
  at: number;
}

const isKind = (kind: unknown) => kind === "graffiti" || kind === "guestbook";
const isText = (value: unknown): value is string =>
  typeof value === "string" && value.trim() !== "";
const isShortText = (value: unknown) => typeof value === "string" && codePoints(value) <= MAX_TEXT;

/** The scope as a key; nothing for an incomplete or anonymous one. */
export function boardScope(scope: UncheckedScope): string | undefined {
  const values = FIELDS.map((field) => scope?.[field]);
  if (!values.every(isText)) return undefined;
  const [, account, owner] = values;
  if ([account, owner].some((id) => NOBODY.test(id.trim()))) return undefined;
  return values.map(encodeURIComponent).join(":");
}

/** Equal for two scopes exactly when each field has the same type and value. */
export const boardIdentityStamp = (scope: UncheckedScope): string =>
  JSON.stringify(FIELDS.map((field) => [field, typeof scope?.[field], scope?.[field] ?? null]));

function readBoardRecord(raw: string, scope: string): BoardRecord {
  const value = parseStored(raw, MAX_LENGTH, "本机记录无法读取，原记录已保留");
  const record = isRecord(value) ? value : {};
  const isOurs = record.version === 1 && record.scope === scope;
  if (!isOurs || !isKind(record.kind) || !Number.isFinite(record.at)) {
    throw displayError("本机记录范围不符，原记录已保留");
  }
  if (record.kind === "guestbook" && !isShortText(record.content))
    throw displayError("本机文字无法读取");
  return value as BoardRecord;
}

/** Load before the first save: a record that this store hasn't seen counts as another page's. */
export function createBoardRecordStore(options: {
  storage: RecordStorage | undefined;
  locks: RecordLocks | undefined;
  scope: UncheckedScope;
}) {
  const { storage, locks } = options;
  const scope = boardScope(options.scope);
  if (!scope) throw displayError("完整身份范围未就绪");
  const key = `marquil-private-board-v1:${scope}`;
  const failures = {
    noLock: "此浏览器暂不支持安全保存",
    changed: "另一页更新了记录，请保留内容后重开",
    readBack: "保存回读失败，请保留内容重试",
  };
  const stored = storage && createGuardedRecord({ storage, locks, key, failures });
  let accepted: BoardRecord | undefined;
  const snapshot = () => structuredClone(accepted);

  function usable() {
    if (!stored) throw displayError("本机存储不可用");
    return stored;
  }

  return {
    key,
    snapshot,
    load() {
      accepted = undefined;
      const raw = usable().read();
      if (raw !== null) accepted = readBoardRecord(raw, scope);
      return snapshot();
    },
    async save(kind: string, content: unknown, { isCurrent = (): boolean => true } = {}) {
      if (!isKind(kind)) throw displayError("未知记录类型");
      if (kind === "guestbook" && !(isText(content) && isShortText(content))) {
        throw displayError("请写下1–180字");
      }
      const record: BoardRecord = {
        version: 1,
        scope,
        kind,
        content: structuredClone(content),
        at: Date.now(),
      };
      if (!(await usable().write(record, isCurrent))) return false;
      accepted = record;
      return structuredClone(record);
    },
  };
}

export const getPilotBoardActions = (): FurnitureAction[] => [];

export function createPilotBoardProp(): never {
  throw displayError("仅支持经验证的原房间板面，不创建新家具");
}
