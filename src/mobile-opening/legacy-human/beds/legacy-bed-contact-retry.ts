// Not built yet: lifting a lying body that touches its bed. The motion is passed through.
import type { Character } from "../../../lib/game/character/character.ts";
import type { ResidentRoom } from "../../room-model/resident-room.ts";
import type { ActionAnchor, ActionRequest } from "../action-request.ts";
import type { LegacyHumanMotion } from "../motion/motion-types.ts";
import type { PointRoom } from "../point-room-port.ts";

export interface BedContactRetryOptions {
  character: Character;
  room: ResidentRoom;
  motion: LegacyHumanMotion;
  current?(): boolean;
  resolveRoom?(anchor: ActionAnchor, id: string): PointRoom | null;
}

export interface BedContactRetry {
  motion: LegacyHumanMotion;
  diagnostics: object;
  finish(state: { anchor: ActionAnchor | null; current: ActionRequest | null }): void;
}

export function createLegacyBedContactRetry({ motion }: BedContactRetryOptions): BedContactRetry {
  return { motion, diagnostics: {}, finish() {} };
}
