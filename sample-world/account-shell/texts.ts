/** The stand-in's own few texts; the page's catalogues know nothing of it. */
const english = {
  entrance: {
    title: "Local sample account",
    text: "There is no account service on this machine. The sample account exists only in this browser.",
  },
  account: {
    title: "Local sample account",
    text: "It exists only in this browser. Nothing is sent anywhere.",
  },
  elsewhere: {
    title: "Not part of this project",
    text: "This opens in the account product, which a local start doesn't have.",
  },
  signIn: "Use the sample account",
  signOut: "Sign out",
  lookAround: "Look around first",
  close: { id: "close", label: "Close" },
};

const chinese: typeof english = {
  entrance: {
    title: "本地示例账号",
    text: "这台电脑上没有账号服务，示例账号只存在于当前浏览器。",
  },
  account: {
    title: "本地示例账号",
    text: "它只存在于当前浏览器，不会向任何地方发送数据。",
  },
  elsewhere: {
    title: "不在本项目中",
    text: "这项功能属于账号产品，本地启动时没有。",
  },
  signIn: "使用示例账号",
  signOut: "退出登录",
  lookAround: "先逛逛",
  close: { id: "close", label: "关闭" },
};

export const shellTexts = () =>
  document.documentElement.lang.startsWith("zh") ? chinese : english;
