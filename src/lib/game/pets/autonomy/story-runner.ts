import type { PetAutonomyMember as Member, PetStoryRun } from "./member.ts";
import { type PetStoryScope, petStories } from "./pet-stories.ts";
import {
  activitiesOf,
  after,
  cycleAt,
  fanOf,
  fullMask,
  owedRoaming,
  placeOf,
  positionOf,
  whileCurrent,
} from "./senses.ts";

const LOAD_SECONDS = 12;
const OVERRUN_SECONDS = 8;

function endStory(member: Member, pause: number): void {
  member.story = undefined;
  member.until = after(member, pause);
}

function abandon(member: Member, reason: string): void {
  endStory(member, 1);
  member.reason = reason;
}

/** So that a pet doesn't play story after story on one spot. */
function grantStoryNavigation(member: Member): void {
  const place = placeOf(member);
  if (!place) return;
  const seen = cycleAt(member, place)?.short ?? 0;
  member.storyNavigation = {
    ...place,
    generation: member.generation,
    remaining: Math.ceil((fanOf(member).length + 2) / 2),
    shortSeen: seen === fullMask(member) ? 0 : seen,
  };
}

function stepStory(member: Member, story: PetStoryRun) {
  const step = story.definition.steps[story.index];
  if (!step) {
    if (story.ground && member.mode === "auto") grantStoryNavigation(member);
    return endStory(member, 0.35);
  }
  if (!member.motions.has(step.id)) return abandon(member, "story-clip-unavailable");
  Object.assign(story, { loading: true, until: undefined, deadline: after(member, LOAD_SECONDS) });
  const isCurrent = whileCurrent(member);
  const settle = (failed: boolean) => {
    if (!isCurrent() || member.story !== story) return;
    if (failed) abandon(member, "story-load-failed");
    else story.loading = false;
  };
  member.actor.playMotion(step.id).then(
    () => settle(Boolean(member.actor.getState().error)),
    () => settle(true),
  );
}

/** `only` asks for the story that consists of this one motion. */
export function startStory(member: Member, scope: PetStoryScope, only?: string): boolean {
  const ground = scope === "ground";
  if (ground && (owedRoaming(member) || !positionOf(member))) return false;
  const activities = activitiesOf(member);
  if (ground && activities?.includes("stand") === false) return false;
  const choices = petStories(member.id, scope, activities).filter(
    ({ steps }) => only === undefined || (steps.length === 1 && steps[0].id === only),
  );
  if (!choices.length) return false;
  const turn = member[ground ? "storyCursor" : "surfaceVisits"]++;
  const definition = choices[turn % choices.length];
  member.actor.setBehavior("stay");
  member.story = {
    definition,
    ground,
    index: 0,
    loading: false,
    deadline: after(member, LOAD_SECONDS),
  };
  member.activity = ground ? "daily" : "surface-story";
  stepStory(member, member.story);
  return true;
}

export function tickStory(member: Member, story: PetStoryRun) {
  const {
    actor,
    autonomy: { clock },
  } = member;
  if (story.current?.() === false) {
    actor.stopMotion();
    member.activity = "observe";
    return endStory(member, 0.7);
  }
  if (clock > story.deadline) {
    actor.setBehavior("stay");
    return abandon(member, "story-timeout");
  }
  const { pendingMotion, error, motionPlaying } = actor.getState();
  if (story.loading || pendingMotion) return;
  if (error) return abandon(member, "story-load-failed");
  const { id, cycles = 1 } = story.definition.steps[story.index];
  const { duration = 1, loop = false } = member.motions.get(id) ?? {};
  if (story.until === undefined) {
    story.until = clock + duration * cycles;
    story.deadline = story.until + OVERRUN_SECONDS;
  }
  if (clock < story.until || (!loop && motionPlaying)) return;
  story.index += 1;
  stepStory(member, story);
}
