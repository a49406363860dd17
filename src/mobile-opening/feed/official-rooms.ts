export type OfficialRoom = {
  /** Share id; also names the cover that ships with the page. */
  id: string;
  /** External id in the catalogue. */
  sourceKey: string;
  /** zh-CN title as the catalogue gives it. */
  source: string;
  /** Reviewed English title. */
  text: string;
  elements: readonly string[];
};

/** The official rooms in the order in which the start-up art shows them. */
export const officialRooms: readonly OfficialRoom[] = Object.freeze([
  {
    id: "a5bd9d6368034bd4a8a243cab9548f1c",
    sourceKey: "original:1",
    source: "晨光客厅",
    text: "Morning Light",
    elements: ["sunlit", "blank"],
  },
  {
    id: "27c5c62adc93488dbaaa2ae057adec95",
    sourceKey: "original:10",
    source: "云朵卧室",
    text: "Cloud Bedroom",
    elements: ["dream", "sweet"],
  },
  {
    id: "6beb06b606b14f14aae1ce0d1b78a1d9",
    sourceKey: "original:11",
    source: "窗边画室",
    text: "Studio by the Window",
    elements: ["artful", "sunlit"],
  },
  {
    id: "f432b4017e6c4998b8c72693427032a7",
    sourceKey: "original:12",
    source: "午后沙发角",
    text: "Afternoon Sofa Corner",
    elements: ["nostalgia"],
  },
  {
    id: "56d78e3be95444d7b23276b5c565560a",
    sourceKey: "original:2",
    source: "月光卧室",
    text: "Moonlit Bedroom",
    elements: ["dream", "hidden"],
  },
  {
    id: "6f984d61f8cc4ec8892a11fa76391da9",
    sourceKey: "original:3",
    source: "灯下工作室",
    text: "Lamplit Studio",
    elements: ["urban", "artful"],
  },
  {
    id: "3dd9a2ca95ef4cf7a636a90cb0b0092c",
    sourceKey: "original:4",
    source: "绿植客厅",
    text: "Living with Plants",
    elements: ["forest", "sunlit"],
  },
  {
    id: "01ad0dfd75e9422d86fa2b3d7c9b7ae8",
    sourceKey: "original:5",
    source: "海风小屋",
    text: "Sea Breeze Cabin",
    elements: ["sea_salt", "wind"],
  },
  {
    id: "09ac53f8fdac4244ae5dfdabbec6156d",
    sourceKey: "original:6",
    source: "暖木书房",
    text: "Warm Wood Study",
    elements: ["nostalgia", "artful"],
  },
  {
    id: "1466cf97f7084e4eabade2bfdeb44b9f",
    sourceKey: "original:7",
    source: "慢生活起居室",
    text: "Slow Living Room",
    elements: ["blank", "wind"],
  },
  {
    id: "2136f383aa2645e096e4677ec77d5a4c",
    sourceKey: "original:8",
    source: "旅人的卧室",
    text: "The Traveller’s Bedroom",
    elements: ["wander", "nostalgia"],
  },
  {
    id: "2f466a7f1bee4e89a4693ddb7aa5d9dd",
    sourceKey: "original:9",
    source: "雨夜书桌",
    text: "A Desk on a Rainy Night",
    elements: ["urban", "hidden"],
  },
]);
