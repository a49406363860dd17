import { inEnglish } from "../catalogue/english.ts";

/** Members that hold what people wrote or are called; others may be Chinese words of a format. */
const WRITTEN = new Set(
  "title description owner_story nickname name city district province country".split(" "),
);

/** A JSON answer in the language that was asked for first: Chinese as it is, any other in English. */
export async function inLanguageOf(request: Request, answer: Response): Promise<Response> {
  answer.headers.append("vary", "accept-language");
  const chinese = /^\s*zh\b/i.test(request.headers.get("accept-language") ?? "");
  if (chinese || !answer.headers.get("content-type")?.includes("json")) return answer;
  const data = JSON.parse(await answer.text(), (member, value) =>
    typeof value === "string" && WRITTEN.has(member) ? inEnglish(value) : value,
  );
  return Response.json(data, answer);
}
