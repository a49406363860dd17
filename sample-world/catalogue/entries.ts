import {
  REVIEWED_ROOMS,
  type ReviewedRoomName,
} from "../../src/mobile-opening/furniture/props/reviewed-rooms.ts";
import type { RepeatedRoomKey, RoomKey } from "../rooms/index.ts";
import { ROUTINE_ROOM_ID } from "../routine-room/routine-room.ts";
import type { PlazaWireRow } from "../world-format.ts";
import { wellKnownRoom } from "./well-known-room.ts";

/** A published room: what its owner says about it. */
export interface Entry {
  title: string;
  elements: readonly string[];
  text?: string;
  story?: string;
  /** Fixed share id, by which other modules know this room. */
  share?: string;
  /** Its words name the colours that the room was built in. */
  asBuilt?: true;
  /** What its row has in the place of made-up values. */
  row?: Partial<PlazaWireRow>;
}

const living: Entry[] = [
  {
    title: "阳光先到沙发这边",
    elements: ["sunlit", "blank"],
    text: "早上九点，光正好落在地毯上。",
  },
  {
    title: "客厅里养了一棵琴叶榕",
    elements: ["forest", "sunlit"],
    text: "每周三浇水，一年长高了二十厘米。",
    story: "搬进来那天只有它和一张沙发。\n现在它快要碰到窗帘杆了，我也终于把书都拆了箱。",
  },
  {
    title: "周末不出门",
    elements: ["nostalgia", "blank"],
    text: "一壶茶，一本书，窗外是花园。",
  },
  {
    title: "人字拼地板的家",
    elements: ["nostalgia"],
    text: "老房子留下的地板，重新打磨了一遍。",
  },
  { title: "一杯茶的下午", elements: ["sunlit", "nostalgia"] },
  {
    title: "鼠尾草色沙发",
    asBuilt: true,
    elements: ["forest", "artful"],
    text: "绿色的家具比想象中好搭。",
  },
  {
    title: "猫最喜欢的那块光",
    elements: ["sunlit", "sweet"],
    text: "太阳走到哪里，它就睡到哪里。",
    story:
      "窗边那块光每天会慢慢挪动，从地板到地毯，再到小圆凳。\n看着猫跟着它搬家，是我最放松的时候。",
  },
  {
    title: "书架下的小角落",
    elements: ["hidden", "nostalgia"],
    text: "睡前总要来这里坐一会儿。",
  },
  {
    title: "傍晚六点的客厅",
    elements: ["dream", "sunlit"],
    text: "一天里颜色最好看的半小时。",
  },
  { title: "把花园请进窗里", elements: ["forest", "wind"] },
  {
    title: "租来的房子，自己的客厅",
    elements: ["urban", "blank"],
    text: "没有打一个钉子，只换了灯和布。",
    story: "房子是租的，日子不是。\n换掉白灯泡的那天晚上，我第一次觉得这里是家。",
  },
  { title: "慢慢亮起来的灯", elements: ["hidden", "dream"] },
  {
    title: "爸妈来住的那个月",
    elements: ["nostalgia", "sweet"],
    text: "边柜上的花是妈妈插的。",
  },
  {
    title: "木头、陶罐和风",
    elements: ["wind", "blank"],
    text: "喜欢会慢慢变旧的东西。",
  },
  { title: "新家第一晚", elements: ["wander", "dream"], text: "灯一开，心就定下来了。" },
  { title: "橘色小圆凳", elements: ["sweet", "artful"] },
  { title: "看得见树的客厅", elements: ["forest", "sunlit"], text: "四季都在窗户里换。" },
  {
    title: "留一盏灯等你",
    elements: ["sweet", "nostalgia"],
    text: "晚归的人，一推门就看得见。",
  },
];

const bedroom: Entry[] = [
  wellKnownRoom,
  {
    title: "枕边有山",
    elements: ["wander", "wind"],
    text: "醒来第一眼是远处的山。",
    story: "以前出门旅行是为了看山，现在躺着就能看见。\n天气好的早上，能数出三层。",
  },
  { title: "睡到自然醒", elements: ["sunlit", "sweet"] },
  { title: "亚麻与胡桃木", elements: ["nostalgia", "blank"], text: "只用了三种材料。" },
  {
    title: "床头两盏灯",
    elements: ["sweet", "hidden"],
    text: "你看你的书，我听我的雨。",
  },
  {
    title: "读到一半的小说",
    share: ROUTINE_ROOM_ID,
    asBuilt: true,
    elements: ["hidden", "dream"],
    text: "床头那本已经看了三个月。",
    story: "每晚只读两页就困了，所以这本书很耐看。\n灯关掉以后，窗外是很深的蓝。",
  },
  {
    title: "山里的第二个家",
    elements: ["forest", "wander"],
    text: "周五下班，开两个小时的车。",
  },
  { title: "下雨天适合赖床", elements: ["dream", "sea_salt"] },
  { title: "虎尾兰长高了", elements: ["forest", "sunlit"], text: "它占了最好的位置。" },
  {
    title: "给自己铺一张好床",
    elements: ["blank", "sweet"],
    text: "一天有三分之一的时间在这里。",
  },
  {
    title: "半墙雾蓝",
    asBuilt: true,
    elements: ["artful", "sea_salt"],
    text: "刷到一米二的地方刚刚好。",
  },
  {
    title: "十点以后不看手机",
    elements: ["blank", "hidden"],
    text: "试了一个星期，睡得很好。",
  },
  { title: "圆镜里的早晨", elements: ["sweet", "sunlit"] },
  {
    title: "安静得听见风",
    elements: ["wind", "blank"],
    text: "窗开一条缝，窗帘会自己动。",
    story: "从很吵的路口搬到这里，头几天反而睡不着。\n后来习惯了风声，就再也不想搬走了。",
  },
  {
    title: "旧毯子，新房间",
    elements: ["nostalgia", "sweet"],
    text: "外婆织的毯子，跟着我搬了四次家。",
  },
  {
    title: "写信的小书桌",
    elements: ["nostalgia", "artful"],
    text: "桌面只放得下一封信和一杯咖啡。",
  },
  { title: "窗外是群山", elements: ["wander", "wind"] },
  { title: "晚安，房间", elements: ["dream", "hidden"], text: "灯一盏一盏关掉。" },
];

const studio: Entry[] = [
  {
    title: "窗边工作室",
    elements: ["artful", "urban"],
    text: "整面的窗，留给画画的人。",
    share: "b5419c1ab1e941c39ef1209d911505d6",
  },
  {
    title: "落地窗前画一整天",
    elements: ["artful", "sunlit"],
    text: "影子从左边走到右边，一张画就完成了。",
    story: "画架的位置每小时要挪一次，因为太阳在走。\n画得最好的总是下午四点那一张。",
  },
  { title: "芥末黄沙发", asBuilt: true, elements: ["artful", "sweet"], text: "客人都想坐的位置。" },
  { title: "城市在窗外", elements: ["urban", "wander"] },
  { title: "颜料还没干", elements: ["artful", "dream"], text: "小心画架。" },
  {
    title: "自由职业第三年",
    elements: ["urban", "blank"],
    text: "终于有了一张像样的桌子。",
    story: "第一年在咖啡馆，第二年在餐桌，第三年有了这间屋子。\n最贵的是窗，最值的也是窗。",
  },
  {
    title: "洞洞板收纳术",
    elements: ["urban", "blank"],
    text: "东西都挂起来，桌子就空了。",
  },
  {
    title: "把春天挂在墙上",
    elements: ["forest", "artful"],
    text: "挂毯上的叶子不会落。",
  },
  { title: "楼下就是地铁", elements: ["urban"], text: "末班车过去，就该收工了。" },
  { title: "桦木与水泥", elements: ["blank", "urban"] },
  { title: "加班也要有好光", elements: ["urban", "hidden"], text: "台灯比咖啡管用。" },
  {
    title: "夜里的城市灯火",
    elements: ["urban", "dream"],
    text: "每一格亮着的窗，都有人在忙。",
  },
  { title: "一个人的画室", elements: ["artful", "hidden"] },
  {
    title: "唱片听到第二面",
    elements: ["nostalgia", "artful"],
    text: "翻面的时候，正好起来走一走。",
    story: "矮柜里一半是书，一半是唱片。\n画不下去的时候就放一张，听完再说。",
  },
  { title: "画架搬到太阳底下", elements: ["sunlit", "artful"] },
  {
    title: "二十平米的梦想",
    elements: ["dream", "urban"],
    text: "不大，但每一寸都用得上。",
  },
  {
    title: "四点钟的影子",
    elements: ["sunlit", "blank"],
    text: "窗格的影子会爬到沙发上。",
  },
  { title: "灵感来得很慢", elements: ["hidden", "artful"], text: "先坐一会儿，不着急。" },
];

export const entries: Record<RepeatedRoomKey, readonly Entry[]> = { living, bedroom, studio };

/** The rooms that have props of their own. `name` is what these call them. */
export const REVIEWED_ENTRIES = {
  records: {
    name: "bedroom",
    share: REVIEWED_ROOMS.bedroom.roomId,
    title: "黑胶卧室",
    elements: ["nostalgia", "artful"],
    text: "睡前放一面唱片，相框里的照片自己会翻。",
  },
  cafe: {
    name: "cafe",
    share: REVIEWED_ROOMS.cafe.roomId,
    title: "街角咖啡馆",
    elements: ["urban", "sweet"],
    text: "吧台上有留言本，也可以挑一张碟。",
  },
  study: {
    name: "greyblue",
    share: REVIEWED_ROOMS.greyblue.roomId,
    title: "灰蓝书房",
    elements: ["sea_salt", "hidden"],
    text: "关掉屏幕，开一盏灯，读几页书。",
  },
} satisfies Record<string, Entry & { name: ReviewedRoomName }>;

/** Words for the titles of as many further rooms as a test asks for. */
export const spare = {
  when: [
    "清晨",
    "午后",
    "傍晚",
    "入夜",
    "周末",
    "雨天",
    "初夏",
    "深秋",
    "立春",
    "冬日",
    "晴天",
    "假期",
  ],
  what: {
    living: ["客厅", "沙发", "书架", "木地板", "茶几", "窗帘", "落地灯"],
    bedroom: ["卧室", "枕头", "床头灯", "亚麻被", "小书桌", "圆镜", "山景"],
    studio: ["画室", "书桌", "画架", "落地窗", "挂毯", "工具柜", "天际线"],
    records: ["唱机", "唱片墙", "圆地毯", "单人椅", "旅行海报", "柚木桌", "暖光灯"],
    cafe: ["咖啡馆", "吧台", "咖啡机", "格子地砖", "小黑板", "蛋糕架", "小圆桌"],
    study: ["书房", "书墙", "蓝地毯", "阅读灯", "边柜", "版画", "打开的书"],
  } satisfies Record<RoomKey, readonly string[]>,
};
