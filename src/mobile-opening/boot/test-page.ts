import { onTestFinished } from "vitest";

export type PageWindow = Window & typeof globalThis;

/** A document of its own in a frame, with the opening page's skeleton. */
export async function openTestPage(body = skeleton) {
  const frame = document.createElement("iframe");
  frame.srcdoc = `<!doctype html>
    <html data-tolvane-launch-cover="pending" data-tolvane-opening-gate="pending"><body>${body}`;
  const loaded = new Promise((done) => frame.addEventListener("load", done, { once: true }));
  document.body.append(frame);
  await loaded;
  onTestFinished(() => {
    frame.remove();
    sessionStorage.clear();
  });
  const window = frame.contentWindow as PageWindow;
  const root = window.document.documentElement;
  const send = (name: string) => window.dispatchEvent(new window.Event(name));
  return { window, document: window.document, root, send };
}

const skeleton = `
  <main class="phone">
    <h1 id="roomTitle" data-ui-text="正在读取空间">正在读取空间</h1>
    <section id="viewport"><p id="loading" data-ui-text="加载中…">加载中…</p>
      <button id="retryRoom" hidden><span data-ui-text="重试">重试</span></button></section>
  </main>`;
