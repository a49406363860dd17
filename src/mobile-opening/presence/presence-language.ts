import { clamp, finiteOr } from "../../lib/numbers.ts";
import { SPEECH_LINES } from "./speech-lines.ts";

export type LineKind = keyof typeof SPEECH_LINES;
export type LanguagePeriod = keyof typeof SPEECH_LINES.period;

export interface PresenceLanguageLine {
  readonly id: string;
  readonly kind: LineKind;
  readonly key: string;
  /** A source text. */
  readonly text: string;
}

export interface PresencePhrase extends Omit<PresenceLanguageLine, "key"> {
  matchedTags: string[];
  period: LanguagePeriod | null;
}

export interface SpeechMoment {
  activity?: string;
  /** Of the scene's day. */
  minutes?: number;
  sleeping?: boolean;
  elementIds?: readonly string[];
}

export interface PresenceLanguage {
  /** Null for an activity that doesn't speak. */
  select(moment: SpeechMoment): PresencePhrase | null;
  /** Oldest first. */
  readonly recentIds: string[];
}

const REMEMBERED = 32;
const ROTATION: LineKind[] = ["tag", "activity", "period", "general"];

export const PRESENCE_LANGUAGE_LINES: readonly PresenceLanguageLine[] = Object.freeze(
  (Object.keys(SPEECH_LINES) as LineKind[]).flatMap((kind) =>
    Object.entries<string[]>(SPEECH_LINES[kind]).flatMap(([key, texts]) =>
      texts.map((text, at) => Object.freeze({ id: `${kind}:${key}:${at + 1}`, kind, key, text })),
    ),
  ),
);

export const PRESENCE_LANGUAGE_TAG_IDS = Object.freeze(Object.keys(SPEECH_LINES.tag));

const pool = (kind: LineKind, key: unknown) =>
  PRESENCE_LANGUAGE_LINES.filter((line) => line.kind === kind && line.key === key);

export function presenceLanguagePeriod(minutes: unknown): LanguagePeriod | null {
  if (typeof minutes !== "number" || !Number.isFinite(minutes)) return null;
  const hour = (((minutes % 1440) + 1440) % 1440) / 60;
  if (hour < 7 || hour >= 22) return "night";
  if (hour < 12) return "morning";
  return hour < 18 ? "afternoon" : "evening";
}

function eligibleLines({ activity, minutes, sleeping, elementIds }: SpeechMoment) {
  const own = pool("activity", activity);
  if (activity === "sleep") return sleeping === true ? own : [];
  if (own.length === 0) return [];
  const tags = [...new Set(Array.isArray(elementIds) ? elementIds : [])];
  return [
    ...own,
    ...pool("period", presenceLanguagePeriod(minutes)),
    ...pool("general", "any"),
    ...tags.flatMap((tag) => pool("tag", tag)),
  ];
}

/** Chooses a resident's lines so that kinds take turns and nothing comes back soon. */
export function createPresenceLanguage({ random = Math.random } = {}): PresenceLanguage {
  if (typeof random !== "function") throw new TypeError("random must be a function");
  const recent: string[] = [];
  const chosenAt = new Map<PresenceLanguageLine, number>();
  let selections = 0;
  let lastKind: LineKind | undefined;

  function leastRecent(lines: PresenceLanguageLine[]) {
    const numberOf = (line: PresenceLanguageLine) => chosenAt.get(line) ?? -1;
    const oldest = Math.min(...lines.map(numberOf));
    return lines.filter((line) => numberOf(line) === oldest);
  }

  function ofKindInTurn(fresh: PresenceLanguageLine[]) {
    const untagged = fresh.filter(({ kind }) => kind !== "tag");
    const lines = lastKind === "tag" && untagged.length > 0 ? untagged : fresh;
    const turn = ROTATION.map((_, step) => ROTATION[(selections + step) % ROTATION.length]);
    const first = turn.find((kind) => lines.some((line) => line.kind === kind));
    return lines.filter(({ kind }) => kind === first);
  }

  return {
    select(moment) {
      const eligible = eligibleLines(moment);
      if (eligible.length === 0) return null;
      const fresh = eligible.filter(({ id }) => !recent.includes(id));
      const candidates = fresh.length > 0 ? ofKindInTurn(fresh) : leastRecent(eligible);
      const share = clamp(finiteOr(random(), 0), 0, 1 - Number.EPSILON);
      const line = candidates[Math.floor(share * candidates.length)];
      chosenAt.set(line, selections++);
      lastKind = line.kind;
      if (recent.push(line.id) > REMEMBERED) recent.shift();
      const { text, id, kind, key } = line;
      const period = presenceLanguagePeriod(moment.minutes);
      return { text, id, kind, matchedTags: kind === "tag" ? [key] : [], period };
    },
    get recentIds() {
      return [...recent];
    },
  };
}
