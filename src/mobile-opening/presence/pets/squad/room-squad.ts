/** From a loaded room to a squad that is ready for its pets. */
import type { Mesh, Object3D, Vector3 } from "three";
import { isAbortError } from "../../../../lib/abort.ts";
import type { PetChoice } from "../../../../lib/game/pets/catalog/pet-catalog.ts";
import { type PetPoint, segmentGap } from "../../../../lib/game/pets/ground/ground-step.ts";
import { createPetSquad, petCatalog } from "../../../../lib/game/pets/pet-runtime.ts";
import { displayError } from "../../../../localization/display-errors.ts";
import { STANDING_LIFT } from "../../../body/standing.ts";
import {
  architectureMeshes,
  findArchitectureFloor,
} from "../../../geometry/presence-geometry-runtime.ts";
import { openingAssets } from "../../../room-files/opening-assets.ts";
import { collectFurniture } from "../../../room-model/room-furniture.ts";
import { readRoomSemantics } from "../../../room-model/room-semantics.ts";
import { unnoticed } from "../../diagnostics/presence-tasks.ts";
import type { PresenceContext } from "../../presence-context.ts";
import { roamUrl } from "../../roam-assets.ts";
import { messageOf } from "../../shown-stage.ts";
import { type Attachment, type Controller, isDeferred, type PetLoad } from "../controller.ts";
import type { Owned } from "../pet-records.ts";
import { isPlaceable, type PlaceableContext } from "../placement/room-snapshot.ts";
import { keepOffLens, prepareCandidate, readModelBytes, sampleLighting } from "./actor-hooks.ts";
import { prepareRoomHabitat } from "./room-habitat.ts";
import { createSpawnHooks } from "./spawn-hooks.ts";

export const castPet = ({ room }: PresenceContext, id: string) =>
  room?.companions?.pets.find(({ runtime_key }) => runtime_key === id);

const namedByAuthor = (context: PresenceContext): PetChoice[] =>
  petCatalog.map((choice) => ({
    ...choice,
    name: castPet(context, choice.id)?.name ?? choice.name,
  }));

async function findSpawn(
  pets: Controller,
  { root, bounds, camera }: PlaceableContext,
  { signal, current }: Owned,
) {
  const options = { signal, current, asyncPreparation: true, avoidPoints: [] };
  return pets.publishedSpawn.find(root, bounds, camera, options);
}

/** In an unmarked or huge building the search takes the lowest ground for the floor: that of the garden. */
const isFloorKnown = (root: Object3D) => Boolean(unnoticed(() => architectureMeshes(root).length));

/** Where the search knows no place, pets may still find one around the resident. */
function onFloor(
  { options }: Controller,
  root: Object3D,
  architecture: readonly Mesh[],
  found: Vector3 | null,
): Vector3 | undefined {
  if (found && isFloorKnown(root)) return found;
  const place = options.getHuman() ?? found;
  return place?.clone().setY(findArchitectureFloor(root, architecture).y + STANDING_LIFT);
}

/** Without the room's catalogue its pieces are still told apart, but have no categories. */
async function readFurniture(
  { dataset }: Controller,
  context: PlaceableContext,
  signal: AbortSignal,
) {
  const semantics = await readRoomSemantics(context, signal, { reader: openingAssets.read }).catch(
    (error: unknown) => {
      if (isAbortError(error)) throw error;
      dataset.petFurnitureError = messageOf(error);
      return [];
    },
  );
  return collectFurniture(context.root, semantics);
}

function reportSurfaces({ dataset, options }: Controller, error?: unknown): void {
  if (error === undefined) delete dataset.petSurfacePrepareError;
  else dataset.petSurfacePrepareError = messageOf(error);
  options.onChange();
}

/** Metres. A cat sits down beside the resident on a sofa or a bed, but not in it. */
const BODY_ROOM = 0.3;

/** Nothing when the load has lost the room on the way. */
export async function createRoomSquad(
  pets: Controller,
  load: PetLoad,
): Promise<Pick<Attachment, "squad" | "batch"> | undefined> {
  const { context, signal } = load;
  const choices = namedByAuthor(context);
  pets.choices = choices;
  const taken = await pets.placement.take(load);
  if (!load.current() || !isPlaceable(context) || !context.scene) return undefined;
  const { root, bounds, scene } = context;
  const architecture = architectureMeshes(root, { allowOverlap: true, orUnmarked: true });
  if (!architecture.length) throw displayError("当前空间没有可验证的宠物落脚点");
  const found = taken ? taken.point : await findSpawn(pets, context, load);
  const spawn = onFloor(pets, root, architecture, found);
  if (!spawn) throw displayError("当前空间没有足够的宠物活动位置");
  const furniture = load.current() && (await readFurniture(pets, context, signal));
  if (!furniture || !load.current()) return undefined;

  const owner = { signal, current: () => load.current() && !isDeferred(pets) };
  const meshes = { root, bounds, architecture, furniture };
  pets.ground = prepareRoomHabitat(meshes, choices, owner, (error) => reportSurfaces(pets, error));
  const { habitat, batch } = pets.ground;
  const { surfaces, planJump } = habitat.autonomy;
  function isFree(point: PetPoint): boolean {
    const feet = pets.options.getHuman();
    return !feet || segmentGap(point, feet, pets.options.getHumanHead?.() ?? feet) >= BODY_ROOM;
  }
  const squad = createPetSquad(
    scene,
    habitat.contact,
    () => pets.options.getHuman() ?? spawn,
    choices,
    {
      ...createSpawnHooks(pets, { context, owner, spawn, habitat }),
      assetBase: roamUrl(""),
      autonomy: {
        ...habitat.autonomy,
        surfaces: (id) => surfaces(id).filter(({ point }) => isFree(point)),
        // Whoever is up there must come down.
        planJump: (id, from, to, supportId) =>
          supportId === undefined || isFree(to) ? planJump(id, from, to, supportId) : null,
      },
      nativeFootprintCalibration: pets.options.nativeFootprintCalibration ?? true,
      allowHumanOverlap: true,
      // Asked before each draw.
      sampleLighting(model, base) {
        keepOffLens(pets, model);
        return sampleLighting(pets, model, base);
      },
      readModelBytes: (url, readSignal) => readModelBytes(pets, url, readSignal),
      prepareCandidate: (model, selection) => prepareCandidate(pets, load, model, selection),
      onLoadingStage: pets.stages,
    },
  );
  return { squad, batch };
}
