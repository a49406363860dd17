import type { Vector3 } from "three";
import type { Character } from "../../../../lib/game/character/character.ts";
import { OldestOutMap } from "../../../../lib/oldest-out-map.ts";
import type {
  ActionTicket,
  RoutineRequest,
  SessionOutcome,
  SessionPhase,
  SessionSnapshot,
  SessionStatus,
} from "../director-types.ts";
import type { Admission, RoutineRoom } from "../ports.ts";
import { type ActionSession, createSessionExecution } from "./session-records.ts";

/** Leisure ends a session every few seconds. */
const ENDED_SESSIONS_KEPT = 64;

export interface RegistryOptions {
  character: Pick<Character, "root" | "disposed">;
  room: Pick<RoutineRoom, "isCurrent">;
  /** Hears of each session once, when it has ended. */
  onTerminal(record: ActionSession): void;
}

export interface SessionOptions {
  manual?: boolean;
  prepared?: Admission | null;
  origin?: Vector3 | null;
  phase?: SessionPhase;
}

type MaybeSession = ActionSession | null | undefined;

/** Ids are never reused, so that a panel can't take a new director's session for an old one. */
let sessionsMade = 0;

export class ActionSessionRegistry {
  active: ActionSession | null = null;
  retired: { reason: string } | null = null;
  lastAdmission: ActionTicket | null = null;
  readonly #options: RegistryOptions;
  readonly #root: Character["root"];
  readonly #open = new Map<string, ActionSession>();
  readonly #ended = new OldestOutMap<string, ActionSession>(ENDED_SESSIONS_KEPT);

  constructor(options: RegistryOptions) {
    this.#options = options;
    this.#root = options.character.root;
  }

  ownerCurrent(): boolean {
    const { character, room } = this.#options;
    return !character.disposed && character.root === this.#root && room.isCurrent?.() !== false;
  }

  /** What a retired registry makes has ended already. */
  create(intent: RoutineRequest, options: SessionOptions = {}): ActionSession {
    const { manual = false, prepared = null, origin, phase = "queued" } = options;
    const sequence = ++sessionsMade;
    const sessionId = `action-${sequence}`;
    const key = intent.anchor?.key ?? intent.key;
    const targetKey = key == null ? null : String(key);
    const record: ActionSession = {
      sessionId,
      samplerId: sessionId,
      token: Object.freeze({ sequence, sessionId, id: intent.id, targetKey }),
      intent,
      manual,
      status: phase === "preparing" ? "preparing" : "accepted",
      phase,
      terminal: false,
      outcome: null,
      pendingOutcome: null,
      reason: null,
      blockKind: null,
      prepared,
      origin: origin?.clone() ?? null,
      departureReceipt: null,
      execution: createSessionExecution(),
    };
    this.#open.set(sessionId, record);
    if (this.retired) this.finish(record, "owner-retired", this.retired.reason);
    return record;
  }

  activate(record: ActionSession): void {
    this.active = record;
  }

  /** The first outcome stays. */
  finish(record: MaybeSession, kind: SessionOutcome["kind"], reason: string | null = null): void {
    if (!record || record.terminal) return;
    record.terminal = true;
    record.outcome = { kind, reason };
    record.status = kind;
    record.reason = reason;
    this.#open.delete(record.sessionId);
    this.#ended.set(record.sessionId, record);
    this.#options.onTerminal(record);
  }

  blocked(record: MaybeSession, kind: string, reason: string): void {
    this.phase(record, "blocked", "blocked");
    if (!record || record.terminal) return;
    record.blockKind = kind;
    record.reason = reason;
  }

  /** An ended session still has a phase: the resident holds its last pose. */
  phase(record: MaybeSession, phase: SessionPhase, status: SessionStatus = "executing"): void {
    if (!record) return;
    record.phase = phase;
    if (record.terminal) return;
    record.status = status;
    record.blockKind = null;
    record.reason = record.pendingOutcome?.reason ?? null;
  }

  retire(reason: string): void {
    if (this.retired) return;
    this.retired = { reason };
    for (const record of [...this.#open.values()]) this.finish(record, "owner-retired", reason);
  }

  ticket(record: MaybeSession, fields: Partial<ActionTicket> = {}): ActionTicket {
    this.lastAdmission = {
      accepted: true,
      reason: null,
      requestToken: record?.token ?? null,
      sessionId: record?.sessionId ?? null,
      ...fields,
    };
    return this.lastAdmission;
  }

  get(sessionId: string): ActionSession | undefined {
    return this.#open.get(sessionId) ?? this.#ended.get(sessionId);
  }

  /** Of the active session, unless another is named. */
  snapshot(named?: MaybeSession): SessionSnapshot | null {
    const record = named ?? this.active;
    if (!record) return null;
    const { sessionId, token, manual, phase, status, terminal, reason, blockKind } = record;
    return {
      sessionId,
      id: token.id,
      targetKey: token.targetKey,
      requestToken: token,
      manual,
      phase,
      status,
      terminal,
      outcome: record.outcome && { ...record.outcome },
      reason,
      blockKind,
    };
  }
}

export const createPresenceActionSessions = (options: RegistryOptions) =>
  new ActionSessionRegistry(options);
