/** What made-up visitors have said, the same in every run. */
import { nicknames } from "../catalogue/people.ts";
import { createRandom, seedOf } from "../random.ts";

/** In Chinese and in English. */
export const remarks: readonly (readonly [string, string])[] = [
  ["傍晚的光落进来那一下，太温柔了。", "The way the evening light comes in is so gentle."],
  ["想在这里坐一下午，什么都不做。", "I could sit here all afternoon doing nothing."],
  ["木头的颜色选得真好，是橡木吗？", "Lovely colour on the wood. Is it oak?"],
  ["切到夜晚更好看，灯一开就有家的感觉。", "Even better at night. Lamps on, and it’s home."],
  ["收藏了，下个月搬家就照这个布置 🏡", "Saved. I’m moving next month and copying this 🏡"],
  ["东西不多，但每一件都放得刚刚好。", "Not many things, and each one just where it belongs."],
  ["我家猫一定会霸占窗边那个位置。", "My cat would claim that spot by the window at once."],
  ["这个配色很耐看，住久了也不会腻。", "Colours you wouldn’t tire of, even after years."],
  ["下雨天待在这里，应该很舒服吧。", "This must be wonderful on a rainy day."],
  ["动线很顺，小户型也可以参考。", "It flows so well. Good ideas for a small flat, too."],
  ["有点像外婆家，一下子安静下来了。", "A little like my grandmother’s. It calmed me right down."],
  ["再加一盏落地灯就完美了。", "One more floor lamp and it would be perfect."],
  ["转了一圈，每个角度都能当壁纸。", "Turned it all the way round: every angle is a wallpaper."],
  ["加班到现在，进来歇五分钟。", "Working late, so I came in for a five-minute rest."],
  ["留白留得真舒服，学到了。", "So much room to breathe. Taking notes."],
  ["已经发给室友了，她说周末就动手。", "Sent it to my flatmate. She says we start this weekend."],
  ["早上在这儿喝杯咖啡，一天都会很好 ☕", "One morning coffee here would set up the whole day ☕"],
];

export interface StoredComment {
  id: string;
  /** One text, or one of the `remarks`. */
  content: string | readonly [string, string];
  author: { nickname: string; source: string; user_id?: string };
  created_at: string;
  /** Only editors' samples have it. */
  age_label?: string;
}

const DAY_MS = 86_400_000;

/** Newest first: one a day, or as many as come in two months. */
export function sampleComments(publicationId: string, count: number, now: number): StoredComment[] {
  const random = createRandom(seedOf(`comments ${publicationId}`));
  const firstRemark = Math.floor(random() * remarks.length);
  const firstPerson = Math.floor(random() * nicknames.length);
  const daysApart = Math.min(1, 60 / count);
  return Array.from({ length: count }, (_, index) => {
    const person = (firstPerson + index * 7) % nicknames.length;
    const nickname = nicknames[person]!;
    const age = (index + 1) * daysApart;
    const isSample = index % 4 === 3;
    return {
      id: `${publicationId}-${index}`,
      content: remarks[(firstRemark + index * 5) % remarks.length]!,
      author: isSample
        ? { nickname, source: "seed" }
        : { nickname, source: "user", user_id: `sample-${person + 1}` },
      created_at: new Date(now - (age + random() * 0.9 * daysApart) * DAY_MS).toISOString(),
      ...(isSample && { age_label: `${Math.ceil(age)}天前` }),
    };
  });
}
