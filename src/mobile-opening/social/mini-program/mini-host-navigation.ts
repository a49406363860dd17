/** The mini-program's launch parameters. They are hints for navigation, never a proof of the host. */
export const MINI_VERSION = /^\d+\.\d+\.\d+$/;

type Pair = [key: string, value: string];

export function miniHostParameters(search = ""): Pair[] {
  const query = new URLSearchParams(search);
  const single = (key: string, form: RegExp): Pair[] => {
    const [value = "", ...others] = query.getAll(key);
    return others.length === 0 && form.test(value) ? [[key, value]] : [];
  };
  const launch = [...single("miniapp", MINI_VERSION), ...single("release", /^\d+$/)];
  if (launch.length < 2) return [];
  return [...launch, ...single("media_album", /^1$/), ...single("wechat_login", /^1$/)];
}

/** The opening page for another room: the launch parameters travel along, and nothing else does. */
export function openingWorkUrl(moduleUrl: string, roomId: string, search = ""): string {
  const query = new URLSearchParams([["room", roomId], ...miniHostParameters(search)]);
  return new URL(`./index.html?${query}`, moduleUrl).href;
}
