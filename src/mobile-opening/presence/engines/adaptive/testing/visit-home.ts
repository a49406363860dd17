/** Sends the adaptive engine through an odd home, and has everything judged by those who judge the other. */
import { Vector3 } from "three";
import { linearCongruence } from "../../../../../lib/linear-congruence.ts";
import type { Finding, Row, Topic } from "../../../../legacy-human/testing/homes/findings.ts";
import { type HomePiece, makeHome } from "../../../../legacy-human/testing/homes/home.ts";
import { jointOf } from "../../../../legacy-human/testing/homes/judge/body.ts";
import { createJudge, type Judge } from "../../../../legacy-human/testing/homes/judge/judge.ts";
import { landing } from "../../../../legacy-human/testing/homes/judge/water.ts";
import type { FloorGraph } from "../../../../room-model/floor-graph-port.ts";
import { prepareManualFurniture, releaseFurniture } from "../../../host/commands.ts";
import { createHomeHost, FRAME, type HomeResident, openPage, type Page } from "./home-host.ts";
import type { Longest } from "./page-clock.ts";

export interface AdaptiveReport {
  findings: Finding[];
  longest: Longest;
}

type Outcome = Pick<Finding, "refused" | "fault" | "excuse">;

/** `excuse` tells why the engine may refuse this. */
const refusal = (reason: unknown, excuse: string | undefined): Outcome =>
  excuse
    ? { refused: true, excuse: `${excuse}: ${reason}` }
    : { refused: true, fault: `refused: ${reason}` };

const USES = {
  bed: { id: "sleep", row: "beds" },
  seat: { id: "relax", row: "seats" },
  plant: { id: "plant", row: "plants" },
} as const;

/** Metres a frame: more is a leap. */
const LEAP = {
  Hips: 0.12,
  Head: 0.2,
  LeftHand: 0.3,
  RightHand: 0.3,
  LeftFoot: 0.3,
  RightFoot: 0.3,
};
/** Where the feet alone bear the body. */
const ON_FLOOR = ["free", "departure-turn", "approach"];
const RESTING = ["free", "contact"];
const JOINTS = Object.keys(LEAP) as (keyof typeof LEAP)[];
/** Whoever moves no joint further than this in so many seconds stands still. */
const STILL = { metres: 0.01, freezes: 3, stays: 12 };
const LONGEST = 90;
const LEISURE = 60;
/** Metres between the hips of two people who rest. */
const APART = 0.35;
/** This engine steps over nothing higher, on purpose. */
export const PRESCRIBED = { ankle: 0.045, step: 0.045 };
/** Seconds between two looks at what the body is in. */
const LOOK = 0.25;

/** Looks on, frame by frame; `fault` is the first thing that went wrong. */
function createWitness({ character, at, host }: HomeResident, judge: Judge) {
  const pose = () => JOINTS.map((name) => jointOf(character, name));
  let before = pose();
  let spot = before;
  let still = 0;
  let sinceLook = 0;
  const witness = {
    fault: undefined as string | undefined,
    /** Seconds without a visible movement. */
    get still() {
      return still;
    },
    look(isUnderWay: boolean, bearer?: string) {
      const phase = host.resident?.frame?.phase;
      const blame = (fault: string | undefined) => {
        if (fault) witness.fault ??= `${fault} (${phase})`;
      };
      const now = pose();
      JOINTS.forEach((name, joint) => {
        const step = now[joint].distanceTo(before[joint]);
        if (step > LEAP[name]) blame(`${name} leaps ${step.toFixed(2)} m`);
      });
      before = now;
      const hasMoved = now.some((joint, i) => joint.distanceTo(spot[i]) > STILL.metres);
      if (hasMoved && still > STILL.freezes) blame(`froze for ${still.toFixed(1)} s`);
      still = hasMoved || !isUnderWay ? 0 : still + FRAME;
      if (hasMoved) spot = now;
      sinceLook += FRAME;
      if (sinceLook < LOOK) return;
      sinceLook = 0;
      blame(judge.passes(character, at, ON_FLOOR.includes(phase ?? "free") ? undefined : bearer));
    },
  };
  return witness;
}

type Witness = ReturnType<typeof createWitness>;

interface Way {
  /** The piece that the body may press on. */
  bearer?: string;
  seconds?: number;
  /** Nobody expects it to move. */
  rests?: boolean;
}

/** Plays frames until `isDone`, or until nothing moves any more. Answers whether it was done. */
async function follow(
  home: HomeResident,
  witness: Witness,
  isDone: () => unknown,
  { bearer, seconds = LONGEST, rests = false }: Way = {},
): Promise<boolean> {
  for (let time = 0; time < seconds; time += FRAME) {
    await home.frame();
    const done = isDone();
    witness.look(!done && !rests, bearer);
    if (done) return true;
    if (witness.still > STILL.stays) return false;
  }
  return false;
}

const distance = ({ x, z }: Vector3, to: Vector3) => Math.hypot(x - to.x, z - to.z);

async function walk(
  home: HomeResident,
  judge: Judge,
  to: Vector3,
  excuse?: string,
): Promise<Outcome> {
  const refuse = (reason: unknown) => refusal(reason, excuse);
  const destination = (home.room.graph as FloorGraph | null)?.destination?.(to);
  if (!destination) return refuse("no destination");
  const ticket = home.director.dispatch({ id: "idle", label: "到啦", destination });
  if (!ticket.accepted) return refuse(ticket.reason);
  const witness = createWitness(home, judge);
  const start = home.at.clone();
  const isThere = () =>
    distance(home.at, destination) < 0.035 && !home.host.resident?.frame?.moving;
  // Once it has ended for the engine, the resident may go anywhere.
  const hasEnded = () => home.director.getSessionSnapshot(ticket.sessionId ?? "")?.terminal;
  let reason: string | undefined;
  const isOver = await follow(home, witness, () => {
    reason = home.host.resident?.frame?.reason ?? reason;
    return isThere() || hasEnded();
  });
  const arrived = isThere();
  const off = distance(home.at, to);
  if (isOver && !arrived && distance(home.at, start) < 0.1) return refuse(reason);
  if (!arrived) witness.fault ??= `stops ${off.toFixed(1)} m away: ${reason}`;
  if (off > 0.3) witness.fault ??= `ends ${off.toFixed(1)} m away`;
  return { refused: false, fault: witness.fault ?? judge.stands(home.character, home.at) };
}

async function use(
  home: HomeResident,
  judge: Judge,
  piece: HomePiece,
  excuse?: string,
): Promise<Outcome> {
  const { key, truth } = piece;
  const { id } = USES[truth!.kind];
  const { host, character, at } = home;
  const { readers } = host.engine;
  const refuse = (reason: unknown) => refusal(reason, excuse);
  const witness = createWitness(home, judge);
  let accepted: boolean | undefined;
  const answer = Promise.resolve(prepareManualFurniture(host, { id, key }, true));
  void answer.then((isAccepted) => {
    accepted = isAccepted;
  });
  await follow(home, witness, () => accepted !== undefined);
  if (accepted === undefined) return { refused: false, fault: "never answers" };
  if (!accepted) {
    const unavailable = home.room.unavailableActions?.find((each) => each.key === key);
    return refuse(host.resident?.manual?.preparationReason ?? unavailable?.reason);
  }
  const state = () => readers.furnitureState?.(key);
  const start = at.clone();
  const hasEnded = () => !["pending", "preparing"].includes(state()?.status ?? "");
  const isOver = await follow(home, witness, hasEnded, { bearer: key });
  if (state()?.status !== "contact") {
    const { status, phase, reason } = state() ?? {};
    if (isOver && distance(at, start) < 0.1) return refuse(reason);
    return {
      refused: false,
      fault: witness.fault ?? `never gets there: ${status} ${phase} ${reason}`,
    };
  }
  if (witness.fault) return { refused: false, fault: witness.fault };
  const fault = await rest(home, judge, piece, witness);
  if (fault) return { refused: false, fault };
  if (!releaseFurniture(host)) return { refused: false, fault: "doesn't get up" };
  const isFree = () => host.resident?.frame?.phase === "free" && !host.resident.frame.moving;
  const isUp = await follow(home, witness, isFree, { bearer: key });
  if (!isUp) witness.fault ??= `never gets up: ${host.resident?.frame?.phase}`;
  return { refused: false, fault: witness.fault ?? judge.stands(character, at) };
}

async function rest(home: HomeResident, judge: Judge, piece: HomePiece, witness: Witness) {
  const { truth } = piece;
  if (truth?.kind === "plant") return water(home, judge, piece, witness);
  await follow(home, witness, () => false, { bearer: piece.key, seconds: 1, rests: true });
  if (truth?.kind === "bed") return judge.lies(home.character, piece, truth);
  if (truth?.kind !== "seat") return undefined;
  // By what rises around it, this engine has a corner sofa face away from its corner.
  const between = truth.fronts.reduce((sum, front) => sum.add(front), new Vector3()).normalize();
  return judge.sits(home.character, piece, { ...truth, fronts: [...truth.fronts, between] });
}

async function water(home: HomeResident, judge: Judge, piece: HomePiece, witness: Witness) {
  const { truth } = piece;
  if (truth?.kind !== "plant") return undefined;
  const { engine } = home.host;
  let fault: string | undefined;
  let end: Vector3 | undefined;
  const fact = () => engine.readers.plantWateringState?.(piece.key);
  const isOver = () => {
    // What still drips while the can is taken away doesn't count.
    const drop = fact()?.qualified ? landing(home.character.root.parent!) : undefined;
    if (drop && (!end || drop.y < end.y)) {
      end = drop;
      fault = judge.waters(home.character, piece, truth, end, true);
    }
    return fact()?.completed || fact()?.phase === "failed";
  };
  await follow(home, witness, isOver, { bearer: piece.key, seconds: 30, rests: true });
  if (fact()?.reason === "plant-touched-without-water") return undefined;
  if (!fact()?.completed) return `gives up: ${fact()?.reason}`;
  return fault ?? judge.waters(home.character, piece, truth, end, true);
}

/** What the judge looks into doesn't count as a frame: to plan a tour takes longer than any. */
function leftOut(judge: Judge, { clock }: Page): Judge {
  const answer =
    <Given extends unknown[], Answer>(ask: (...given: Given) => Answer) =>
    (...given: Given) =>
      clock.leaveOut(() => ask(...given));
  return {
    ...judge,
    passes: answer(judge.passes),
    excuseFor: answer(judge.excuseFor),
    leadsToPlace: answer(judge.leadsToPlace),
    tourFrom: answer(judge.tourFrom),
  };
}

/** Left to themselves, one person or two. */
async function idle(people: HomeResident[], judge: Judge): Promise<Outcome> {
  const idlers = people.map((person) => {
    person.host.freeActivity.start(person.character);
    return {
      person,
      witness: createWitness(person, judge),
      bearer: undefined as string | undefined,
    };
  });
  for (let time = 0; time < LEISURE; time += FRAME) {
    for (const idler of idlers) {
      const { person, witness } = idler;
      await person.frame();
      const { phase = "free", moving = false } = person.host.resident?.frame ?? {};
      const goal = person.director.destination;
      if (phase !== "exit") idler.bearer = goal && judge.pieceAt(goal);
      witness.look(moving || !RESTING.includes(phase), idler.bearer);
    }
    const [one, other] = idlers.map(({ person }) => person);
    // On the way they may pass through each other, and pause at a corner.
    const areResting = people.every(({ host: { resident } }) => {
      const { moving, phase } = resident?.frame ?? {};
      return !moving && RESTING.includes(phase ?? "free");
    });
    const apart =
      other && distance(jointOf(one.character, "Hips"), jointOf(other.character, "Hips"));
    if (areResting && apart < APART)
      idlers[0].witness.fault ??= `two in one place, ${apart.toFixed(2)} m apart`;
  }
  return { refused: false, fault: idlers.find(({ witness }) => witness.fault)?.witness.fault };
}

/**
 * Every request is made of a resident who has just moved in, so that no fault hides another. `only` is
 * part of the row or form of the errands that are wanted.
 */
export async function visitHome(
  seed: number,
  topics: readonly Topic[],
  only = "",
): Promise<AdaptiveReport> {
  const home = makeHome(seed);
  const page = openPage();
  const judge = leftOut(createJudge(home), page);
  const strict = leftOut(createJudge(home, PRESCRIBED), page);
  const [shape] = home.traits;
  const household = createHomeHost(home, page);
  const findings: Finding[] = [];
  let longest: Longest = { ms: 0, what: "" };

  async function find(row: Row, form: string, run: (resident: HomeResident) => Promise<Outcome>) {
    if (row !== "a place to stand" && !`${row}: ${form}`.includes(only)) return;
    page.chance.mockImplementation(linearCongruence(seed));
    let outcome: Outcome;
    let resident: HomeResident | undefined;
    try {
      resident = await household.moveIn();
      page.clock.takeLongest();
      // What no exporter has marked as the building isn't floor to this engine, on purpose.
      const excuse = home.traits.find((trait) => trait.endsWith("marked"));
      outcome = resident ? await run(resident) : refusal("no place", excuse);
    } catch (error) {
      outcome = { refused: false, fault: error instanceof Error ? error.stack! : `${error}` };
    }
    const { ms, what } = page.clock.takeLongest();
    if (ms > longest.ms) longest = { ms, what: `${row}, ${form}: ${what}` };
    resident?.leave();
    findings.push({ row, form, ...outcome });
  }

  try {
    let start: Vector3 | undefined;
    await find("a place to stand", shape, async (resident) => {
      await resident.frame();
      start = resident.at.clone();
      return { refused: false, fault: judge.livesAt(resident.character, start) };
    });
    if (!start) return { findings, longest };
    for (const { isLevel, point } of judge.placesFrom(start)) {
      const row = isLevel ? "floor on the same level" : "floor beyond a step";
      await find(row, shape, (resident) => {
        const isNeeded = strict.leadsToPlace(resident.at, point);
        return walk(resident, judge, point, isNeeded ? undefined : "no way there");
      });
    }
    await find("a tour of the floor", shape, async (resident) => {
      for (const stop of strict.tourFrom(resident.at.clone(), 4)) {
        const outcome = await walk(resident, judge, stop);
        const place = stop.toArray().map((metres) => metres.toFixed(2));
        if (outcome.fault) return { ...outcome, fault: `${outcome.fault}, to ${place}` };
      }
      return { refused: false };
    });
    for (const piece of home.document ? home.pieces : []) {
      const row = piece.truth && USES[piece.truth.kind].row;
      if (row && topics.includes(row))
        await find(row, piece.form, (resident) =>
          use(resident, judge, piece, strict.excuseFor(resident.at, piece)),
        );
    }
    await find("a minute of leisure", shape, (resident) => idle([resident], judge));
    if (seed % 3 === 0)
      await find("a minute with a visitor", shape, async (resident) => {
        const visitor = await household.moveIn(resident);
        page.clock.takeLongest();
        if (!visitor) return { refused: true };
        try {
          return await idle([resident, visitor], judge);
        } finally {
          visitor.leave();
        }
      });
    return { findings, longest };
  } finally {
    page.close();
  }
}
