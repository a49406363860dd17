/** From a catalogue id to a pet that stands in the room. Until then the earlier one lives on. */
import { type AnimationClip, AnimationMixer, type Object3D } from "three";
import { decodeFile } from "../../../../optional-assets/optional-file.ts";
import { abortError, isAbortError } from "../../../abort.ts";
import { MIB } from "../../../bytes.ts";
import { yieldToTimers } from "../../../yielding.ts";
import { prepareCharacterNeutralBounds } from "../../character-files/character-neutral-bounds.ts";
import type { EndLoadingStage, LoadingStageDetail } from "../../loading-stage-diagnostics.ts";
import { emptyPetState, type PetChoice } from "../catalog/pet-catalog.ts";
import { motionsForPet } from "../catalog/pet-motions.ts";
import { createPetFocusFrame } from "../model/pet-bounds.ts";
import {
  applyPetCoat,
  disposePet,
  dressPet,
  parsePetModel,
  renewOutlines,
} from "../model/pet-model.ts";
import { findMotionRoot, refreshWorld } from "../model/root-tracks.ts";
import { candidateFootprint } from "../model/turn-envelope.ts";
import { petFailure, petLocalError } from "../pet-errors.ts";
import { readPetFile } from "../pet-file.ts";
import {
  checkSpawnOwner,
  confirmSpawn,
  createSpawnSearch,
  type PetSelectionOwner,
  searchSpawn,
  spawnAdmission,
} from "../spawn/spawn-search.ts";
import { checkContact, type Stance } from "../spawn/stances.ts";
import type { ActorState, LoadedPet, PetBehavior, PetState } from "./actor-state.ts";
import { cancelMotion, cancelTravel, release } from "./cancel.ts";
import { play } from "./clips.ts";
import { placeModel } from "./frame.ts";
import { isNativeCat, petBodyScale, petLocomotion } from "./locomotion.ts";
import { assetUrl, recoveryOf } from "./pet-files.ts";

const MAX_MODEL_BYTES = 12 * MIB;
const REQUIRED_CLIPS = ["idle", "walk", "run"];
const UNCALIBRATED = { profile: null, reason: "native-footprint-calibration-disabled" };

interface Selection {
  readonly pet: ActorState;
  readonly choice: PetChoice;
  readonly owner: PetSelectionOwner;
  readonly started: number;
  endStage?: EndLoadingStage;
  /** The file that is being read, which a retry can ask for again. */
  reading: string | null;
}

/** A parsed model that isn't in the scene yet. */
type Candidate = Pick<LoadedPet, "root" | "mixer" | "clips" | "baseBytes" | "dispose">;

const noRoom = () => petLocalError("附近没有足够的落脚空间，请走到开阔处再试");

function checkCurrent({ owner }: Selection): void {
  if (!owner.current()) throw abortError();
}

/** Lets touches and frames have their turn between two long steps. */
async function pause(selection: Selection): Promise<void> {
  await yieldToTimers();
  checkCurrent(selection);
}

/** Ends the open stage as ready. */
function beginStage(selection: Selection, stage: string, detail?: LoadingStageDetail): void {
  selection.endStage?.();
  selection.endStage = selection.pet.stages?.begin(stage, detail);
}

async function readFile<T>(
  selection: Selection,
  path: string,
  read: (url: string, signal: AbortSignal) => Promise<T>,
): Promise<T> {
  selection.reading = assetUrl(selection.pet, path);
  const result = await read(selection.reading, selection.owner.signal);
  selection.reading = null;
  return result;
}

const layCoat = (selection: Selection, root: Object3D, coat: string) =>
  readFile(selection, coat, (url, signal) => applyPetCoat(root, url, signal));

async function swapCoat(selection: Selection, actor: LoadedPet, coat: string): Promise<void> {
  const { pet, choice, started } = selection;
  pet.stages?.reuse("resource-cache", "coat-reuse");
  beginStage(selection, "actor-materials");
  const coatBytes = await layCoat(selection, actor.root, coat);
  if (pet.actor === actor) renewOutlines(actor.root);
  selection.endStage?.();
  checkCurrent(selection);
  pet.state.selectedId = choice.id;
  pet.state.pendingId = null;
  pet.state.loadMs = performance.now() - started;
  pet.state.bytes = actor.baseBytes + coatBytes;
}

const fetchModel = (url: string, signal: AbortSignal) =>
  readPetFile(url, signal, "宠物加载失败，请重试");

async function readCandidate(selection: Selection): Promise<Candidate> {
  const { readModelBytes } = selection.pet.options;
  beginStage(selection, "raw-wait", { source: readModelBytes ? "provider" : "fetch" });
  const bytes = await readFile(selection, selection.choice.url, readModelBytes ?? fetchModel);
  const baseBytes = bytes.byteLength;
  selection.endStage?.("ready", { bytes: baseBytes });
  if (baseBytes > MAX_MODEL_BYTES) throw petLocalError("宠物资源超出运行预算");
  await pause(selection);

  beginStage(selection, "parse", { source: "model", bytes: baseBytes });
  const url = assetUrl(selection.pet, selection.choice.url);
  const { scene: root, animations } = await decodeFile(url, () => parsePetModel(bytes));
  selection.endStage?.();
  const mixer = new AnimationMixer(root);
  const clips = new Map<string, AnimationClip>(animations.map((clip) => [clip.name, clip]));
  const dispose = () => {
    mixer.stopAllAction().uncacheRoot(root);
    disposePet(root);
  };
  return { root, mixer, clips, baseBytes, dispose };
}

async function dressCandidate(selection: Selection, { root, clips, baseBytes }: Candidate) {
  const { coat, embeddedCoat } = selection.choice;
  if (!REQUIRED_CLIPS.every((name) => clips.has(name))) throw petLocalError("宠物动作资源不完整");
  beginStage(selection, "actor-materials");
  const coatBytes = coat && !embeddedCoat ? await layCoat(selection, root, coat) : 0;
  checkCurrent(selection);
  return { bytes: baseBytes + coatBytes, triangles: dressPet(root, selection.pet.uniforms) };
}

async function warmUp(
  selection: Selection,
  { root, mixer, clips }: Candidate,
  { point, yaw }: Stance,
): Promise<void> {
  const { pet, owner } = selection;
  if (!pet.options.prepareCandidate) return;
  beginStage(selection, "gpu-warmup");
  const [position, rotation] = [root.position.clone(), root.quaternion.clone()];
  root.position.copy(point);
  root.rotation.set(0, yaw, 0);
  mixer.clipAction(clips.get("idle")!).play();
  mixer.update(0);
  refreshWorld(root);
  await pet.options.prepareCandidate(root, owner);
  selection.endStage?.();
  if (!owner.current()) throw abortError("宠物预热已取消");
  mixer.stopAllAction();
  root.position.copy(position);
  root.quaternion.copy(rotation);
}

async function placeCandidate(selection: Selection, candidate: Candidate) {
  const { pet, choice, owner } = selection;
  const { options } = pet;
  beginStage(selection, "spawn-contact");
  const size = petBodyScale(choice);
  const { profile, reason } = options.nativeFootprintCalibration
    ? candidateFootprint(candidate.root, candidate.clips, size, choice.motionLibrary)
    : UNCALIBRATED;
  await pause(selection);
  const search = createSpawnSearch({
    contact: (x, z, y, yaw, turn) => pet.nativeContact(x, z, y, yaw, size, profile, turn),
    size,
    hasProfile: profile !== null,
    options,
    owner,
  });
  const inPlace = () =>
    checkContact(search, pet.position, pet.heading) === null
      ? null
      : { point: pet.position.clone(), yaw: pet.heading };
  const found = pet.actor ? inPlace() : await searchSpawn(search, pet.anchor().clone());
  if (!found) throw noRoom();
  selection.endStage?.();
  await warmUp(selection, candidate, found);
  const stance = await confirmSpawn(search, found);
  if (!stance) throw noRoom();
  return {
    stance,
    footprintProfile: profile,
    footprintReason: reason,
    spawnAdmission: spawnAdmission(search),
  };
}

function commit(
  selection: Selection,
  actor: LoadedPet,
  { point, yaw }: Stance,
  size: Pick<PetState, "bytes" | "triangles">,
): void {
  const { pet: state, choice, started } = selection;
  release(state);
  const pet = Object.assign(state, { actor });
  pet.scene.add(actor.root);
  pet.position.copy(point);
  pet.heading = pet.desiredHeading = yaw;
  pet.motionElapsed = pet.clock = pet.steerTime = pet.distance = 0;
  placeModel(pet);
  const poses = (["sit", "rest"] as const).filter((pose) => actor.clips.has(pose));
  const behaviors: PetBehavior[] = ["auto", "follow", "run", "stay", ...poses];
  const loadMs = performance.now() - started;
  pet.state = { ...emptyPetState(), selectedId: choice.id, loadMs, ...size, behaviors };
  play(pet, "idle");
}

async function loadPet(selection: Selection): Promise<void> {
  const { pet, choice, owner } = selection;
  const candidate = await readCandidate(selection);
  try {
    await pause(selection);
    // Else the first frame would skin each vertex, only to sort the pet and its outline.
    const { signal } = owner;
    await prepareCharacterNeutralBounds(candidate.root, { signal, yieldControl: yieldToTimers });
    const size = await dressCandidate(selection, candidate);
    await pause(selection);
    const { stance, ...footing } = await placeCandidate(selection, candidate);
    checkSpawnOwner(owner);
    beginStage(selection, "actor-commit");
    const { root } = candidate;
    const actor: LoadedPet = {
      ...candidate,
      ...footing,
      ...petLocomotion(choice, root.userData.petLocomotion),
      choice,
      motions: motionsForPet(choice.id),
      packs: new Map(),
      motionRoot: findMotionRoot(root),
      focusFrame: createPetFocusFrame(root),
    };
    commit(selection, actor, stance, size);
    selection.endStage?.();
  } finally {
    if (pet.actor?.root !== candidate.root) candidate.dispose();
  }
}

function fail(
  { pet, choice, owner: { current }, reading, endStage }: Selection,
  error: unknown,
): void {
  endStage?.(isAbortError(error) || !current() ? "cancelled" : "failed");
  if (!current()) return;
  Object.assign(pet.state, petFailure(error, "宠物暂未加载"), { pendingId: null });
  pet.selectionRecovery = recoveryOf(reading, { current, retry: () => select(pet, choice.id) });
}

/** Rejects only for an unknown id; the state tells of all other failures. Null clears the actor. */
export async function select(pet: ActorState, id: string | null): Promise<void> {
  const choice = pet.choices.find((each) => each.id === id);
  if (id && !choice) throw petLocalError("宠物尚未准备好");
  if (pet.disposed) return;
  pet.selectionRecovery = null;
  cancelTravel(pet);
  cancelMotion(pet);
  pet.controller?.abort();
  pet.controller = new AbortController();
  if (!choice) {
    release(pet);
    pet.state = emptyPetState();
    return;
  }
  pet.state.pendingId = id;
  pet.state.error = undefined;
  const {
    actor,
    controller: { signal },
  } = pet;
  const owner = { signal, current: () => !signal.aborted };
  const selection: Selection = { pet, choice, owner, started: performance.now(), reading: null };
  try {
    const keepsModel = actor && isNativeCat(actor.choice) && isNativeCat(choice);
    await (keepsModel && choice.coat
      ? swapCoat(selection, actor, choice.coat)
      : loadPet(selection));
  } catch (error) {
    fail(selection, error);
  }
}
