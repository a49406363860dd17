/** What the catalogue of a resident's actions asks of either engine. */
import type { Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import type { CapturedMotion } from "../../../lib/game/motion/captured-motion.ts";
import type { MotionDefinition } from "../../../lib/game/motion/motion-definition.ts";
import type { ActionAnchor, ActionRequest } from "../../room-model/action-request.ts";

export interface CatalogueDirector {
  readonly activity: string;
  /** Stands for the command in force. */
  readonly actionRequest: unknown;
  readonly commandRevision?: number;
  readonly navigationOrigin?: Vector3;
  readonly freeActivity: boolean;
  command(request: ActionRequest & { preparedOnly?: boolean }): boolean;
  commandInPlace(id: string, label?: string): boolean;
  startFreeActivity(): boolean;
  stopFreeActivity?(): void;
  cancelMicroActions?(reason: string): void;
}

export interface ContactCandidate {
  /** The purpose. */
  id: string;
  status: string;
  preparable?: boolean;
  /** `deskSurface` is null at a seat without a desk. */
  anchor?: { deskSurface?: unknown } | null;
  request: ActionRequest;
}

export interface CandidateQuery {
  from: Vector3;
  includeStanding: boolean;
  limitPerKind: number;
  readyOnly: boolean;
  includePreparing: boolean;
  purpose?: string;
  discoveryOnly?: boolean;
}

type Admission = { status: string; anchor?: ActionAnchor | null } | null | undefined;

export interface CatalogueActionContext {
  snapshot(query: CandidateQuery): { contactCandidates: readonly ContactCandidate[] };
  cancelPreparation?(options: { pendingOnly: boolean }): void;
  resolveRequest?(request: ActionRequest, from: Vector3): Admission;
  prepareRequest?(request: ActionRequest, from: Vector3): Promise<Admission>;
  prepareNearestRequest?(request: ActionRequest, from: Vector3): Promise<Admission>;
}

export interface PresenceHumanActionsOptions {
  catalog: readonly MotionDefinition[];
  load(url: string): Promise<CapturedMotion>;
  assetsBaseUrl: string;
  getCharacter(): Character | null | undefined;
  getDirector(): CatalogueDirector | null | undefined;
  active(): boolean;
  getActionContext?(): CatalogueActionContext | null | undefined;
  /** Prepares the furniture and commands the resident; true when it accepted. */
  runEnvironmentRequest?(request: ActionRequest): boolean | Promise<boolean>;
  changed?(): void;
  onCancelPreparation?(): void;
}

/** One thing that the visitor has asked for, until anything else is asked. */
export interface ManualCommand {
  director: CatalogueDirector;
  /** Still the last thing asked, of the same resident and director, in a host that may act. */
  current(): boolean;
}
