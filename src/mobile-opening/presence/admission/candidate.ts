/** A start-up's middle stage: the actor is built, placed and warmed, all outside the scene. */

import type { Vector3 } from "three";
import { abortError } from "../../../lib/abort.ts";
import type { LoadedCharacter } from "../../../lib/game/character-files/character-resources.ts";
import {
  sampleCharacterLighting,
  writeCharacterLight,
} from "../../../lib/game/character-lighting.ts";
import { yieldPresenceFrame } from "../../../lib/game/presence-frame.ts";
import { yieldSeatPreparation, yieldTask } from "../../../lib/yielding.ts";
import { preparationBudget, runWithin } from "../../geometry/presence-geometry-runtime.ts";
import type { ResidentRoom } from "../../room-model/resident-room.ts";
import type { Motion } from "../engines/engine-parts.ts";
import { type Figure, figureSteps, SPAWN_YAW } from "../host/figure.ts";
import { lightingPosition } from "../host/host.ts";
import { warmPresenceActor } from "../resources/presence-warmup.ts";
import { navigateFrom } from "./navigation.ts";
import { preparedHumanForReveal, type StartupRun, take } from "./startup-run.ts";

/** Of work on the page's thread between two pauses. */
const SLICE_MS = 6;

export interface Candidate {
  readonly figure: Figure;
  readonly motion: Motion;
  readonly colourMaps: readonly string[];
  /** Admission may still move it. */
  point: Vector3;
  /** On the roads whose room is ready before the resident is shown. */
  room?: ResidentRoom;
}

/** Adds to `data-presence-startup`: what each stage cost. */
export type ReportStage = (name: string, value: unknown) => void;

function createStageReport({ host, currentOwner }: StartupRun): ReportStage {
  const record: Record<string, unknown> = { scope: "startup-stage-cpu-not-frame-fps" };
  return (name, value) => {
    if (!currentOwner()) return;
    record[name] = value;
    host.status.json("presenceStartup", record);
  };
}

async function nextFrame(run: StartupRun) {
  await yieldPresenceFrame(run.signal);
  run.check();
}

/** Tells what the steps take, without all that runs between them. */
function* timed<Result>(
  steps: Generator<void, Result>,
  tell: (ms: number) => void,
): Generator<void, Result> {
  for (let spentMs = 0; ; ) {
    const begun = performance.now();
    const step = steps.next();
    spentMs += performance.now() - begun;
    if (step.done) {
      tell(spentMs);
      return step.value;
    }
    yield;
  }
}

/** Nothing when the actor itself fits nowhere. */
export async function buildCandidate(
  run: StartupRun,
  loaded: LoadedCharacter,
  nominated: Vector3,
): Promise<Candidate | null> {
  const { engine, road, options, loading } = run.host;
  const report = createStageReport(run);
  const tell = (name: string, stage: string, wallMs: number) => {
    loading?.sample(stage, { wallMs });
    report(name, wallMs);
  };

  run.stage = "actor-setup";
  await nextFrame(run);
  const simple = engine.algorithm === "legacy";
  const steps = timed(figureSteps(loaded, simple), (ms) =>
    tell("actorMs", "actor-construction", ms),
  );
  const { signal, currentOwner: current } = run;
  const pace = { signal, current, budgetMs: SLICE_MS, yieldControl: yieldSeatPreparation };
  const figure = await runWithin(steps, preparationBudget(pace));
  const { character } = figure;
  run.candidate = { figure };
  await yieldTask();
  run.check();
  const motion = await engine.makeMotion(run, character, report);
  run.candidate.motion = motion;
  run.check();

  run.stage = "placement";
  const point = await engine.qualifySpawn(run, { character, motion }, nominated);
  run.check();
  if (!point) return null;
  const navigation = await navigateFrom(run, point, "qualified-placement-changed");
  const room = road.preparesTargets ? await take(run, navigation.room) : undefined;

  run.stage = "actor-setup";
  figure.standAt(point);
  character.root.rotation.y = SPAWN_YAW;
  character.animate(0.016, 0.016, "idle", 0, false);
  await nextFrame(run);
  writeCharacterLight(figure.light, sampleCharacterLighting(lightingPosition(options)));
  const begun = performance.now();
  const colourMaps = figure.dress();
  tell("materialMs", "material-setup", performance.now() - begun);
  await warm(run, figure, report);
  await nextFrame(run);
  return { figure, motion, colourMaps, point, room };
}

/** The pets parse their models meanwhile, and get the GPU once the resident stands. */
function overlapPets(run: StartupRun) {
  const { host, signal, token } = run;
  const ready = run.ready.opened.then(() => {
    run.check();
    if (!preparedHumanForReveal(host, run.context))
      throw abortError("Human reveal preparation failed");
  });
  ready.catch(() => {}); // the pets may not be waiting
  run.petsOverlap =
    host.pets.prepareDetached({ signal, current: run.currentOwner, ready }) !== undefined;
  if (run.petsOverlap) host.traceStartup("pet-cpu-overlap-start", { token });
}

function warm(run: StartupRun, { character, shadow, book }: Figure, report: ReportStage) {
  const { root, scene, renderer, camera, loadGeneration, ...context } = run.context;
  const { presencePreparing, renderCovered, renderFrame } = context;
  // In a room that is in sight already, a trial frame would be seen.
  const covered = presencePreparing && renderCovered?.() === true;
  if (covered && !context.comesAlone) overlapPets(run);
  return warmPresenceActor({
    root: character.root,
    extras: [shadow, book],
    renderer,
    camera,
    scene,
    signal: run.signal,
    current: run.currentOwner,
    ...(covered && { renderCovered, renderFrame }),
    async yieldControl(signal) {
      await yieldPresenceFrame(signal);
      await context.whenDrawable?.();
    },
    gpuObservation: { owner: root, epoch: loadGeneration },
    onStage(stage) {
      if (stage.phase === "prepared") run.host.loading?.sample("gpu-warmup", stage);
      report("gpu", stage);
    },
  });
}
