/** One animated frame, and what is brought up to date before each draw. */
import { type Camera, Vector3 } from "three";
import type { Director } from "../engines/engine-parts.ts";
import { animates, type Host, lightingPosition, sceneMinutes, visible } from "./host.ts";
import { pause, releaseLightRig } from "./interrupts.ts";
import type { Resident } from "./resident.ts";
import { followTap } from "./tap-reports.ts";

/** `dt` in seconds, `now` in milliseconds of the frame clock. */
export function animate(host: Host, dt: number, now: number) {
  if (!animates(host)) return pause(host);
  const { options, resident } = host;
  const begun = performance.now();
  host.time += dt;
  host.engine.beginFrame?.();
  host.freeActivity.update();
  const cue = options.getPetDanceCue ? options.getPetDanceCue() : host.dancing?.petCue;
  host.pets.update(dt, lightingPosition(options), cue);
  if (resident?.director) live(host, resident, resident.director, dt);
  const asked = performance.now();
  options.draw();
  const ended = performance.now();
  if (host.statistics.count(now, ended - begun, ended - asked)) report(host);
}

const jsonOf = (value: object | null | undefined) => (value ? JSON.stringify(value) : "null");

function live(host: Host, resident: Resident, director: Director, dt: number) {
  const { options, status, engine, dance, time } = host;
  const { bed } = engine;
  director.setAmbient(options.getContext().ambient);
  director.setMinutes(sceneMinutes(options));
  engine.beforeTick?.();
  const tick = () => (bed.busy && bed.tick(dt, time)) || director.tick(dt, time);
  const frame = dance.tick(dt, time, tick);
  resident.frame = frame;
  if (frame.id !== "plant" || bed.busy)
    resident.motion.cancelPlantWatering?.("actor-action-changed");
  if (!("dancing" in frame)) bed.observe(dt, frame);
  engine.afterTick(dt, frame);
  sound(host, resident);
  status.keep("presenceDance", jsonOf(dance.state));
  status.keep("presenceDanceFailure", jsonOf(dance.failure));
  status.keep("presenceRoutine", director.activity);
  const waiting = host.freeActivity.pending ? "pending" : "off";
  status.keep("presenceFreeActivity", director.freeActivity ? "active" : waiting);
  status.keep("presenceAnimating", "true");
  followTap(status, resident, director, frame);
  resident.figure.follow(resident.frame);
}

function sound({ options, reducedMotion }: Host, resident: Resident) {
  const { position } = resident.character.root;
  const before = (resident.soundPosition ??= position.clone());
  const moved = Math.hypot(position.x - before.x, position.z - before.z);
  before.copy(position);
  if (reducedMotion.matches) return options.onSoundFrame?.({ human: null });
  const surface = () =>
    resident.room?.footstepSurfaceAt?.(position.x, position.z, position.y) ?? "wood";
  const doing = resident.frame?.soundFrame ?? resident.motion.soundFrame;
  options.onSoundFrame?.({ ...doing, moved, surface });
}

function report(host: Host) {
  const { status, loop, loading, engine } = host;
  const position = host.resident?.character.root.position.toArray() ?? [];
  status.set("presenceActorPosition", position.map((metres) => metres.toFixed(3)).join(","));
  status.set("presenceTargetFps", loop.targetFps);
  if (loading) engine.report?.();
}

/** What the frame loop paces itself by. A dance keeps time with its music, at any setting. */
export const frameTier = ({ reducedMotion, dance, engine, pets, resident }: Host) => ({
  reduced: reducedMotion.matches && !dance.state && !engine.reaching?.(),
  sleeping: !pets.active && resident?.frame?.sleeping === true,
});

/** Metres. A close view of somebody stands further back. */
const LENS_CLEARANCE = 1;
const head = new Vector3();

/** Seen from right behind, a head would hide the furniture that is looked at. */
function isBeforeLens({ character }: Resident, camera: Camera): boolean {
  character.bones.Head?.getWorldPosition(head);
  return character.bones.Head !== undefined && head.distanceTo(camera.position) < LENS_CLEARANCE;
}

export function beforeDraw(host: Host) {
  const { options, resident } = host;
  const context = options.getContext();
  if (context.root !== host.lightRigRoot) {
    releaseLightRig(host);
    host.lightRigRoot = context.root;
  }
  host.menu.update();
  host.loop.start();
  if (resident && context.camera) {
    const { root } = resident.character;
    root.visible = !(context.furnitureBusy && isBeforeLens(resident, context.camera));
    const shown = root.visible && visible(host);
    host.speech.positionCue(context.camera, shown);
    const reduced = host.reducedMotion.matches;
    resident.feedback.update(host.time, context.camera, { visible: shown, reduced });
    resident.light.update(context, host.dancing?.stage);
  }
  host.pets.beforeDraw(lightingPosition(options));
}
