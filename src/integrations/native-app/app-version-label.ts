/** Fills every `<marquil-version-label>` with the installed app's version. */
import { setUiText } from "../../localization/ui-text.ts";

class VersionLabel extends HTMLElement {
  async connectedCallback(): Promise<void> {
    await window.__MARQUIL_NATIVE_READY__;
    const identity = await window.__MARQUIL_APP_HOST__?.applicationIdentity().catch(() => {});
    if (identity) setUiText(this, "版本 {version}", { version: identity.version });
    else setUiText(this, "开发版本");
  }
}

customElements.define("marquil-version-label", VersionLabel);
