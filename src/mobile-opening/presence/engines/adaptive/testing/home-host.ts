/** The adaptive engine in a generated home, wired by the host's own code; only page and GPU are pretended. */
import { readFile } from "node:fs/promises";
import { type PerspectiveCamera, Scene, Vector3, type WebGLRenderer } from "three";
import { vi } from "vitest";
import { openSamplePerson } from "../../../../../../sample-world/testing/sample-person.ts";
import type { LoadedCharacter } from "../../../../../lib/game/character-files/character-resources.ts";
import { CATEGORY } from "../../../../body/furniture-categories.ts";
import { preparePotSoil } from "../../../../body/plant-care/pot-soil.ts";
import { CAN_FILE } from "../../../../body/plant-care/watering/can-model.ts";
import type { OddHome } from "../../../../legacy-human/testing/homes/home.ts";
import { preparePresenceRoom } from "../../../../room-model/presence-room.ts";
import type { ResidentRoom } from "../../../../room-model/resident-room.ts";
import type { PlacementOccupant } from "../../../../room-model/room-context.ts";
import { buildOptions } from "../../../admission/navigation.ts";
import type { StartupRun } from "../../../admission/startup-run.ts";
import { createPresenceFreeActivity } from "../../../commands/presence-free-activity.ts";
import { figureSteps, SPAWN_YAW } from "../../../host/figure.ts";
import { animate } from "../../../host/frame.ts";
import type { Host } from "../../../host/host.ts";
import { type Resident, replaceDirector } from "../../../host/resident.ts";
import { createPresenceStatus } from "../../../host/status.ts";
import { roadFor } from "../../roads.ts";
import { createAdaptiveEngine } from "../adaptive-door.ts";
import { type AdaptiveResident, adaptiveResident } from "../adaptive-resident.ts";
import { createPageClock } from "./page-clock.ts";

export const FRAME = 1 / 30;

/** Stands for the page until `vi.unstubAllGlobals`. Chance is the caller's. */
export function openPage() {
  const clock = createPageClock();
  const fetchCan = async () => new Response(await readFile(`public/${CAN_FILE}`));
  const globals = { ...clock.globals, document: { visibilityState: "visible" }, fetch: fetchCan };
  for (const [name, value] of Object.entries(globals)) vi.stubGlobal(name, value);
  const chance = vi.spyOn(Math, "random");
  function close() {
    chance.mockRestore();
    vi.unstubAllGlobals();
  }
  return { clock, chance, close };
}

export type Page = ReturnType<typeof openPage>;

const GPU = { isContextLost: () => false, getExtension: () => null };
const RENDERER = {
  domElement: new EventTarget(),
  getContext: () => GPU,
  initTexture() {},
  compile: () => new Set(),
} as unknown as WebGLRenderer;

const FOLDER = "https://models.example/rooms/";

function createContext({ root, bounds, document }: OddHome) {
  const result = {
    model_url: `${FOLDER}scene.glb`,
    manifest_url: `${FOLDER}manifest.json`,
    ...(document && { objects_url: `${FOLDER}objects.json` }),
  };
  const camera = { position: new Vector3(4, 4, 4) } as PerspectiveCamera;
  const scene = new Scene().add(root);
  return { root, bounds, result, camera, scene, renderer: RENDERER, loadGeneration: 1 };
}

function occupantsOf(host: Host | undefined): PlacementOccupant[] {
  if (!host?.resident) return [];
  const position = host.resident.character.root.position.clone();
  const { y: minY } = position;
  const { goal } = host.engine.readers;
  return [{ kind: "human", position, radius: 0.22, minY, maxY: minY + 1.7, goal }];
}

function createHost(context: ReturnType<typeof createContext>, other: Host | undefined) {
  const viewport = { dataset: { loadState: "ready", sceneMinutes: "840" } };
  const quiet = () => {};
  const options = {
    viewport,
    getContext: () => context,
    hostRole: other && "visitor",
    getHumanPlacementOccupants: () => occupantsOf(other),
    draw: quiet,
  };
  const getHost = () => host;
  const host = {
    options,
    life: new AbortController(),
    road: roadFor({ humanAlgorithm: "adaptive" } as never),
    engine: createAdaptiveEngine(getHost),
    status: createPresenceStatus(viewport as never),
    reducedMotion: { matches: false },
    freeActivity: createPresenceFreeActivity({
      getCharacter: () => host.resident?.character,
      getDirector: () => host.resident?.director,
    }),
    dance: { state: null, tick: (_dt: number, _time: number, tick: () => unknown) => tick() },
    catalogue: { cancel: quiet, forRoutine: () => null },
    pets: { active: false, update: quiet },
    speech: { say: quiet, announce: quiet },
    menu: { update: quiet },
    loop: { start: quiet },
    ground: { cancel: quiet },
    statistics: { count: () => false },
    time: 0,
    furnitureRevision: 0,
  } as unknown as Host;
  return host;
}

async function createFigure() {
  const steps = figureSteps((await openSamplePerson()) as unknown as LoadedCharacter, false);
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

/** Finds place and room for its first resident; those who follow get the same. */
export function createHomeHost(home: OddHome, { clock }: Page) {
  const context = createContext(home);
  let found: { point: Vector3; room: ResidentRoom } | undefined;

  async function findPlace(run: StartupRun, resident: Pick<Resident, "character" | "motion">) {
    const { engine, road } = run.host;
    const nominated = await road.findSpawn(run, run.signal);
    const point = nominated && (await engine.qualifySpawn(run, resident, nominated));
    if (!point) return undefined;
    const reader = async () => home.document;
    const options = { ...buildOptions(run), reader, useWorker: false };
    const room = await preparePresenceRoom(context, point, options);
    // On the page the furniture's dots wait for this.
    const plants = room.furniture.filter(({ category }) => category === CATEGORY.plant);
    for (const { nodes } of plants) await preparePotSoil(nodes, run.signal, async () => {});
    return { point, room };
  }

  /** Beside `owner`, an invited visitor. */
  async function moveIn(owner?: { host: Host }) {
    const host = createHost(context, owner?.host);
    const { engine, life } = host;
    const { signal } = life;
    const current = () => true;
    const run = {
      ...{ host, context, signal, navigationOwner: { signal }, check() {} },
      ...{ currentOwner: current, currentNavigationOwner: current },
    } as unknown as StartupRun;
    const figure = await createFigure();
    const { character } = figure;
    const motion = await engine.makeMotion(run, character, () => {});
    const place = (!owner && found) || (await findPlace(run, { character, motion }));
    if (!place) return undefined;
    if (!owner) found = place;
    const { point, room } = place;
    figure.standAt(point);
    character.root.rotation.y = SPAWN_YAW;
    character.animate(0.016, 0.016, "idle", 0, false);
    context.scene.add(character.root);
    const resident = { stage: context, character, figure, motion, room, tapSequence: 0 };
    host.resident = resident as unknown as AdaptiveResident;
    if (owner) owner.host.options.getHumanPlacementOccupants = () => occupantsOf(host);
    await engine.prepareRoom?.(run, host.resident);
    replaceDirector(host, host.resident, room);

    return {
      host,
      room,
      character,
      at: character.root.position,
      director: adaptiveResident(host)!.director!,
      frame: () =>
        clock.run(`frame, ${host.resident?.frame?.phase}`, () => {
          animate(host, FRAME, 1000 * host.time);
          context.scene.updateMatrixWorld();
        }),
      leave() {
        life.abort();
        engine.dispose();
        host.resident?.director?.dispose();
        host.resident?.actionContext?.dispose();
        figure.dispose();
      },
    };
  }

  return { moveIn };
}

export type HomeResident = NonNullable<
  Awaited<ReturnType<ReturnType<typeof createHomeHost>["moveIn"]>>
>;
