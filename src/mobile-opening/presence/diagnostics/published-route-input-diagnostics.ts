import { Matrix4, type Object3D, Quaternion, Vector3 } from "three";
import type { RoomWalker } from "../../room-model/resident-room.ts";
import type { PlacementOccupant } from "../../room-model/room-context.ts";
import type { PetRevealStatus } from "../pets/room-pets.ts";
import { keepLast, unnoticed } from "./presence-tasks.ts";

const BACKGROUND_INTERVAL_MS = 250;
const MAX_ROWS = 32;
const MAX_ANCESTORS = 64;
const KNOWN_MESSAGE =
  /^pet-placement-((occupancy|profile|position|reservation)-unavailable|owner-retired|pending)$/;
const KNOWN_NAME = /^(Abort|Type|Range)?Error$/;

export interface RouteInputOptions {
  enabled?: boolean;
  viewport: { dataset: DOMStringMap };
  datasetKey?: string;
  getCharacter(): RoomWalker | undefined;
  getPetStatus(): Partial<PetRevealStatus> & { active?: boolean };
  now?(): number;
}

export interface RouteInputDiagnostics {
  /** The same provider, whose calls are noted. */
  wrap<Rows>(read: () => Rows): () => Rows;
  /** Notes the calls made within `callback` under this tap. */
  run<Result>(kind: string, sequence: number | undefined, callback: () => Result): Result;
  reset(): void;
}

const number = (value: unknown) =>
  value == null ? null : Number.isFinite(value) ? (value as number) : "invalid";
const flag = (value: unknown) => (typeof value === "boolean" ? value : null);
const vector = (point?: Partial<Vector3> | null) =>
  point ? [point.x, point.y, point.z].map(number) : null;

function occupantsOf(rows: unknown) {
  if (!Array.isArray(rows))
    return { kind: rows === null ? "null" : typeof rows, count: null, rows: [] };
  const kept: (Partial<PlacementOccupant & { reserved: unknown }> | null)[] = rows.slice(
    0,
    MAX_ROWS,
  );
  return {
    kind: "array",
    count: rows.length,
    truncated: rows.length - kept.length,
    rows: kept.map((row, index) => ({
      index,
      position: vector(row?.position),
      vector3: row?.position?.isVector3 === true,
      radius: number(row?.radius),
      minY: number(row?.minY),
      maxY: number(row?.maxY),
      reserved: flag(row?.reserved),
    })),
  };
}

function categoryOf(error: unknown): string {
  const { message = "", name = "" } = (error ?? {}) as Partial<Error>;
  if (KNOWN_MESSAGE.test(message)) return message;
  return KNOWN_NAME.test(name) ? name : "other-thrown-value";
}

/** Computed aside, so that observing leaves the actor's own matrices as they are. */
function worldOf(node: Object3D | null): Matrix4 {
  if (!node) return new Matrix4();
  if (!node.matrixWorldAutoUpdate) return node.matrixWorld.clone();
  const { position, quaternion, scale } = node;
  const local = node.matrixAutoUpdate
    ? new Matrix4().compose(position, quaternion, scale)
    : node.matrix;
  return worldOf(node.parent).multiply(local);
}

function frameOf(root: Object3D) {
  let depth = 0;
  for (let node: Object3D | null = root; node; node = node.parent)
    if (++depth > MAX_ANCESTORS) return { frameStatus: "ancestry-unavailable" };
  const [rotation, scale] = [new Quaternion(), new Vector3()];
  worldOf(root).decompose(new Vector3(), rotation, scale);
  const identity = new Matrix4().elements;
  return {
    frameStatus: "computed-read-only",
    parentWorldIdentity: worldOf(root.parent).elements.every(
      (element, index) => Math.abs(element - identity[index]) <= 1e-8,
    ),
    worldScale: vector(scale),
    worldUp: vector(new Vector3(0, 1, 0).applyQuaternion(rotation)),
  };
}

function actorOf(actor: RoomWalker | undefined) {
  if (!actor) return { present: false };
  const { root, height, disposed } = actor;
  return {
    present: true,
    height: number(height),
    disposed,
    rootPresent: true,
    position: vector(root.position),
    quaternion: root.quaternion.toArray().map(number),
    parentPresent: root.parent !== null,
    ...frameOf(root),
  };
}

const petsOf = (pets: ReturnType<RouteInputOptions["getPetStatus"]>) => ({
  requestedCount: pets.requestedIds?.length ?? null,
  selectedCount: pets.selectedIds?.length ?? null,
  ready: flag(pets.ready),
  active: flag(pets.active),
  errorPresent: Boolean(pets.error),
});

const SNAPSHOT_FAILED = { snapshotError: true };

const UNOBSERVED: RouteInputDiagnostics = {
  wrap: (read) => read,
  run: (_kind, _sequence, callback) => callback(),
  reset() {},
};

/** Shows on the page whom a published room was told to walk around, and for which tap. */
export function createPublishedRouteInputDiagnostics({
  enabled = false,
  viewport,
  datasetKey = "presenceRouteInputs",
  getCharacter,
  getPetStatus,
  now = () => performance.now(),
}: RouteInputOptions): RouteInputDiagnostics {
  if (!enabled) return UNOBSERVED;
  const manual: { call: number }[] = [];
  const recent: { call: number }[] = [];
  let providerCalls = 0;
  let lastBackgroundAt = -Infinity;
  let scope: { scope: string; tapSequence: number | null } | undefined;

  function publish() {
    const samples = [...manual, ...recent].sort((a, b) => a.call - b.call);
    viewport.dataset[datasetKey] = JSON.stringify({ version: 1, providerCalls, samples });
  }

  function record(outcome: () => object) {
    const call = ++providerCalls;
    const at = now();
    if (!scope && at - lastBackgroundAt < BACKGROUND_INTERVAL_MS) return;
    const sample = {
      call,
      at,
      ...(scope ?? { scope: "background-provider", tapSequence: null }),
      ...outcome(),
      actor: unnoticed(() => actorOf(getCharacter())) ?? SNAPSHOT_FAILED,
      pets: unnoticed(() => petsOf(getPetStatus())) ?? SNAPSHOT_FAILED,
    };
    if (scope) return void keepLast(manual, sample, 16);
    lastBackgroundAt = at;
    keepLast(recent, sample, 8);
    publish();
  }

  return {
    wrap: (read) => () => {
      try {
        const rows = read();
        unnoticed(() => record(() => ({ outcome: "return", occupants: occupantsOf(rows) })));
        return rows;
      } catch (error) {
        unnoticed(() => record(() => ({ outcome: "throw", errorCategory: categoryOf(error) })));
        throw error;
      }
    },
    run(kind, sequence, callback) {
      const outer = scope;
      scope = {
        scope: kind === "ground-dispatch" ? kind : "manual-dispatch",
        tapSequence: Number.isSafeInteger(sequence) ? (sequence as number) : null,
      };
      try {
        return callback();
      } finally {
        scope = outer;
        unnoticed(publish);
      }
    },
    reset() {
      manual.length = recent.length = providerCalls = 0;
      lastBackgroundAt = -Infinity;
      delete viewport.dataset[datasetKey];
    },
  };
}
