/** Where a room's published navigation lets a person stand, a pet likely can too. */
import { type Box3, type Camera, type Object3D, Vector3 } from "three";
import { abortError } from "../../../../lib/abort.ts";
import type { PositionOptions } from "../../../room-model/placement/position-search.ts";
import { geometryRootOf, type RoomContext } from "../../../room-model/room-context.ts";
import { unnoticed } from "../../diagnostics/presence-tasks.ts";
import type { PublishedStartup, ReadyStartup } from "../../engines/roads.ts";
import type { PresenceContext } from "../../presence-context.ts";
import { sameStage } from "../../shown-stage.ts";
import { createPetPreparationYield } from "./pet-preparation-yield.ts";
import { distinctPoints, spreadPetSpawnCandidates } from "./pet-spawn-candidates.ts";

type Search = [root: Object3D, bounds: Box3, camera: Camera, options: PositionOptions];
export type FindPosition = (...search: Search) => Promise<Vector3 | null>;
type Context = PresenceContext & RoomContext;

interface Lease {
  startup: ReadyStartup;
  context: Context;
  bounds?: Box3;
  identity: unknown[];
}

const MAX_NODES = 900;
const MAX_NOMINATIONS = 16;
const AVOID_RADIUS = 0.9;

function identityOf({ room, metadata, result, navigationArtifact, geometryRoot }: Context) {
  const digests = [result?.model_url, result?.source_digest, metadata?.compactGeometry?.sha256];
  return [room, metadata, result, navigationArtifact, geometryRoot, ...digests];
}

function checkOwner({ signal, current }: PositionOptions): void {
  signal?.throwIfAborted();
  if (current?.() === false) throw abortError("Pet spawn owner changed");
}

function describesRoom(lease: Lease, live: Context, [root, bounds, camera]: Search): boolean {
  const { room, check } = lease.startup;
  const isCurrent = () => {
    check();
    return room.isCurrent?.();
  };
  return (
    sameStage(lease.context, live) &&
    live.root === root &&
    live.camera === camera &&
    identityOf(live).every((part, at) => part === lease.identity[at]) &&
    !live.movedInstances?.length &&
    room.geometryRoot === geometryRootOf(live) &&
    [live.bounds, lease.bounds].every((known) => known?.equals(bounds)) &&
    room.navigationArtifact?.status === "ready" &&
    unnoticed(isCurrent) === true
  );
}

/** Those near the middle and the camera first. */
function standingPoints({ room: { graph } }: ReadyStartup, [, bounds, camera, options]: Search) {
  if (!graph.endpointEvidence || !graph.nodes.length || graph.nodes.length > MAX_NODES) return null;
  const isAvoided = ({ x, z }: Vector3) =>
    options.avoidPoints?.some(
      ({ point, radius = AVOID_RADIUS }) => Math.hypot(point.x - x, point.z - z) < radius,
    );
  const centre = bounds.getCenter(new Vector3());
  const score = (point: Vector3) =>
    0.7 * point.distanceTo(centre) + 0.3 * point.distanceTo(camera.position);
  return distinctPoints(graph.nodes.map(({ point }) => point))
    .filter((point) => graph.endpointEvidence?.(point)?.standing && !isAvoided(point))
    .sort((a, b) => score(a) - score(b));
}

export type PublishedPetSpawn = ReturnType<typeof createPublishedPetSpawnCandidates>;

export function createPublishedPetSpawnCandidates({
  getContext,
  findPosition,
}: {
  getContext(): Context;
  findPosition: FindPosition;
}) {
  let lease: Lease | undefined;

  /** Null unless the bound start-up still describes the room that is shown. */
  function nominate(...search: Search): Vector3[] | null {
    checkOwner(search[3]);
    const points =
      lease && describesRoom(lease, getContext(), search) && standingPoints(lease.startup, search);
    checkOwner(search[3]);
    return points ? spreadPetSpawnCandidates(points, MAX_NOMINATIONS) : null;
  }

  const fallback: FindPosition = async (root, bounds, camera, options) => {
    checkOwner(options);
    const { asyncPreparation, now, current } = options;
    const pace = asyncPreparation && { yieldControl: createPetPreparationYield({ now, current }) };
    const point = await findPosition(root, bounds, camera, { ...pace, ...options });
    checkOwner(options);
    return point?.clone() ?? null;
  };

  async function candidates(...search: Search): Promise<Vector3[]> {
    const nominated = nominate(...search);
    if (nominated?.length) return nominated;
    const point = await fallback(...search);
    return point ? [point] : [];
  }

  return {
    bind(startup?: PublishedStartup): void {
      const context = { ...getContext() };
      const room = { context, bounds: context.bounds?.clone(), identity: identityOf(context) };
      lease = startup?.status === "ready" ? { startup, ...room } : undefined;
    },
    clear(): void {
      lease = undefined;
    },
    get active() {
      return lease !== undefined;
    },
    nominate,
    fallback,
    candidates,
    find: async (...search: Search) => (await candidates(...search)).at(0) ?? null,
  };
}
