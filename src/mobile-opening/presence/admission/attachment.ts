/** A start-up's last stage: the candidate becomes the resident, and gets its room. */
import type { Object3D, Vector3 } from "three";
import { abortableDelay, isAbortError } from "../../../lib/abort.ts";
import type { LoadedCharacter } from "../../../lib/game/character-files/character-resources.ts";
import { yieldTask } from "../../../lib/yielding.ts";
import { isOwnedRoomSemanticsError } from "../../room-files/owned-room-semantics.ts";
import { PREPARATION_GEOMETRY_CHANGED } from "../../room-model/presence-preparation.ts";
import { type ResidentRoom, withoutAnchors } from "../../room-model/resident-room.ts";
import { beforeDraw } from "../host/frame.ts";
import { changed, type Host, sceneMinutes } from "../host/host.ts";
import { reportResourceMemory } from "../host/raw-prefetch.ts";
import { type Resident, rebuildPicker, replaceDirector } from "../host/resident.ts";
import { createResidentLight } from "../host/resident-light.ts";
import { messageOf, pageShown } from "../shown-stage.ts";
import { createPresenceFeedback } from "../taps/presence-feedback.ts";
import type { Candidate } from "./candidate.ts";
import { checkNavigation } from "./navigation.ts";
import type { StartupRun } from "./startup-run.ts";

/** Semantics that can't be read cost only the furniture; those of another room end the start-up. */
export async function confirmSemantics(run: StartupRun) {
  run.stage = "semantics";
  await run.semantics?.take(run.context).catch((error: unknown) => {
    run.check();
    if (isOwnedRoomSemanticsError(error)) throw error;
  });
  run.check();
  run.stage = "actor-setup";
}

/** A room in which the resident stands and gestures, and is refused every way. */
const stationaryRoom = (geometryRoot: Object3D, home: Vector3): ResidentRoom => ({
  geometryRoot,
  home: home.clone(),
  floorY: home.y,
  graph: { nodes: [], route: () => null },
  furniture: [],
  ...withoutAnchors(),
  hasBed: false,
  stationary: true,
});

const navigationOf = ({ road }: Host, room: ResidentRoom) =>
  road.places ? "placement" : (room.graph?.nodes.length ?? 0);

/** Has no wait in it, so that nobody sees half a resident. */
export function commit(run: StartupRun, candidate: Candidate, loaded: LoadedCharacter): Resident {
  const { host, context, choice, published } = run;
  const { status, options } = host;
  const { figure, motion, room, point } = candidate;
  const { root, scene, renderer, camera, loadGeneration } = context;
  // What a visitor's tap has selected must not replace the owner's word.
  const dataset = options.hostRole === "visitor" ? {} : undefined;
  const resident: Resident = {
    stage: { root, scene, renderer, camera, loadGeneration },
    choice,
    asset: Object.freeze({ modelSha256: loaded.modelSha256, modelUrl: loaded.modelUrl }),
    character: figure.character,
    figure,
    motion,
    light: createResidentLight(host, root, figure),
    feedback: createPresenceFeedback({ scene, viewport: options.viewport, dataset }),
    room,
    seatsFollow: Boolean(context.comesAlone && published?.status === "ready" && published.furnish),
    tapSequence: 0,
  };
  run.candidate = undefined;
  host.resident = resident;
  scene.add(figure.character.root, figure.shadow, figure.book);
  rebuildPicker(resident);
  replaceDirector(host, resident, room ?? stationaryRoom(root, point));

  status.set("presenceNavigation", room ? navigationOf(host, room) : "preparing");
  status.set("presence", "ready");
  status.set("presenceName", choice.name);
  status.set("presencePosition", point.toArray().join(","));
  status.set("presenceTextureSize", loaded.textureSize);
  status.set("presenceDetailTextureSize", 1024);
  status.set("presenceCast", choice.id);
  status.set("presenceColourMaps", candidate.colourMaps.join(","));
  reportResourceMemory(host);
  run.ready.open();
  beforeDraw(host);
  options.draw();
  return resident;
}

/** A floor that can't be built costs the resident its walks, and not its place in the room. */
async function builtRoom(run: StartupRun): Promise<ResidentRoom | undefined> {
  const result = await run.navigation?.room;
  try {
    return result?.();
  } catch (error) {
    const moved = isAbortError(error) && messageOf(error) === PREPARATION_GEOMETRY_CHANGED;
    const lost =
      run.signal.aborted || !run.currentNavigationOwner() || isOwnedRoomSemanticsError(error);
    if (moved || lost) throw error;
    console.warn("Presence uses in-place routine:", messageOf(error));
    return undefined;
  }
}

function bedStatus(room: ResidentRoom | undefined): string {
  if (!room) return "unknown";
  if (room.bed) return "supported";
  return room.hasBed ? "unconfigured" : "absent";
}

function reportFurniture({ status }: Host, room: ResidentRoom) {
  const anchors = Object.values(room.anchors).flat();
  status.set("presenceSeat", room.work?.key ?? "none");
  status.set("presenceActions", anchors.map(({ key, category }) => `${key}:${category}`).join(","));
}

const LOOK_AGAIN_MS = 250;

/** The furniture of the resident's day, where line or phone are too slow to bring it beforehand. */
async function furnishLate(run: StartupRun): Promise<void> {
  const { host, context, published } = run;
  const { signal } = run.navigationOwner;
  if (published?.status !== "ready" || !published.furnish) return;
  await context.whenResidentStands?.(signal);
  try {
    if (!(await published.furnish())) return;
  } catch (error) {
    if (pageShown()) throw error;
    // What was read for a page out of sight is dropped; the browser has kept the file.
    while (!pageShown()) await abortableDelay(LOOK_AGAIN_MS, signal);
    return furnishLate(run);
  }
  host.furnitureRevision++;
  host.status.json("presenceNavigationArtifact", published.room.navigationArtifact);
  host.status.set("presenceBed", bedStatus(published.room));
  reportFurniture(host, published.room);
  rebuildPicker(host.resident);
  host.menu.update();
  changed(host);
}

/** The pets wait for it on a thin line only. */
async function furnishBeforePets(run: StartupRun, resident: Resident) {
  // Without its furniture the resident strolls and stands.
  await furnishLate(run).catch(() => {});
  if (!resident.seatsFollow) return;
  resident.seatsFollow = false;
  await run.host.pets.sync({ retryFailed: false }).catch(() => {});
}

export async function completeNavigation(run: StartupRun, resident: Resident) {
  const { host } = run;
  const { status, engine } = host;
  run.stage = "navigation";
  // The resident has just been drawn, and the room may be revealed with it.
  await yieldTask();
  const built = await builtRoom(run);
  checkNavigation(run);
  const room = built ?? stationaryRoom(resident.stage.root, resident.character.root.position);
  resident.room = room;
  if (engine.prepareRoom) {
    await engine.prepareRoom(run, resident);
    checkNavigation(run);
  }

  status.set("presencePrepareMs", Math.round(performance.now() - (run.navigation?.startedAt ?? 0)));
  status.set("presenceNavigation", built ? navigationOf(host, built) : "stationary");
  status.set("presenceBed", bedStatus(built));
  reportFurniture(host, room);
  rebuildPicker(resident);
  if (!host.road.preparesTargets) replaceDirector(host, resident, room);
  resident.director?.setMinutes(sceneMinutes(host.options));
  host.loop.start();
  run.finished = true;
  engine.started?.(resident);
  void furnishBeforePets(run, resident);
}
