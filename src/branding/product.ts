export interface ProductRecord {
  readonly schema: 1;
  readonly displayName: string;
  readonly chineseName: string;
  readonly englishName: string;
  readonly bundleId: string;
  /** One zh-CN line that places the product. */
  readonly positioning: string;
  readonly slogan: LocalizedCopy;
  readonly description: LocalizedCopy;
}

type LocalizedCopy = Readonly<Record<"zh-CN" | "en-US", string>>;

export const product: ProductRecord = Object.freeze({
  schema: 1,
  displayName: "曜汀AI",
  chineseName: "曜汀AI",
  englishName: "Tolvane",
  bundleId: "com.halvorn.tolvane",
  positioning: "虚拟空间社交与审美分享平台",
  slogan: Object.freeze({
    "zh-CN": "推开门，看看别人怎样生活",
    "en-US": "Open a door, see how others live",
  }),
  description: Object.freeze({
    "zh-CN": "在曜汀AI里逛遍光影流转的三维房间，遇见住在里面的人，也布置一间自己的空间。",
    "en-US":
      "Wander through 3D rooms as their light turns from day to night, meet the people who live there, and furnish a space of your own.",
  }),
});
