/** What a resident says to itself. Walking, waking and standing keep their labels, which tell a state. */
export const SPEECH_LINES = {
  activity: {
    sleep: ["呼……呼……", "再睡五分钟……"],
    tired: ["眼皮有点沉了", "今天就到这里吧"],
    relax: ["坐下来就不想动了", "这个位置刚刚好", "什么都不做也很好"],
    read: ["再看一页就好", "这一段写得真好", "刚才看到哪儿了？"],
    plant: ["慢慢喝，别着急", "好像又长了一片叶子"],
    stretch: ["伸个懒腰，舒服多了", "肩膀该松一松了"],
    stroll: ["在屋里随便走走", "去那边看看"],
    idleLook: ["咦，你来啦", "越看越喜欢这里"],
  },
  period: {
    morning: ["早上的光真温柔", "新的一天，慢慢来"],
    afternoon: ["下午适合发发呆", "想喝一杯茶了"],
    evening: ["天色慢慢暗下来了", "晚饭吃什么好呢"],
    night: ["夜里好安静", "留一盏灯就够了"],
  },
  general: { any: ["在家真好", "不着急，时间还多", "有你在，挺好的"] },
  tag: {
    sunlit: ["白天这里总是亮堂堂的"],
    nostalgia: ["旧东西都有故事"],
    wander: ["下一次去哪儿呢"],
    dream: ["像还在梦里一样"],
    sweet: ["连空气都是甜的"],
    artful: ["每个角落都像一幅画"],
    blank: ["东西少了，心就宽了"],
    sea_salt: ["好像能听见海浪"],
    wind: ["有一阵风经过"],
    urban: ["城市再忙，这里也不忙"],
    forest: ["像住在树林里"],
    hidden: ["这里只有我们知道"],
  },
} satisfies Record<string, Record<string, string[]>>;
