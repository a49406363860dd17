import { afterEach, expect, test, vi } from "vitest";
import { contentType, decodeFile, readOptionalFile } from "./optional-file.ts";

const PAGE = "\n<!DOCTYPE html><title>Hotel</title>";
const LOST = "资源加载失败，请重试";
const file = () => new Response("glTF");
const page = () => new Response(PAGE);
const declaredPage = () => new Response("Welcome", { headers: { "content-type": "text/html" } });

/** Answers in this order, the last one for ever. The result lists the cache modes that were asked for. */
function serve(...answers: (() => Response)[]) {
  const modes: unknown[] = [];
  const fetcher = async (_: string, { cache = "default" }: RequestInit) => {
    modes.push(cache);
    return (answers.length > 1 ? answers.shift()! : answers[0])();
  };
  return { fetcher, modes };
}

const read = async (url: string, options: Parameters<typeof readOptionalFile>[1]) =>
  new TextDecoder().decode(await readOptionalFile(url, options));

afterEach(() => void vi.useRealTimers());

test.each([
  ["a page", page],
  ["a page that says so", declaredPage],
])(
  "%s in the file's place is asked for again past the browser's cache, at once and next time",
  async (url, answer) => {
    const { fetcher, modes } = serve(answer, file);
    expect(await read(url, { fetcher })).toBe("glTF");
    expect(modes.splice(0)).toEqual(["default", "reload"]);

    const hotel = serve(answer);
    await expect(read(url, hotel)).rejects.toThrow(LOST);
    expect(await read(url, { fetcher })).toBe("glTF");
    expect(await read(url, { fetcher })).toBe("glTF");
    expect(modes).toEqual(["reload", "default"]);
  },
);

test("whoever tells pages apart is asked only about the server's own answer", async () => {
  const admit = (response: Response) => {
    if (contentType(response) === "text/html") throw new Error("A page");
  };
  expect(await read("kept", { ...serve(declaredPage, file), admit })).toBe("glTF");
  await expect(read("answered", { ...serve(declaredPage), admit })).rejects.toThrow("A page");
});

const broken = () =>
  new Response(new ReadableStream({ start: (body) => body.error(new Error("Cut")) }));
const missing = () => new Response(null, { status: 404 });

test.each([
  ["broke off", broken],
  ["was missing", missing],
])(
  "a file that %s is read anew, past what the browser may have kept of it",
  async (url, answer) => {
    const { fetcher, modes } = serve(answer, file);
    await expect(read(url, { fetcher })).rejects.toThrow();
    await read(url, { fetcher });
    expect(modes).toEqual(["default", "reload"]);
  },
);

test("what can't be decoded is read anew", async () => {
  const { fetcher, modes } = serve(file);
  await read("spoilt", { fetcher });
  const decode = () => Promise.reject(new Error("No model"));
  await expect(decodeFile("spoilt", decode)).rejects.toThrow("No model");
  await read("spoilt", { fetcher });
  expect(modes).toEqual(["default", "reload"]);
});

test.each([
  [[10, 10, 10], "123"],
  [[10, 20], LOST],
  [[20], LOST],
])("a body with silences of %j seconds gives %s", async (silences, outcome) => {
  vi.useFakeTimers();
  const body = new ReadableStream({
    async start(controller) {
      for (const [at, seconds] of silences.entries()) {
        await new Promise((resolve) => setTimeout(resolve, seconds * 1000));
        controller.enqueue(new TextEncoder().encode(String(at + 1)));
      }
      controller.close();
    },
  });
  const { fetcher } = serve(() => new Response(body));
  const result = read("slow", { fetcher }).catch((error) => error.message);
  await vi.runAllTimersAsync();
  expect(await result).toBe(outcome);
});

test("a caller's abort is its own, and a refused answer keeps its reason", async () => {
  const life = new AbortController();
  const left = read("left", {
    signal: life.signal,
    fetcher: (_, { signal }) =>
      new Promise((_, fail) => signal.addEventListener("abort", () => fail(signal.reason))),
  });
  life.abort("left");
  await expect(left).rejects.toBe("left");
  const failure = () => new Error("No cat");
  await expect(read("missing", { ...serve(missing), failure })).rejects.toThrow("No cat");

  const { fetcher, modes } = serve(file);
  const second = new AbortController();
  const { signal } = second;
  await expect(
    read("cat", { fetcher, signal, onProgress: () => second.abort() }),
  ).rejects.toThrow();
  await read("cat", { fetcher });
  expect(modes).toEqual(["default", "default"]);
});
