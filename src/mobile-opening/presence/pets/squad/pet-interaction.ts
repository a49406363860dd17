/** One pet as menus, floor taps and cameras have it. */
import { type Raycaster, Vector3 } from "three";
import { finitePetPoint } from "../../../../lib/game/pets/ground/ground-step.ts";
import { petQuickActions } from "../../../../lib/game/pets/pet-runtime.ts";
import type { PetQuickAction } from "../../../../lib/game/pets/squad/pet-quick-actions.ts";
import type { PetSquad, PetSquadMember } from "../../../../lib/game/pets/squad/pet-squad.ts";
import { displayError } from "../../../../localization/display-errors.ts";
import { capturePresenceReactionScope } from "../../reaction-gate.ts";
import { type Attachment, type Controller, isOpen, squadIn } from "../controller.ts";
import type { PetInteraction } from "../pet-records.ts";
import { announce } from "../status.ts";
import { castPet } from "./room-squad.ts";

/** Shared by all interactions with one pet of one squad. */
interface Commands {
  /** Counts the visitor's commands: one of them wins over the end of a camera's hold. */
  version: number;
  lease?: { current(): boolean; version: number; holders: number };
}

interface Subject {
  pets: Controller;
  squad: PetSquad;
  id: string;
  commands: Commands;
  /** Nothing once the pet has left. */
  member(): PetSquadMember | undefined;
  /** It is still in the room that is shown, through the same camera. */
  isShown(): boolean;
}

/** Metres by which a pet may lie behind what the ray met in the room. */
const HIT_TOLERANCE = 0.025;

const commandsOfSquad = new WeakMap<PetSquad, Map<string, Commands>>();

function commandsOf(squad: PetSquad, id: string): Commands {
  const all = commandsOfSquad.get(squad) ?? new Map<string, Commands>();
  const commands = all.get(id) ?? { version: 0 };
  commandsOfSquad.set(squad, all.set(id, commands));
  return commands;
}

function requireMember(subject: Subject): PetSquadMember {
  const member = subject.member();
  if (!member) throw displayError("它已经离开当前空间");
  return member;
}

function beginCommand(subject: Subject): void {
  requireMember(subject);
  subject.squad.focus(subject.id);
  subject.commands.version += 1;
}

async function runAction(subject: Subject, action: PetQuickAction): Promise<boolean> {
  beginCommand(subject);
  if (action.type === "behavior") subject.squad.setBehavior(action.value);
  else {
    await subject.squad.playMotion(action.value);
    const { error, errorSource } = requireMember(subject);
    // What isn't the pets' own is a browser's or a parser's.
    if (error) throw displayError(errorSource ? error : "动作加载失败，请重试");
  }
  announce(subject.pets);
  return true;
}

async function moveTo(subject: Subject, point: Vector3, gait?: "walk" | "run"): Promise<boolean> {
  requireMember(subject);
  if (!finitePetPoint(point)) return false;
  beginCommand(subject);
  const accepted = await subject.squad.moveTo(subject.id, point, gait);
  requireMember(subject);
  announce(subject.pets);
  return accepted;
}

function endLease(
  { pets, squad, id, commands, member }: Subject,
  lease: NonNullable<Commands["lease"]>,
) {
  if (commands.lease !== lease) return false;
  commands.lease = undefined;
  const isUntouched =
    lease.current() && lease.version === commands.version && squad.getState().selectedId === id;
  const { autonomy, behavior } = member() ?? {};
  if (!isUntouched || autonomy?.mode !== "stay" || behavior !== "stay") return false;
  squad.setBehavior("auto");
  announce(pets);
  return true;
}

function beginFocus(subject: Subject): ReturnType<PetInteraction["beginFocus"]> {
  const { squad, commands, isShown } = subject;
  if (!isShown()) return null;
  if (!commands.lease?.current()) {
    if (subject.member()?.behavior !== "auto") return null;
    commands.lease = { current: isShown, version: commands.version, holders: 0 };
    squad.focus(subject.id);
    squad.setBehavior("stay");
    announce(subject.pets);
  }
  const { lease } = commands;
  let isHeld = true;
  lease.holders += 1;
  return {
    stop() {
      if (!isHeld) return false;
      isHeld = false;
      return --lease.holders === 0 && endLease(subject, lease);
    },
  };
}

function describe({ choices, options }: Controller, id: string) {
  const isCat = id.startsWith("cat-");
  const choice = choices.find((each) => each.id === id);
  const givenName = castPet(options.getContext(), id)?.name;
  const name = givenName || choice?.name || (isCat ? "猫猫" : "狗狗");
  const height = choice?.height || (isCat ? 0.45 : 0.68);
  return {
    id,
    name,
    nameSource: givenName ? undefined : name,
    portrait: choice?.thumbnail ?? "",
    height,
  };
}

export interface PetPick {
  /** Null for a command, to which the pet doesn't react. */
  ray: Raycaster | null;
  maxDistance?: number;
  id?: string;
}

export function pickPet(
  pets: Controller,
  { squad, batch }: Attachment,
  pick: PetPick,
): PetInteraction | null {
  const { ray, maxDistance = Number.POSITIVE_INFINITY } = pick;
  const { getContext } = pets.options;
  const distance = ray ? squad.hitTest(ray) : 0;
  const id = pick.id ?? squad.getState().selectedId;
  if (distance === null || distance > maxDistance + HIT_TOLERANCE || !id) return null;
  // A squad that was replaced is disposed, and has no members.
  const member = () => squad.getState().members.find(({ selectedId }) => selectedId === id);
  const behaviors = member()?.behaviors;
  if (!behaviors) return null;

  const inScope = capturePresenceReactionScope(getContext);
  const current = () => inScope() && member() !== undefined;
  const isShown = () => current() && squadIn(pets, getContext()) === squad;
  const subject: Subject = { pets, squad, id, commands: commandsOf(squad, id), member, isShown };
  const react = ray !== null;
  const mayReact = () => isShown() && isOpen(pets, getContext());
  const respond = (live: () => boolean) => batch(() => squad.react(id, live));
  return {
    ...describe(pets, id),
    pet: true,
    distance,
    current,
    react,
    onReact: pets.reactions.bind(squad, id, mayReact, respond, { enabled: react }),
    moveTo: (point, gait) => moveTo(subject, point, gait),
    beginFocus: () => beginFocus(subject),
    focusFrame: () => squad.getFocusFrame(id),
    position() {
      const position = member()?.position;
      return position ? new Vector3(...position) : null;
    },
    actions: petQuickActions(id, behaviors).map((action) => ({
      ...action,
      run: () => runAction(subject, action),
    })),
  };
}
