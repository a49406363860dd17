import type { Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import type { CharacterChoice } from "../../feed/room-cast.ts";
import type { RequestToken } from "../../room-model/action-request.ts";
import type { ResidentRoom } from "../../room-model/resident-room.ts";
import type { ManualFurnitureRequest } from "../commands/presence-furniture-state.ts";
import type { ActionContext, Director, Motion, ResidentFrame } from "../engines/engine-parts.ts";
import type { Stage } from "../shown-stage.ts";
import type { PresenceFeedback } from "../taps/presence-feedback.ts";
import { createPresencePicker } from "../taps/presence-interaction.ts";
import type { Figure } from "./figure.ts";
import type { Host } from "./host.ts";
import type { ResidentLight } from "./resident-light.ts";

/** A walk that a tap began, and whose end is still to be told. */
export interface TapObservation {
  sequence: number;
  token: RequestToken | null | undefined;
  target: Vector3;
}

/** What an engine makes for each resident. */
interface EngineParts {
  motion: Motion;
  director: Director;
  actionContext: ActionContext;
}

/** Somebody who stands in a room. */
export interface Resident<Parts extends EngineParts = EngineParts> {
  readonly stage: Stage & { root: NonNullable<Stage["root"]> };
  readonly choice: CharacterChoice;
  readonly asset: Readonly<{ modelSha256: string; modelUrl: string }>;
  readonly character: Character;
  readonly figure: Figure;
  readonly motion: Parts["motion"];
  readonly light: ResidentLight;
  readonly feedback: PresenceFeedback;

  /** These two are missing while the room's floor is still being prepared. */
  room?: ResidentRoom;
  picker?: ReturnType<typeof createPresencePicker>;
  director?: Parts["director"];
  actionContext?: Parts["actionContext"];
  /** On a thin line its seats come now, and the pets after them. */
  seatsFollow: boolean;

  /** What the director said of the last frame. */
  frame?: ResidentFrame;
  /** The visitor's furniture command. Forgetting it never moves the resident. */
  manual?: ManualFurnitureRequest;
  tapSequence: number;
  observation?: TapObservation;
  /** The visitor's furniture command as the last tap left it. */
  tapped?: ManualFurnitureRequest;
  /** Where it stood in the last frame that sounded. */
  soundPosition?: Vector3;
}

/** A picker knows the anchors that its room had when it was made. */
export function rebuildPicker(resident: Resident | undefined) {
  if (resident?.room) resident.picker = createPresencePicker(resident.stage.root, resident.room);
}

export function replaceDirector(host: Host, resident: Resident, room: ResidentRoom) {
  resident.director?.cancelMicroActions("director-replaced");
  host.catalogue.cancel();
  resident.actionContext?.dispose();
  resident.director?.dispose();
  Object.assign(resident, host.engine.makeDirector(resident, room));
  host.furnitureRevision++;
}

export function disposeResident(resident: Resident) {
  resident.director?.dispose();
  resident.actionContext?.dispose();
  resident.motion.dispose?.();
  resident.feedback.dispose();
  resident.figure.dispose();
  resident.light.dispose();
}
