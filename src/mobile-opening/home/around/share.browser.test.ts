import { expect, onTestFinished, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { catalogRoom } from "../../social/test-rooms.ts";
import { createTestHome } from "../test-home.ts";
import { createShare } from "./share.ts";

test.each([true, false])(
  "who shares by key is back at the button, copied by itself: %s",
  async (isCopied) => {
    vi.spyOn(navigator.clipboard, "writeText").mockImplementation(async () => {
      // Long enough for the browser to notice that the focused button is disabled.
      await new Promise((resolve) => setTimeout(resolve, 100));
      if (!isCopied) throw new Error("denied");
    });
    onTestFinished(() => void vi.restoreAllMocks());
    const { home, ops } = createTestHome(createShare);
    const { dialog, roomShare } = home.elements;
    Object.assign(home.state.list, { current: catalogRoom("a") });
    let sharing: Promise<void> | undefined;
    roomShare.addEventListener("click", () => {
      sharing = ops.shareRoom();
    });
    roomShare.focus();
    await userEvent.keyboard("{Enter}");
    expect(roomShare.disabled).toBe(true);
    await sharing;
    expect(dialog.open).toBe(!isCopied);
    dialog.close();
    await expect.poll(() => document.activeElement).toBe(roomShare);
  },
);
