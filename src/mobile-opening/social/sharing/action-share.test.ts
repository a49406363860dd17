/*
 * Checks which links a room may be shared or roamed by, and how the share action behaves when the
 * clipboard and the share sheet succeed, are closed or never answer. The link tests compare whole
 * addresses or the refusal's message. The action tests run on fake timers with a fake browser, so
 * the wait for a silent platform passes at once.
 */
import { afterEach, describe, expect, test, vi } from "vitest";
import { config } from "../../../distribution/deployment-config.ts";
import { deploymentOrigins as origins } from "../../../distribution/deployment-origins.ts";
import { abortError } from "../../../lib/abort.ts";
import type { ShareEntry } from "../../reads/share-locator.ts";
import { catalogRoom, publishedRoom, shareId } from "../test-rooms.ts";
import { openingRoamIdentity, openingShareUrl, shareOpening } from "./action-share.ts";

const PAGE = "https://page.example/app/";
const id = shareId("a");
const scope = `id=${id}&source=ruskel_tool&env=prod`;
const NO_LINK = "此空间暂时没有可用的分享链接";

describe("links", () => {
  // Without an entry the room's id alone makes the link; otherwise the kind of entry decides the
  // path and the query.
  test.each<[ShareEntry | null, string]>([
    [null, `/?id=${id}`],
    [{ kind: "short", id: "st_x" }, "/?p=st_x"],
    [{ kind: "ruskel", id }, `/?source=ruskel&id=${id}`],
    [{ kind: "ruskel_tool", id }, `/tolvane/?source=ruskel_tool&id=${id}&env=prod&product=tolvane`],
  ])("an unpublished room is shared as it was entered: %j", (entry, rest) => {
    expect(openingShareUrl(PAGE, catalogRoom(), entry)).toBe(origins.cnShare + rest);
  });

  test("a stored link is rewritten to its one public form", () => {
    const room = publishedRoom();
    // The stored form names the publication and lacks the product; the public form drops the one,
    // adds the other and moves to /tolvane/.
    room.publicShareUrl = `${origins.cnShare}/?publication_id=${room.publicationId}&${scope}`;
    expect(openingShareUrl(PAGE, room)).toBe(
      `${origins.cnShare}/tolvane/?${scope}&product=tolvane`,
    );
  });

  // The rows vary the host, the scheme or the port, or append one thing to the link, such as a
  // fragment, a second id or an unlisted key. Sharing and roaming must refuse them alike.
  test.each([
    null,
    `https://evil.example/?${scope}`,
    `javascript:alert(1)//${origins.cnShare}/?${scope}`,
    `${origins.cnShare.replace("https", "http")}/?${scope}`,
    `${origins.cnShare}:8443/?${scope}`,
    ...["#x", `&id=${id}`, "&product=other", "&publication_id=1", "&next=x", "\n"].map(
      (extra) => `${origins.cnShare}/?${scope}${extra}`,
    ),
  ])("the stored link %j is neither shared nor roamed", (publicShareUrl) => {
    const room = publishedRoom("a", { publicShareUrl });
    expect(() => openingShareUrl(PAGE, room)).toThrow(NO_LINK);
    expect(() => openingRoamIdentity(PAGE, room)).toThrow(NO_LINK);
  });

  test("a global build shares only what its own publisher baked", () => {
    const settings = {
      ...config,
      shareReceiverOrigin: origins.globalShare,
      ruskelToolApiBase: `${origins.globalProductionApi}/tolvane/api/v1`,
    };
    const bakedAt = (store: string) => {
      const room = publishedRoom("a", { publicShareUrl: `${origins.globalShare}/?${scope}` });
      // The link is the same for both rooms; only the store that holds the results tells them
      // apart.
      room.source.resultsUrl = `${store}/room-bake-compute/${id}/${id}/results.json`;
      return room;
    };
    const own = bakedAt(origins.globalModelStore);
    expect(openingShareUrl(PAGE, own, null, settings)).toContain(`${origins.globalShare}/tolvane/`);
    expect(openingRoamIdentity(PAGE, own, null, settings)).toEqual({});
    for (const room of [bakedAt(origins.cnModelStore), catalogRoom()])
      expect(() => openingShareUrl(PAGE, room, null, settings)).toThrow("当前空间漫游身份无效");
    // The same room was shared above without an entry; a hint that names another publication is
    // enough to refuse it.
    const hinted: ShareEntry = { kind: "ruskel_tool", id, publicationIdHint: "other" };
    expect(() => openingShareUrl(PAGE, own, hinted, settings)).toThrow(NO_LINK);
  });
});

describe("the share action", () => {
  afterEach(() => void vi.useRealTimers());
  // The abort error of `closed` counts as the visitor's cancelling, and `silent` never settles, so
  // only the time limit ends the wait for it.
  const answers = {
    done: async () => {},
    closed: () => Promise.reject(abortError()),
    silent: () => new Promise<void>(() => {}),
  };
  type Answer = keyof typeof answers;

  // Makes a new browser object each time. Unsettled operations are remembered by that object, so a
  // silent sheet in one row does not block the next.
  function prepare(copy: Answer, share: Answer) {
    vi.useFakeTimers();
    const browser = {
      clipboard: { writeText: vi.fn(answers[copy]) },
      share: vi.fn(answers[share]),
    };
    return { url: "link", title: "t", browser, notify: vi.fn(), manualCopy: vi.fn() };
  }

  // The last column is the notice. When both are closed there is none, yet the link is still
  // offered for copying by hand.
  test.each<[Answer, Answer, string | undefined]>([
    ["done", "closed", "空间链接已复制"],
    ["done", "silent", "空间链接已复制，系统分享结果尚未确认。"],
    ["closed", "silent", "系统分享尚未结束，结果未确认，请手动复制链接。"],
    ["silent", "done", "复制结果尚未确认，请手动复制链接。"],
    ["closed", "closed", undefined],
  ])("clipboard %s, sheet %s", async (copy, share, notice) => {
    const options = prepare(copy, share);
    const outcome = shareOpening(options);
    expect(options.browser.clipboard.writeText).toHaveBeenCalledBefore(options.browser.share);
    // No timeout is given, so the default wait of 10 seconds applies and a silent answer becomes
    // pending exactly here.
    await vi.advanceTimersByTimeAsync(10_000);
    expect(await outcome).toMatchObject({ copied: copy === "done", cancelled: share === "closed" });
    // Without a notice there is no last call, which gives the undefined of the last row.
    expect(options.notify.mock.lastCall?.[0]).toBe(notice);
    expect(options.manualCopy).toHaveBeenCalledTimes(copy === "done" ? 0 : 1);
  });

  test("an unsettled sheet is not opened again, and a room that has gone hears nothing", async () => {
    const options = prepare("done", "silent");
    let isActive = true;
    void shareOpening({ ...options, isActive: () => isActive });
    // The room goes after both operations have begun, so the action still runs to its end but must
    // stay quiet.
    isActive = false;
    await vi.advanceTimersByTimeAsync(10_000);
    expect(options.notify).not.toHaveBeenCalled();
    // The same browser object again: its clipboard has settled and copies once more, while the
    // open sheet is reported as pending at once, with no second call and no timer to advance.
    expect(await shareOpening(options)).toMatchObject({ copied: true, pending: true });
    expect(options.browser.share).toHaveBeenCalledOnce();
  });
});
