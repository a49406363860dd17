import type { CDPSession, Page } from "playwright";
import type { Object3D } from "three";

/** What a page holds at one moment. */
export interface Census {
  /** Bodies of people in all the scenes that are alive. */
  people: number;
  /** Songs that play, each from an audio element; the planet's has two layers. */
  songs: number;
  /** Intervals, and time-outs that are still to come. */
  timers: number;
  /** Audio nodes that are connected and haven't been collected. */
  audioNodes: number;
}

type Counted = Window & { census(): Census };

/** Keeps count from the page's first script on, without keeping anything alive. Runs in the page. */
export function startCensus(): void {
  const alive = <T extends object>(all: WeakRef<T>[]) => [
    ...new Set(all.flatMap((reference) => reference.deref() ?? [])),
  ];
  type Method = (this: never, ...args: never[]) => unknown;
  function receivers<T extends object>(prototype: T, name: keyof T): WeakRef<T>[] {
    const seen: WeakRef<T>[] = [];
    const original = prototype[name] as Method;
    prototype[name] = function (this: T, ...args: never[]) {
      seen.push(new WeakRef(this));
      return original.apply(this as never, args);
    } as T[keyof T];
    return seen;
  }
  const players = receivers(HTMLMediaElement.prototype, "play");
  const nodes = receivers(AudioNode.prototype, "connect");

  // Three.js introduces every scene to its developer tools.
  const scenes: WeakRef<Object3D>[] = [];
  const tools = new EventTarget();
  tools.addEventListener("observe", (event) => {
    const { detail } = event as CustomEvent;
    if (detail.isScene) scenes.push(new WeakRef(detail));
  });
  function people() {
    let count = 0;
    for (const scene of alive(scenes))
      scene.traverseVisible(({ name, type }) => {
        if (type === "Bone" && /left_?hand$/i.test(name)) count++;
      });
    return count;
  }

  function songs() {
    const playing = alive(players).filter((player) => player instanceof Audio && !player.paused);
    const isLayer = ({ src }: HTMLMediaElement) => src.includes("/planet-mix");
    return playing.length - Math.max(0, playing.filter(isLayer).length - 1);
  }

  const timers = new Set<unknown>();
  const { setTimeout, setInterval, clearTimeout } = window;
  const clear = (id?: number) => {
    timers.delete(id);
    clearTimeout(id);
  };
  Object.assign(window, {
    __THREE_DEVTOOLS__: tools,
    clearTimeout: clear,
    clearInterval: clear,
    setTimeout(run: (...args: unknown[]) => void, ms?: number, ...args: unknown[]) {
      const id: unknown = setTimeout(() => {
        timers.delete(id);
        run(...args);
      }, ms);
      timers.add(id);
      return id;
    },
    setInterval(run: () => void, ms?: number, ...args: []) {
      const id = setInterval(run, ms, ...args);
      timers.add(id);
      return id;
    },
    census: (): Census => ({
      people: people(),
      songs: songs(),
      timers: timers.size,
      audioNodes: alive(nodes).length,
    }),
  });
}

export const census = (page: Page) => page.evaluate(() => (window as unknown as Counted).census());

/** Counts the objects of a Three.js class that are alive, shown or not. Collects garbage first. */
export async function countAlive<T = unknown>(
  devtools: CDPSession,
  className: string,
  isMeant: (object: T) => boolean = () => true,
): Promise<number> {
  const objectGroup = "alive";
  const { result: prototype } = await devtools.send("Runtime.evaluate", {
    expression: `import("three").then((three) => three.${className}.prototype)`,
    awaitPromise: true,
    objectGroup,
  });
  const { objects } = await devtools.send("Runtime.queryObjects", {
    prototypeObjectId: prototype.objectId!,
    objectGroup,
  });
  const { result } = await devtools.send("Runtime.callFunctionOn", {
    objectId: objects.objectId!,
    functionDeclaration: `function () { return this.filter(${isMeant}).length; }`,
    returnByValue: true,
  });
  // The answer would keep them all.
  await devtools.send("Runtime.releaseObjectGroup", { objectGroup });
  return result.value;
}

/** For visits whose pictures nobody looks at: drawing in software is most of their cost. Runs in the page. */
export function skipDrawing(): void {
  const gl = WebGL2RenderingContext.prototype;
  gl.drawElements = gl.drawArrays = gl.drawElementsInstanced = gl.drawArraysInstanced = () => {};
}
