import { sendPageEvent } from "../lib/page-events.ts";

export interface WebApp {
  mount(element: HTMLElement): void;
}

/** Puts the web app into its page. What fails before it stands there shows on the boot panel. */
export async function mountProduct(createApp: () => WebApp | Promise<WebApp>): Promise<void> {
  try {
    const app = await createApp();
    app.mount(document.getElementById("app")!);
    sendPageEvent("marquil:mounted");
  } catch (error) {
    sendPageEvent("marquil:boot-error", { name: (error as Error | null)?.name });
    throw error;
  }
}
