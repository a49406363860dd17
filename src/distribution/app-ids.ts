/** What the platforms call the apps and their makers. Made up: a deployment puts its own here. */
export const appIds = {
  wechat: "wx0000000000000000",
  cnAppleTeam: "0000000000",
  globalAppleTeam: "0000000001",
};
