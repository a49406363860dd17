/** Sends the default engine through an odd home as the page does, and has everything judged. */
import type { Vector3 } from "three";
import { yieldToTimers } from "../../../../lib/yielding.ts";
import { catalogFurnitureSemantics } from "../../../geometry/presence-geometry-runtime.ts";
import type { RoomSemantics } from "../../../room-model/resident-room.ts";
import { createLegacyGroundRequests } from "../../requests/legacy-ground-requests.ts";
import { moveIn } from "../furnished-home.ts";
import { FRAME, jointOf } from "../test-resident.ts";
import type { Finding, Row, Topic } from "./findings.ts";
import { type HomePiece, makeHome, type OddHome } from "./home.ts";
import { createJudge, type Judge } from "./judge/judge.ts";
import { landing } from "./judge/water.ts";

type Resident = Awaited<ReturnType<typeof moveIn>>;

const ACTIONS = {
  bed: { id: "sleep", row: "beds" },
  seat: { id: "relax", row: "seats" },
  plant: { id: "plant", row: "plants" },
} as const;
/** Metres; more than this in a frame is a jump. */
const JUMP = 0.25;

const enter = ({ root, bounds, document }: OddHome): Promise<Resident> => {
  const semantics = document ? catalogFurnitureSemantics(document) : [];
  return moveIn(
    { context: { root, bounds }, semantics: semantics as unknown as RoomSemantics },
    "walk",
  );
};

/** Plays frames until `isDone`, and answers what went wrong on the way. */
function watch(home: Resident, judge: Judge, isDone: () => unknown): string | undefined {
  let before = jointOf(home.character, "Hips");
  let fault: string | undefined;
  home.until(() => {
    const hips = jointOf(home.character, "Hips");
    const step = hips.distanceTo(before);
    if (step > JUMP) fault ??= `jumps ${step.toFixed(1)} m`;
    before = hips;
    const { phase } = home.driver.state;
    if (phase === "approach" && judge.floor.height(home.at) === undefined)
      fault ??= "leaves the house";
    return isDone();
  });
  return fault;
}

async function walk(
  home: Resident,
  judge: Judge,
  to: Vector3,
): Promise<Omit<Finding, "row" | "form">> {
  const refuse = (reason: unknown) => ({ refused: true, fault: `refused: ${reason}` });
  const destination = home.room.graph?.destination?.(to);
  if (destination) {
    const ticket = home.walkTo(destination);
    if (!ticket.accepted) return refuse(ticket.reason);
  } else {
    const ground = createLegacyGroundRequests(home.host);
    ground.start(to);
    if (!(await ground.request?.operation)) return refuse(ground.request?.reason);
  }
  const fault = watch(home, judge, () => home.driver.state.terminal);
  const off = Math.hypot(home.at.x - to.x, home.at.z - to.z);
  const missed = off > 0.3 ? `ends ${off.toFixed(1)} m away` : undefined;
  return { refused: false, fault: fault ?? missed ?? judge.stands(home.character, home.at) };
}

async function water(home: Resident, judge: Judge, piece: HomePiece): Promise<string | undefined> {
  const { truth } = piece;
  if (truth?.kind !== "plant") return undefined;
  let end: Vector3 | undefined;
  let fault: string | undefined;
  while (home.tick().plantWatering?.reason === "watering-prop-loading") await yieldToTimers();
  home.until(({ plantWatering }) => {
    const drop = landing(home.character.root.parent!);
    // The water has farthest to fall while it pours in full.
    if (drop && (!end || drop.y < end.y)) {
      end = drop;
      if (plantWatering?.qualified) fault = judge.waters(home.character, piece, truth, end);
    }
    return plantWatering?.completed || plantWatering?.phase === "failed";
  });
  const { plantWatering } = home.driver.state;
  if (!plantWatering?.completed) return `gives up: ${plantWatering?.reason}`;
  return fault ?? judge.waters(home.character, piece, truth, end);
}

async function settle(home: Resident, judge: Judge, piece: HomePiece): Promise<string | undefined> {
  const { truth, key } = piece;
  const fault = watch(home, judge, () => home.driver.atFurniture(key));
  if (fault) return fault;
  if (truth?.kind === "plant") return water(home, judge, piece);
  home.run(1);
  if (truth?.kind === "bed") return judge.lies(home.character, piece, truth);
  return truth && judge.sits(home.character, piece, truth);
}

async function use(home: Resident, judge: Judge, piece: HomePiece) {
  const { key, truth } = piece;
  const { id } = ACTIONS[truth!.kind];
  const possible = judge.isUsable(home.room.home, piece);
  const isAccepted = await home.requests.start({ id, key }, { wait: true });
  if (!isAccepted) {
    const reason = home.requests.request?.preparationReason;
    return { refused: true, fault: possible === "yes" ? `refused: ${reason}` : undefined };
  }
  const fault = await settle(home, judge, piece);
  if (fault) return { refused: false, fault };
  if (!home.driver.release()) return { refused: false, fault: "doesn't get up" };
  const onWay = watch(home, judge, () => home.driver.state.phase === "free");
  return { refused: false, fault: onWay ?? judge.stands(home.character, home.at) };
}

/** An error is a fault like any other. */
async function attempt(row: Row, form: string, run: () => Promise<Omit<Finding, "row" | "form">>) {
  try {
    return { row, form, ...(await run()) };
  } catch (error) {
    return {
      row,
      form,
      refused: false,
      fault: error instanceof Error ? error.message : `${error}`,
    };
  }
}

/** What three pets did, a line for each. Their code is large, and most visits do without it. */
async function findPets(home: OddHome, judge: Judge, start: Vector3): Promise<Finding[]> {
  const { keepPets } = await import("./pets.ts");
  const found = await keepPets(home, judge, start).catch((error: Error) => error.message);
  if (typeof found === "string")
    return [{ row: "pets arrive", form: "all", refused: false, fault: found }];
  return found.flatMap(({ pet: form, arrival, life }): Finding[] => [
    { row: "pets arrive", form, refused: false, fault: arrival },
    ...(arrival
      ? []
      : [{ row: "pets roam for ten minutes" as const, form, refused: false, fault: life }]),
  ]);
}

/**
 * Every request is made of a resident who has just moved in, so that no fault hides another. The pets
 * take half a minute.
 */
export async function visitHome(seed: number, topics: readonly Topic[]): Promise<Finding[]> {
  const home = makeHome(seed);
  const judge = createJudge(home);
  const [shape] = home.traits;
  const findings: Finding[] = [];
  let start: Vector3 | undefined;
  const find = async (row: Row, form: string, run: Parameters<typeof attempt>[2]) =>
    findings.push(await attempt(row, form, run));

  await find("a place to stand", shape, async () => {
    const resident = await enter(home);
    resident.run(FRAME);
    start = resident.room.home;
    return { refused: false, fault: judge.livesAt(resident.character, start) };
  });
  if (!start) return findings;
  for (const { isLevel, point } of judge.placesFrom(start)) {
    const row = isLevel ? "floor on the same level" : "floor beyond a step";
    await find(row, shape, async () => walk(await enter(home), judge, point));
  }
  // What no document names is furniture to nobody.
  for (const piece of home.document ? home.pieces : []) {
    const row = piece.truth && ACTIONS[piece.truth.kind].row;
    if (row && topics.includes(row))
      await find(row, piece.form, async () => use(await enter(home), judge, piece));
  }
  if (topics.includes("pets")) findings.push(...(await findPets(home, judge, start)));
  return findings;
}
