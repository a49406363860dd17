import { expect, onTestFinished, test, vi } from "vitest";
import { deploymentOrigins } from "../../../distribution/deployment-origins.ts";
import { sendPageEvent } from "../../../lib/page-events.ts";
import { catalogRoom, publishedRoom, shareId } from "../test-rooms.ts";
import { openingWorkUrl } from "./mini-host-navigation.ts";
import {
  miniSpaceShareRoute,
  openMiniClipboardEntry,
  openMiniSpaceShare,
} from "./mini-program-share.ts";
import { loadMiniShareSdk, type MiniHost, type MiniProgram } from "./mini-sdk.ts";
import { syncMiniShareCard } from "./mini-share-card.ts";
import { mountMiniStartup } from "./mini-startup.ts";
import { createRoomSharePublisher } from "./room-share-publisher.ts";

const id = shareId("a");
const url = `${deploymentOrigins.cnShare}/?id=${id}`;

/** A top window inside the mini-program, with an address of its own and an SDK that agrees. */
function playHost() {
  const sdk = {
    getEnv: vi.fn<MiniProgram["getEnv"]>((answer) => answer({ miniprogram: true })),
    navigateTo: vi.fn<MiniProgram["navigateTo"]>(({ success }) => success()),
    postMessage: vi.fn(),
  };
  const location = new URL("https://page.example/#kept=1");
  const history = {
    state: null,
    replaceState: (_: unknown, _title: string, href: unknown) => Object.assign(location, { href }),
  };
  const root = Object.assign(new EventTarget(), {
    __wxjs_environment: "miniprogram",
    wx: { miniProgram: sdk },
    navigator,
    document,
    location,
    history,
  }) as unknown as MiniHost;
  Object.assign(root, { parent: root });
  return { root, sdk, address: { page: location, history } };
}

test.each([
  [
    "?p=st_1&wechat_login=1&media_album=2&release=4&miniapp=1.2.3",
    "&miniapp=1.2.3&release=4&wechat_login=1",
  ],
  ["?miniapp=1.2.3&miniapp=1.2.3&release=4&media_album=1", ""],
])("of %s only whole launch parameters travel along", (search, rest) => {
  const next = openingWorkUrl("https://page.example/o/home.js#x", id, search);
  expect(next).toBe(`https://page.example/o/index.html?room=${id}${rest}`);
});

test("the share route takes a hostile title, but no foreign link", () => {
  const route = miniSpaceShareRoute(url, ` <a>\n${"🏡".repeat(5000)}`, { environment: "test" });
  const query = new URLSearchParams(route.split("?")[1]);
  expect([...query.values()]).toEqual([id, "test", `a${"🏡".repeat(49)}\ufffd`]);
  for (const link of [`https://evil.example/?id=${id}`, `${url}&env=test`, `${url}&product=x`])
    expect(() => miniSpaceShareRoute(link)).toThrow("空间分享地址无效");
});

test("the card names the room without signed addresses, and goes with it", () => {
  const { address } = playHost();
  const room = publishedRoom("a", { thumbnailUrl: "https://img.example/a.jpg?signature=1" });
  const scene = syncMiniShareCard(room, null, address);
  const card = new URLSearchParams(address.page.hash).get("marquil-card")!;
  expect(JSON.parse(card)).toEqual({ scene: { id, source: "ruskel_tool" }, title: "客厅" });
  expect(scene).toEqual(JSON.parse(card).scene);
  syncMiniShareCard(undefined, null, address);
  expect(address.page.hash).toBe("#kept=1&marquil-share=%7B%7D");
  syncMiniShareCard(catalogRoom(), null, { ...address, canonicalWeb: true });
  expect(address.page.hash).toBe("#kept=1");
});

test("only the latest cover is posted, once, and the share page gets its ticket", async () => {
  const { root, sdk } = playHost();
  const publisher = createRoomSharePublisher({ root });
  const capture = () => "data:image/jpeg;base64,AA";
  const publish = (key: string) =>
    publisher.publish({ key, scene: { id, env: "prod" }, capture, active: () => true });
  expect(await Promise.all(["old", "new", "new"].map(publish))).toEqual([false, true, false]);
  expect(await publish("new")).toBe(false);

  const opens = [openMiniSpaceShare({ url, root }), openMiniClipboardEntry({ root })];
  expect(await Promise.all(opens)).toEqual(["opened", "pending"]);
  const route = new URLSearchParams(sdk.navigateTo.mock.lastCall![0].url);
  expect(route.get("cover_ticket")).toBe(sdk.postMessage.mock.lastCall![0].data.ticket);
  publisher.clear();
  expect(await publish("new")).toBe(true);
});

test("nothing is opened in a browser, by a silent host, or after the visitor has left", async () => {
  expect(await openMiniSpaceShare({ url })).toBe("web");
  const { root, sdk } = playHost();
  sdk.getEnv.mockImplementationOnce((answer) => {
    root.dispatchEvent(new Event("pagehide"));
    answer({ miniprogram: true });
  });
  expect(await openMiniClipboardEntry({ root })).toBe("unavailable");
  sdk.getEnv.mockImplementation(() => {});
  expect(await openMiniSpaceShare({ url, root, timeoutMs: 1 })).toBe("unavailable");
  expect(sdk.navigateTo).not.toHaveBeenCalled();
});

test("callers share one SDK script, and a failed one is tried again", async () => {
  // Scripts of a document without a window are never fetched.
  const doc = document.implementation.createHTMLDocument();
  const host = { document: doc } as MiniHost;
  const loads = Promise.all([loadMiniShareSdk(host), loadMiniShareSdk(host)]);
  expect(doc.scripts.length).toBe(1);
  doc.scripts[0]!.dispatchEvent(new Event("error"));
  await expect(loads).rejects.toThrow("sdk-unavailable");
  const again = loadMiniShareSdk(host);
  doc.scripts[0]!.dispatchEvent(new Event("load"));
  expect(await again).toBeUndefined();
});

test("the start-up overlay holds the page until the room is there, and ends once", async () => {
  expect(mountMiniStartup()).toBeNull();
  const { href } = location;
  history.replaceState(null, "", "?miniapp=1.2.3");
  onTestFinished(() => history.replaceState(null, "", href));
  document.body.innerHTML = '<div id="viewport"></div><aside inert></aside>';
  const viewport = document.querySelector<HTMLElement>("#viewport")!;
  mountMiniStartup({ logo: "data:," });
  sendPageEvent("marquil:opening-failed", { stage: "module" });
  expect([viewport.inert, document.querySelector("button")!.hidden]).toEqual([true, false]);

  viewport.dataset.loadState = "ready";
  await Promise.resolve();
  viewport.dataset.loadState = "empty";
  await expect.poll(() => document.querySelector("#mini-startup")).toBeNull();
  sendPageEvent("marquil:opening-ready");
  expect(document.documentElement.dataset.openingExit).toBe("ready");
  expect([viewport.inert, document.querySelector("aside")!.inert]).toEqual([false, true]);
});
