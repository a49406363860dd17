/** What a host asks of whichever engine moves its resident. The engine is fixed for the host's life. */
import type { Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import type { FurnitureAction } from "../../body/furniture-categories.ts";
import type { FurnitureCommand, PreparedRequestStatus } from "../../room-model/action-request.ts";
import type { ResidentRoom } from "../../room-model/resident-room.ts";
import type { ReportStage } from "../admission/candidate.ts";
import type { StartupRun } from "../admission/startup-run.ts";
import type { Resident } from "../host/resident.ts";
import type { ResidentContext } from "../presence-operations.ts";
import type {
  ActionContext,
  Director,
  HumanFurnitureRuntime,
  Motion,
  ResidentFrame,
} from "./engine-parts.ts";

/** A resident whose room is prepared. */
export type Settled<Who extends Resident = Resident> = Who &
  Required<Pick<Who, "room" | "director">>;

export const isSettled = <Who extends Resident>(
  resident: Who | undefined,
): resident is Settled<Who> => resident?.room !== undefined && resident.director !== undefined;

export interface Engine {
  readonly algorithm: ResidentContext["humanAlgorithm"];
  readonly evidence: ResidentContext["humanEvidence"];
  /** Moves the resident in the director's place while it is busy. */
  readonly bed: HumanFurnitureRuntime;

  // The start-up
  makeMotion(run: StartupRun, character: Character, report: ReportStage): Promise<Motion>;
  /** Where this very body stands, given the point that the room alone suggested. */
  qualifySpawn(
    run: StartupRun,
    body: Pick<Resident, "character" | "motion">,
    nominated: Vector3,
  ): Promise<Vector3 | null>;
  makeDirector(
    resident: Resident,
    room: ResidentRoom,
  ): { director: Director; actionContext: ActionContext };
  prepareRoom?(run: StartupRun, resident: Resident): Promise<void>;
  started?(resident: Resident): void;

  // A frame
  /** Before anything, the pets included, asks the room's geometry. */
  beginFrame?(): void;
  beforeTick?(): void;
  afterTick(dt: number, frame: ResidentFrame): void;
  /** Every second or two, for those who watch the page at work. */
  report?(): void;

  // Furniture
  /** With `wait`, a command that has to be prepared answers when that is over. */
  command(resident: Settled, command: FurnitureCommand, wait: boolean): boolean | Promise<boolean>;
  /** Answers by itself where a command that was never admitted is all there is to release. */
  releasePreparation?(resident: Resident): "nothing-held" | "released" | "refused" | undefined;
  leaveFurniture(director: Director): boolean;
  /** Without an answer, the action context is asked. */
  peek?(id: FurnitureAction, key: string): PreparedRequestStatus | undefined;
  readers: Pick<
    ResidentContext,
    | "furnitureState"
    | "atFurniture"
    | "canPrepareFurniture"
    | "furniturePreflight"
    | "furnitureRegistryKey"
    | "furnitureDisplayAvailability"
  > &
    Partial<ResidentContext>;

  // Interrupts
  /** Ends the preparation of the visitor's command. */
  cancelPreparation(reason: string): void;
  /** Ends that of the engine's own target too. */
  cancelTargets(): void;
  interruptProbe?(): void;
  reaching?(): boolean;
  cancelReach?(reason: string): void;
  clearWatering?(reason: string): void;
  /** The resident is about to go. */
  reset(): void;
  dispose(): void;
}
