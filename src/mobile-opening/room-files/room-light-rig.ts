import { type Object3D, Vector3 } from "three";
import { transportUrl } from "../../distribution/deployment-config.ts";
import { isAbortError, type LinkedAbort, linkAbort } from "../../lib/abort.ts";
import { sendPageEvent } from "../../lib/page-events.ts";
import { sameItems } from "../../lib/same-items.ts";
import {
  bakedIndexRevision,
  bakedRevisionAsset,
  type RoomBakeExportIndex,
} from "./baked-revisions.ts";
import {
  type ExportedLightDirections,
  isRoomLightRig,
  type RoomLightRig,
  sampleExportedLightDirections,
} from "./exported-lights.ts";

export { sampleExportedLightDirections } from "./exported-lights.ts";

const READ_TIMEOUT_MS = 15_000;
const MAX_CHARACTERS = 2_000_000;
/** Metres from the feet to where a character's light is measured. */
const CHEST_HEIGHT = 1.15;

type RigStatus =
  "loading" | "no-results-url" | "not-exported" | "ready" | "cancelled" | "unavailable";

interface RigRecord {
  status: RigStatus;
  data: RoomLightRig | null;
  resultsUrl: string | undefined;
  lightingUrl: string | undefined;
  reading: LinkedAbort;
  disposed: boolean;
  requestRender: (() => void) | undefined;
}

/** World directions towards the lights; both are overwritten. */
export interface CharacterLightDirections {
  direction: Vector3;
  fillDirection: Vector3;
}

export interface RoomLightContext {
  root?: Object3D;
  room?: { source?: object; results_url?: string };
  lightingSample?: { from: string; to?: string; mix: number };
  lightingState?: string;
}

const records = new WeakMap<Object3D, RigRecord>();
const chest = new Vector3();

/**
 * Turns a character's key and fill light to where the room's own lights stand. Until the rig is
 * read, or without one, the directions stay as they are. Call it before each draw.
 */
export function syncRoomCharacterLighting(
  sample: CharacterLightDirections | null | undefined,
  context: RoomLightContext,
  actor: Object3D | null | undefined,
  { publish = true, requestRender }: { publish?: boolean; requestRender?: () => void } = {},
): void {
  const { root, lightingSample } = context;
  if (!root || !actor || !sample?.direction) return;
  const record = recordOf(root, indexUrl(context.room));
  if (requestRender) record.requestRender = requestRender;
  const from = lightingSample?.from ?? context.lightingState ?? "";
  const to = lightingSample?.to ?? from;
  const lights = record.data && lightsAt(record.data, root, actor, from, to, lightingSample?.mix);
  if (lights) {
    sample.direction.copy(lights.direction).transformDirection(root.matrixWorld);
    sample.fillDirection.copy(lights.fillDirection).transformDirection(root.matrixWorld);
  }
  if (publish) publishStatus(record, lights, sample);
}

/** From where each character's light came in the last draw, and when that was. */
const lit = new WeakMap<Object3D, CharacterLightDirections & { time: number }>();

/**
 * Lets a character's lights turn to where `sample` has them. Half-way between two lamps the other one becomes the
 * main light all at once, and the character's bright side would be its dark one from one picture to the next.
 */
export function turnCharacterLighting(
  { direction, fillDirection }: CharacterLightDirections,
  actor: Object3D,
  time = performance.now(),
): void {
  let last = lit.get(actor);
  if (!last) {
    last = { direction: direction.clone(), fillDirection: fillDirection.clone(), time };
    lit.set(actor, last);
  }
  // After a pause nothing is left to turn: the next draw may be the last one for long.
  const share = 1 - Math.exp(-0.008 * (time - last.time));
  direction.copy(last.direction.lerp(direction, share).normalize());
  fillDirection.copy(last.fillDirection.lerp(fillDirection, share).normalize());
  last.time = time;
}

function lightsAt(
  data: RoomLightRig,
  root: Object3D,
  actor: Object3D,
  from: string,
  to: string,
  mix = 0,
): ExportedLightDirections | null {
  actor.getWorldPosition(chest);
  chest.y += CHEST_HEIGHT;
  return sampleExportedLightDirections(data, from, to, mix, root.worldToLocal(chest));
}

/** Ends the room's rig; a read that still runs asks for no draw any more. */
export function disposeRoomCharacterLighting(root: Object3D | null | undefined): void {
  const record = root && records.get(root);
  if (!record) return;
  release(record);
  records.delete(root);
}

export function getRoomCharacterLightingDiagnostics(
  root: Object3D | null | undefined,
): Pick<RigRecord, "status" | "resultsUrl" | "lightingUrl"> | null {
  const record = root && records.get(root);
  if (!record) return null;
  const { status, resultsUrl, lightingUrl } = record;
  return { status, resultsUrl, lightingUrl };
}

function indexUrl(room: RoomLightContext["room"]): string | undefined {
  const source = (room?.source ?? {}) as { resultsUrl?: string; results_url?: string };
  return source.resultsUrl ?? source.results_url ?? room?.results_url;
}

function recordOf(root: Object3D, resultsUrl: string | undefined): RigRecord {
  const known = records.get(root);
  if (known && known.resultsUrl === resultsUrl) return known;
  if (known) release(known);
  const record: RigRecord = {
    status: "loading",
    data: null,
    resultsUrl,
    lightingUrl: undefined,
    reading: linkAbort(null, READ_TIMEOUT_MS),
    disposed: false,
    requestRender: undefined,
  };
  records.set(root, record);
  void load(record);
  return record;
}

function release(record: RigRecord): void {
  record.disposed = true;
  record.requestRender = undefined;
  record.reading.abort();
  record.reading.release();
}

async function load(record: RigRecord): Promise<void> {
  let status: RigStatus;
  try {
    status = await readRig(record);
  } catch (error) {
    status = isAbortError(error) ? "cancelled" : "unavailable";
  }
  record.reading.release();
  if (record.disposed) return;
  record.status = status;
  if (record.requestRender) record.requestRender();
  else window.dispatchEvent(new Event("resize"));
}

async function readRig(record: RigRecord): Promise<RigStatus> {
  const { resultsUrl, reading } = record;
  if (!resultsUrl) return "no-results-url";
  const index = (await readJson(resultsUrl, reading.signal)) as Partial<RoomBakeExportIndex> | null;
  const { status, url } = index?.lighting ?? {};
  if (status !== "available" || !url) return "not-exported";
  const revision = bakedIndexRevision(resultsUrl);
  if (revision && !bakedRevisionAsset(url, revision)) throw new Error("Light rig of another room");
  record.lightingUrl = new URL(url, resultsUrl).href;
  const rig = await readJson(record.lightingUrl, reading.signal);
  if (!isRoomLightRig(rig)) throw new Error("Unsupported light rig");
  record.data = rig;
  return "ready";
}

/** Revisions never change, so a cached copy of any age will do, unless it is the copy of a failure. */
function readJson(url: string, signal: AbortSignal): Promise<unknown> {
  return fetchJson(url, signal, "force-cache").catch(() => fetchJson(url, signal, "reload"));
}

async function fetchJson(url: string, signal: AbortSignal, cache: RequestCache): Promise<unknown> {
  const response = await fetch(transportUrl(url), { credentials: "omit", cache, signal });
  if (!response.ok) throw new Error(`Light rig unavailable: ${response.status}`);
  const text = await response.text();
  if (text.length > MAX_CHARACTERS) throw new Error("Light rig too large");
  return JSON.parse(text);
}

/** From what a viewport's status was last written. While the resident stands, no draw changes it. */
const told = new WeakMap<Element, unknown[]>();

/** What the source indicator last showed, by viewport element. */
const shown = new WeakMap<Element, string>();

function publishStatus(
  record: RigRecord,
  lights: ExportedLightDirections | null,
  sample: CharacterLightDirections,
): void {
  const viewport = document.getElementById("viewport");
  if (!viewport) return;
  const { resultsUrl, lightingUrl = "" } = record;
  const news = [
    ...[resultsUrl, lightingUrl, record.status, Boolean(record.data)],
    ...[lights?.keyName, lights?.from, lights?.to],
    ...[...sample.direction, ...sample.fillDirection],
  ];
  if (sameItems(news, told.get(viewport) ?? [])) return;
  told.set(viewport, news);
  const status = record.data && !lights ? "no-active-main-light" : record.status;
  const attributes = {
    presenceLightRigStatus: status,
    presenceLightMetadataUrl: lightingUrl,
    presenceLightDirectionSource: lights ? "room-exported-rig" : "room-probe-fallback",
    presenceLightKeyName: lights?.keyName ?? "",
    presenceLightKeyDirection: lights ? directionText(sample.direction) : "",
    presenceLightFillDirection: lights ? directionText(sample.fillDirection) : "",
    presenceLightRigStates: lights ? `${lights.from} -> ${lights.to}` : "",
  };
  for (const [name, value] of Object.entries(attributes)) {
    if (viewport.dataset[name] !== value) viewport.dataset[name] = value;
  }
  const { keyName, from, to } = lights ?? {};
  const signature = JSON.stringify([resultsUrl, status, lightingUrl, keyName, from, to]);
  if (shown.get(viewport) === signature) return;
  shown.set(viewport, signature);
  sendPageEvent("tolvane:room-key-light-change", undefined, { target: document });
}

const directionText = (direction: Vector3) =>
  direction
    .toArray()
    .map((component) => Number(component.toFixed(4)))
    .join();
