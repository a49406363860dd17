import { expect, test } from "vitest";
import { createTestHome } from "../test-home.ts";
import { createCaption } from "./caption.ts";

const PORTRAIT = (colour: string) =>
  `data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' width='1' height='1' fill='${colour}'/>`;

function describe(fields: object) {
  const { home, ops } = createTestHome(createCaption);
  ops.startCaption();
  ops.startLocationFeed();
  const show = (next: object) => {
    const room = { id: "a", title: "客厅", source: { kind: "catalog" }, ...next };
    Object.assign(home.state.list, { current: room });
    ops.renderCaption();
    ops.showProfile();
    return room;
  };
  return { home, ops, show, room: show(fields) };
}

test("the neighbour's page repeats the caption for its own room, without the visitor's distance", async () => {
  const location = { city: "杭州", district: "西湖区", country_code: "CN", source: "live_user" };
  const { home, ops, room } = describe({ community: { location, description: "晨光" } });
  const locate = () =>
    home.elements.caption.querySelector<HTMLButtonElement>(".room-distance-settings")!;
  expect(locate().hidden).toBe(false);
  home.elements.phone.dataset.workLocationStatus = "locating";
  await expect.poll(() => locate().disabled).toBe(true);
  const neighbor = document.createElement("div");
  ops.renderFeedNeighbor(neighbor, { ...room, title: "<b>卧室</b>" } as never, 16);
  const caption = neighbor.querySelector<HTMLElement>(".room-caption")!;
  expect(neighbor.querySelector("[id], [aria-live], b")).toBe(null);
  expect(caption.style.top).toBe("16px");
  expect(caption.querySelector("h2")!.textContent).toBe("<b>卧室</b>");
  expect(caption.querySelector<HTMLElement>(".room-distance-settings")!.hidden).toBe(true);
  expect(home.elements.caption.querySelector("h2")!.textContent).toBe("客厅");
});

test("the author's chip shows the latest author, whatever portrait arrives last", async () => {
  const { home, ops, show } = describe({ profile: null });
  const avatar = home.elements.authorProfile.querySelector(".author-avatar")!;
  expect(avatar.textContent).toBe("T");
  show({ profile: { nickname: "山茶", avatarUrl: PORTRAIT("red") } });
  expect(avatar.textContent).toBe("山");
  show({ profile: { nickname: "阿柚", avatarUrl: PORTRAIT("blue") } });
  await expect.poll(() => avatar.querySelector("img")?.src).toContain("blue");
  await new Promise((done) => setTimeout(done, 50));
  const portrait = avatar.querySelector("img");
  expect(portrait?.src).toContain("blue");
  ops.showProfile();
  expect(avatar.querySelector("img")).toBe(portrait);
});
