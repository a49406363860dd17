import { clamp, finiteOr } from "../../../../lib/numbers.ts";
import {
  createPresenceLanguage,
  type LanguagePeriod,
  presenceLanguagePeriod,
} from "../../../presence/presence-language.ts";
import type { AmbientShot } from "./ambient-shot.ts";

const REMEMBERED = 12;

const OBJECT_LINES: [categories: RegExp, label: string, ...lines: string[]][] = [
  [
    /茶几/,
    "茶几旁",
    "把这一小片空闲，留给自己。",
    "日常的小事，在这里慢慢展开。",
    "闲坐一会儿，也算一个好计划。",
  ],
  [
    /桌/,
    "桌边",
    "思绪走得远一点，日子过得慢一点。",
    "下一件事，可以等一等。",
    "留一点空白，给还没出现的灵感。",
  ],
  [
    /窗/,
    "窗边",
    "隔着一扇窗，让思绪走远一点。",
    "在这里停一会儿，世界可以慢一点。",
    "这一边是家，那一边是远方。",
  ],
  [
    /植物|绿植|盆栽/,
    "绿意之间",
    "小小一片绿，也值得认真看看。",
    "靠近一点绿意，心情也松一点。",
    "把目光停在这里，慢慢呼吸。",
  ],
  [
    /灯/,
    "灯旁",
    "一个小小的角落，也有自己的温柔。",
    "目光停一停，日常也值得细看。",
    "把忙碌放远一点，把自己放近一点。",
  ],
  [
    /沙发|椅|凳/,
    "休息一角",
    "把肩膀放松，今天已经走了很远。",
    "不急着起身，再歇一小会儿。",
    "给自己留个位置，也留一点闲暇。",
  ],
  [
    /床/,
    "床边",
    "把今天的忙碌，轻轻放下。",
    "休息，也是一件值得认真的事。",
    "明天的事，留给明天。",
  ],
  [
    /柜|架/,
    "收藏一角",
    "喜欢的东西，慢慢都有了位置。",
    "把小小的喜欢，收进日常。",
    "这一角，藏着生活自己的秩序。",
  ],
];

const MOMENT_LINES: Record<LanguagePeriod | "any", string[]> = {
  morning: ["早晨还很长，先慢慢醒来。", "把今天的第一点空闲，留给自己。"],
  afternoon: ["午后不用填满，留一点时间发呆。", "忙碌之间，也可以有一小段空白。"],
  evening: ["把这一天的节奏，轻轻放慢。", "回到自己的步调，慢慢过今晚。"],
  night: ["夜深了，把心事放轻一点。", "让这一刻安静一些，再安静一些。"],
  any: [
    "换个角度，看看平常没留意的细节。",
    "就在这里，和自己待一会儿。",
    "慢一点，房间还有很多细节。",
  ],
};

/** Both texts are source texts. */
export interface Caption {
  label: string;
  text: string;
  source: "local-presence" | "local-object" | "local-moment";
}

export interface StoryMoment {
  shot?: Pick<AmbientShot, "subject" | "category">;
  activity?: string;
  minutes?: number;
  sequence?: number;
}

const momentLines = (minutes?: number) => MOMENT_LINES[presenceLanguagePeriod(minutes) ?? "any"];

/** Chooses the caption at a cut of the tour, from what is seen, who is there and the hour. */
export function createAmbientStory({ random = Math.random } = {}) {
  const language = createPresenceLanguage({ random });
  let recent: string[] = [];

  function choose(lines: string[]): string {
    const unheard = lines.filter((line) => !recent.includes(line));
    const pool = unheard.length > 0 ? unheard : lines.filter((line) => line !== recent.at(-1));
    const text =
      pool[Math.floor(clamp(finiteOr(random(), 0), 0, 1 - Number.EPSILON) * pool.length)];
    recent = [...recent, text].slice(-REMEMBERED);
    return text;
  }

  return {
    /** Every third cut stays without a caption. */
    select({ shot = {}, activity, minutes, sequence = 0 }: StoryMoment): Caption | null {
      if (sequence % 3 === 2) return null;
      const said =
        shot.subject === "resident" &&
        language.select({ activity, minutes, sleeping: activity === "sleep" });
      if (said) return { label: "此刻", text: said.text, source: "local-presence" };
      const row = OBJECT_LINES.find(([categories]) => categories.test(shot.category ?? ""));
      if (!row)
        return { label: "慢慢看", text: choose(momentLines(minutes)), source: "local-moment" };
      const [, label, ...lines] = row;
      return { label, text: choose(lines), source: "local-object" };
    },
  };
}

export type AmbientStory = ReturnType<typeof createAmbientStory>;
