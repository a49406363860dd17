/** The small page that stands in for an author's profile while its id is being looked up. */
import { product } from "../../../branding/product.ts";
import { LIGHTS } from "../../../lib/lights.ts";
import { focusQuietly } from "../../../lib/quiet-focus.ts";
import { setUiAttribute, setUiText } from "../../../localization/ui-text.ts";
import type { RoomEntry } from "../../feed/plaza-rooms.ts";
import { httpsUrl } from "../../reads/share-locator.ts";

/**
 * `text` is for the page's own wording and goes through `setUiText`; names given by people are set
 * as `textContent` by the caller. An empty text leaves the element without any.
 */
function make<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, className: string, text = "") {
  const element = Object.assign(document.createElement(tag), { className });
  if (text) setUiText(element, text);
  return element;
}

function button(className: string, text: string, press: () => unknown): HTMLButtonElement {
  const element = make("button", className, text);
  element.type = "button";
  element.addEventListener("click", () => press());
  return element;
}

function identity({ profile, community }: RoomEntry): HTMLElement {
  // `||` rather than `??`, so an empty nickname in the profile also falls back to the community
  // author's.
  const nickname = profile?.nickname || community?.author?.nickname || "";
  const src = httpsUrl(profile?.avatarUrl || community?.author?.avatar_url);
  const avatar = make("span", "author-page-avatar");
  avatar.ariaHidden = "true";
  avatar.translate = false;
  // Spreading splits the name by code points, so a first character outside the basic plane, such
  // as an emoji, isn't cut in half.
  avatar.textContent = [...(nickname || product.englishName)][0]!;
  if (src) {
    // `src` is assigned last, so the request already goes out under the referrer policy.
    const image = Object.assign(new Image(), { alt: "", referrerPolicy: "no-referrer", src });
    // The letter gives way only to an image that has loaded; when loading fails, it stays.
    image.addEventListener("load", () => avatar.replaceChildren(image));
  }
  const name = make("strong", "author-page-name", nickname ? "" : "公开主页");
  name.dir = "auto";
  if (nickname) name.textContent = nickname;
  const line = make("div", "author-page-identity");
  line.append(avatar, name);
  return line;
}

/**
 * The dialog isn't attached here. The caller must put it into the document before `show`, as
 * `showModal` throws on a detached dialog.
 */
export function createAuthorPage(actions: { back(): void; retry(): unknown }) {
  const dialog = make("dialog", "author-page");
  const back = button("sheet-close", "", actions.back);
  const header = make("header", "");
  const content = make("div", "author-page-content");
  back.textContent = "‹";
  setUiAttribute(back, "aria-label", "返回空间");
  setUiAttribute(dialog, "aria-label", "公开主页");
  header.append(back, make("h2", "", "公开主页"));
  dialog.append(header, content);

  function show(room: RoomEntry, state: "loading" | "error", theme: string | undefined): void {
    const isLoading = state === "loading";
    const status = make("p", "", isLoading ? "正在读取公开资料…" : "加载失败，请重试");
    status.role = isLoading ? "status" : "alert";
    content.replaceChildren(identity(room), status);
    if (!isLoading)
      content.append(
        button("author-page-retry", "重新加载", actions.retry),
        button("", "返回空间", actions.back),
      );
    dialog.dataset.state = state;
    // A theme that isn't among `LIGHTS`, or none at all, becomes "day".
    dialog.dataset.theme = LIGHTS.find((known) => known === theme) ?? "day";
    // `show` may run again to turn loading into an error while the dialog is open, so it opens
    // only a closed one.
    if (!dialog.open) dialog.showModal();
    // Replacing the content can remove the focused button, so the focus goes to the one that
    // stays.
    focusQuietly(back);
  }

  return { dialog, show };
}
