/** Short as it stands. `WHOLE=1` gives ten minutes and a thousand commands, `SEED` other ones. */
import { expect, test, vi } from "vitest";
import { linearCongruence } from "../../../lib/linear-congruence.ts";
import { createPresenceFurniturePreparation } from "../../presence/engines/adaptive/presence-furniture-preparation.ts";
import { openAdaptiveRoom } from "../../room-model/testing/adaptive-room.ts";
import { createContextState } from "../planning/context-state.ts";
import { createPlanningActor } from "../planning-copy/presence-planning-actor.ts";
import { directResident, FRAME, type Frame, walkTo } from "./testing/directed-resident.ts";
import { giveCan } from "./testing/watering-can.ts";

vi.mock("../planning/context-state.ts", { spy: true });
vi.mock("../planning-copy/presence-planning-actor.ts", { spy: true });

const SEED = Number(process.env.SEED ?? 1);
const WHOLE = Boolean(process.env.WHOLE);
const [seconds, commandsEach] = WHOLE ? [600, 100] : [30, 20];
if (WHOLE) vi.setConfig({ testTimeout: 3_600_000 });
const VISITS = (["routine", "living", "studio", "records", "cafe"] as const)
  .slice(0, WHOLE ? undefined : 2)
  .flatMap((key, at) =>
    (WHOLE ? [0, 1] : [0]).map((again) => [key, 10 * SEED + 2 * at + again] as const),
  );

/** The most that the root may move in a frame; metres. */
const JUMP = 0.13;
/** The most that it may stay blocked, whatever it was told; seconds. */
const BLOCK = 20;

async function moveIn(key: Parameters<typeof openAdaptiveRoom>[0], seed: number) {
  vi.clearAllMocks();
  const { room } = await openAdaptiveRoom(key);
  const random = linearCongruence(seed);
  const resident = await directResident(room, { microRandom: random });
  const { character, director, context } = resident;
  await giveCan(resident, room);
  const state = vi.mocked(createContextState).mock.results[0].value;
  /** Commands and phases as they came, to tell how a failure came about. */
  const trail: string[] = [];
  let blockedFor = 0;
  const story = () => `seed ${SEED}: ${trail.slice(-16).join(" ")}`;

  let request: Parameters<Parameters<typeof createPresenceFurniturePreparation>[0]["onState"]>[0];
  const furniture = createPresenceFurniturePreparation({
    getOwner: () => ({ character, room, director, context, renderedRoot: room.geometryRoot }),
    getRequest: () => request,
    onState: (next) => (request = next),
  });

  /** Plays for so many seconds, or up to a frame that `done` accepts. */
  async function play(limit: number, done?: (frame: Frame) => unknown): Promise<Frame> {
    for (let time = FRAME; ; time += FRAME) {
      const frame = await resident.tick();
      const isBlocked = frame.phase === "blocked";
      blockedFor = isBlocked ? blockedFor + FRAME : 0;
      const now = [frame.id, frame.phase, frame.reason].filter(Boolean).join("/");
      if (now !== trail.at(-1)) trail.push(now);
      if (frame.outcome?.kind === "owner-retired") throw new Error(`Retired; ${story()}`);
      if (blockedFor > BLOCK) throw new Error(`Blocked for ${BLOCK} s; ${story()}`);
      // A block from which no step leads ends in a cut.
      if (frame.step > JUMP && !isBlocked) throw new Error(`Jumped ${frame.step} m; ${story()}`);
      if (done?.(frame) || time >= limit) return frame;
    }
  }

  function handlesHeld(): number {
    const { checkpoints, supportedPoses, returns, acceptedStates, arrivals, previews } = state;
    const tables = [checkpoints, supportedPoses, returns, acceptedStates, arrivals, previews];
    return tables.reduce((sum, { size }) => sum + size, state.samplers.size);
  }

  /** The director must give back what it holds by itself: the context would sweep up after it. */
  function expectCleanEnd(): void {
    expect(handlesHeld()).toBeGreaterThan(0);
    furniture.dispose();
    director.dispose();
    expect(handlesHeld()).toBe(0);
    context.dispose();
    const sandboxes = vi.mocked(createPlanningActor).mock.results.map(({ value }) => value);
    expect(new Set(sandboxes.map(({ actor }) => actor.disposed))).toEqual(new Set([true]));
  }

  const tools = { random, furniture, trail, story, play, handlesHeld, expectCleanEnd };
  return { ...resident, ...tools, room };
}

type Home = Awaited<ReturnType<typeof moveIn>>;

const pick = <Item>({ random }: Home, items: readonly Item[]) =>
  items[Math.floor(random() * items.length)];

function walkNearby(home: Home) {
  const from = home.director.navigationOrigin;
  const near = home.room.graph.nodes.filter(({ point }) => {
    const metres = point.distanceTo(from);
    return metres > 0.2 && metres < 0.9 && home.room.graph.route(from, point);
  });
  const destination = pick(home, near).point.clone();
  home.furniture.cancel();
  return { destination, ticket: home.director.dispatch(walkTo(destination)) };
}

const AWKWARD_PHASES = [null, null, null, "approaching", "entering", "entering", "contact"];

/** Often the action is let go on into a phase, so that the next command falls there. */
async function useFurniture(
  home: Home,
  id: string,
  kind: "seats" | "beds" | "plants",
  phase = pick(home, AWKWARD_PHASES),
) {
  const { furniture, director, room, play } = home;
  const anchor = pick(home, [...room.anchors[kind]]);
  if (!anchor) return;
  furniture.start({ id, key: anchor.key, anchor, label: id });
  if (!phase) return;
  await play(20, () => !furniture.pending);
  const sessionId = furniture.observe()?.sessionId;
  if (!sessionId) return;
  await play(40, () => {
    const session = director.getSessionSnapshot(sessionId);
    return !session || session.terminal || session.phase === phase;
  });
  if (phase === "entering") await play((kind === "beds" ? 6 : 1.5) * home.random());
}

/** Lets go of a reservation at any stage of the stop that it asked for. */
async function reserveInVain({ director, furniture, play, random }: Home) {
  furniture.cancel();
  const reservation = director.reserveFurniturePreparation({ id: "relax" });
  await play(1.5 * random());
  reservation.release();
}

async function lookAtResident({ director, play, random }: Home) {
  director.setCompanion(true);
  await play(random());
  director.setCompanion(false);
}

const COMMANDS: Record<string, [weight: number, give: (home: Home) => unknown]> = {
  floor: [8, walkNearby],
  gesture: [3, (home) => home.director.dispatchInPlace(pick(home, ["idle", "wave", "stretch"]))],
  tap: [1, ({ director }) => director.react()],
  slider: [2, ({ director, random }) => director.setMinutes(1440 * random())],
  free: [1, ({ director }) => director.startFreeActivity()],
  cancel: [1, ({ furniture }) => furniture.cancel()],
  reserve: [1, reserveInVain],
  pause: [1, ({ director }) => director.cancelMicroActions("paused")],
  companion: [1, lookAtResident],
  ambient: [1, ({ director, random }) => director.setAmbient(random() < 0.5)],
  seat: [2, (home) => useFurniture(home, pick(home, ["relax", "relax", "read"]), "seats")],
  bed: [1, (home) => useFurniture(home, "sleep", "beds")],
  plant: [1, (home) => useFurniture(home, "plant", "plants")],
};
const DECK = Object.entries(COMMANDS).flatMap(([name, [weight]]) =>
  Array<string>(weight).fill(name),
);

/** A single place may be refused; a resident who gets to none of three is frozen. */
async function expectToWalk(home: Home): Promise<void> {
  for (let tries = 0; tries < 3; tries++) {
    home.trail.push(">come");
    const { destination, ticket } = walkNearby(home);
    await home.play(45, ({ sessionId, terminal }) => terminal && sessionId === ticket.sessionId);
    if (home.root.position.distanceTo(destination) < 0.05) return;
  }
  throw new Error(`Frozen; ${home.story()}`);
}

test("left alone, the resident keeps finding things to do", async () => {
  const home = await moveIn("routine", SEED);
  const sessions = new Set<string | null>();
  expect(home.director.startFreeActivity()).toBe(true);
  for (let played = 0; played < seconds; played += 60) {
    const before = sessions.size;
    await home.play(Math.min(60, seconds), ({ sessionId }) => void sessions.add(sessionId));
    expect(sessions.size, home.story()).toBeGreaterThan(Math.max(before, 1));
    // Two histories, and a few handles beside them.
    expect(home.handlesHeld()).toBeLessThan(1040);
  }
  await expectToWalk(home);
  home.expectCleanEnd();
});

test.for(VISITS)("awkward commands never freeze it: %s %i", async ([key, seed]) => {
  const home = await moveIn(key, seed);
  const met = new Set<string>();
  await home.play(0.2);
  await useFurniture(home, "relax", "seats", "entering");
  for (let given = 1; given <= commandsEach; given++) {
    const name = pick(home, DECK);
    met.add(home.trail.findLast((entry) => !entry.startsWith(">"))!);
    home.trail.push(`>${name}`);
    await COMMANDS[name][1](home);
    await home.play(2 * home.random() * home.random());
    if (given % 20 === 0) await expectToWalk(home);
  }
  if (WHOLE) console.info(`Commands fell on ${[...met].sort().join(" ")}`);
  expect([...met]).toContainEqual(expect.stringMatching(/enter|contact/));
  await useFurniture(home, "relax", "seats", "approaching");
  home.expectCleanEnd();
});
