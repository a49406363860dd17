import type { OpeningLoadState } from "../../lib/load-state.ts";
import type { RoomEntry } from "../feed/plaza-rooms.ts";
import type { DiceDraw, NearbyResult } from "./places/discovery-records.ts";
import type { DiceRequest, DiscoveryOptions } from "./places/location-discovery.ts";
import type { PlanetAudio, PlanetAudioOptions } from "./sound/planet-audio.ts";
import type { StyleSphere, StyleSphereOptions } from "./sphere/sphere-types.ts";

/** "all", one element id, or several. */
export type ElementSelection = string | readonly string[];

/** A room's id, or its index in the catalogue. */
export type RoomChoice = string | number;

export interface DiceSound {
  readonly state: string;
  /** The state once playing has begun or failed. */
  readonly ready: Promise<string>;
  readonly finished: Promise<string>;
  cancel(): void;
}

export interface HexPlazaOptions {
  /** Receives the panel, and gives it its size. */
  host: HTMLElement;
  /** Resolves to whether the room is shown; the signal aborts when the visitor turns back. */
  onEnter(
    room: RoomEntry,
    signal: AbortSignal,
    onProgress: (state: OpeningLoadState) => void,
  ): Promise<boolean>;
  /** The back button was used, before the plaza closes. */
  onReturn?(): void;
  onModeChange?(active: boolean): void;
  onFilterChange?(selection: ElementSelection): void;
  onDice?(): DiceSound | null | void;
  /** Without it the dice picks among the loaded rooms. */
  onDiceRoll?(request: DiceRequest): Promise<DiceDraw>;
  onNearby?(request: DiscoveryOptions): Promise<NearbyResult>;
  onNearbyPerson?(userId: string): void;
  onDistanceSettings?(): void;
  rankRooms?(rooms: RoomEntry[]): RoomEntry[];
  sphereFactory?(options: StyleSphereOptions): StyleSphere;
  audioFactory?(options: PlanetAudioOptions): PlanetAudio;
  audioEnabled?(): boolean;
  /** The planet's covers then come before its music. */
  isThinLine?(): boolean;
  /** 0 to 1. */
  getAudioVolume?(): number;
}

/** "gallery" when no sphere can be drawn. */
export type StartupEntryDetail = { mode: "fold" | "planet" | "gallery"; animated: boolean };

export interface StartupHooks {
  /** What lies under the start's art may be revealed. */
  onReady?(detail: StartupEntryDetail): void;
  onComplete?(detail: StartupEntryDetail): void;
}

export interface HexPlaza {
  /** The plaza is open and covers the room. */
  readonly active: boolean;
  /** A room is being entered. */
  readonly busy: boolean;
  /** The visitor's hand or dice moves the rooms; a new list would end that. */
  readonly moving: boolean;
  setRooms(rooms: readonly RoomEntry[]): void;
  /** Calls `onFilterChange` with what was accepted. `far` stays on the planet. */
  setFilter(selection: ElementSelection, far?: boolean): void;
  refreshText(): void;
  /** Lets the plaza show through while the visitor zooms out; 0 closes it again. */
  preview(progress: number, room?: RoomChoice): void;
  /** False with fewer than two rooms, and when it is open already. */
  open(room?: RoomChoice, options?: { planet?: boolean }): boolean;
  /** Zooms the open plaza out to the planet. */
  overview(): void;
  cancelEntry(): void;
  close(): void;
  pause(): void;
  /** Lays out the rooms that the start's art shows, behind it. */
  prepareStartup(): boolean;
  enterFromStartup(hooks?: StartupHooks): boolean;
  /** Makes in short steps what the planet needs before it is opened, as far as its rooms are known. */
  prepareSphere(): Promise<void>;
  /** Whether the plaza is on the planet now. */
  preparePlanet(): boolean;
  openPlanet(options?: { animate?: boolean }): boolean;
  /** Reopens the list of people nearby that was left for a profile. */
  restoreNearbyProfileReturn(): boolean;
  /** Retires all that was measured or drawn for the last account. */
  clearNearbyProfileReturn(): void;
  destroy(): void;
}
