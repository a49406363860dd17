/*
 * Checks what the social features report and what they hold back: the stages of an experience, the
 * results of traced actions, the words for actions and objects, account requests, and the start-up
 * markers of the roam frame. Page events are heard through real event targets, and the frames are
 * real iframes in the document, so the last test needs a browser.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { onPageEvent } from "../../lib/page-events.ts";
import {
  actionCode,
  actionGroup,
  beginExperience,
  objectCode,
  objectGroup,
  traceCharacterAction,
} from "./experience-observation.ts";
import { requestPlazaAccount } from "./plaza-account.ts";
import { markRoamStartup, readRoamStartup } from "./roam-startup-diagnostics.ts";

/**
 * Gives a list that fills as stage events arrive. The listener ends with its test, so one row
 * never hears another's stages.
 */
function hearStages() {
  const stages: unknown[] = [];
  onTestFinished(
    onPageEvent("tolvane:social-observation", ({ properties }) => stages.push(properties.stage)),
  );
  return stages;
}

test("an experience sends each stage once under one id, and nothing after its end", () => {
  // Only the first send throws. The call is still recorded, and the later stages must go out
  // regardless.
  const send = vi.fn().mockImplementationOnce(() => {
    throw new Error("collector");
  });
  const { stage } = beginExperience("space_dance", { operation_id: "forged" }, send);
  // The second "shown" is a repeat and "accepted" comes after the end, so three of the five are
  // sent.
  for (const next of ["requested", "shown", "shown", "failed", "accepted"]) stage(next);
  const sent = send.mock.calls.map(([, properties]) => properties);
  expect(sent.map((properties) => properties.stage)).toEqual(["requested", "shown", "failed"]);
  // Two means one shared id that is not "forged": had the passed id won, the set would hold one,
  // and differing ids would make it larger.
  expect(new Set([...sent.map((properties) => properties.operation_id), "forged"]).size).toBe(2);
});

// Each row holds the action, whether it is still current at its end, and the closing stage. Only a
// plain true or false counts as an answer, so "ok" is unconfirmed, and a true that comes too late
// is canceled.
test.each([
  [() => true, true, "accepted"],
  [async () => false, true, "refused"],
  [() => "ok", true, "unconfirmed"],
  [async () => true, false, "canceled"],
  [() => Promise.reject(new Error("fell")), true, "failed"],
])("a traced action keeps its result and is staged by it (%#)", async (run, isCurrent, stage) => {
  const stages = hearStages();
  const { wrapped, notRun } = traceCharacterAction({ run }, { current: () => isCurrent });
  const result = wrapped.run();
  // Comes after the run has begun, so it must add no stage of its own.
  notRun("stopped");
  // Runs the bare action a second time to compare; settling both lets the rejected row be compared
  // like the others.
  expect(await Promise.allSettled([result])).toEqual(await Promise.allSettled([run()]));
  expect(stages).toEqual(["requested", stage]);
});

test("actions and objects are reported by known words only", () => {
  const actions = [{ id: "hello" }, { id: "sit", type: "motion" }, { kind: "micro" }, { id: "私" }];
  expect(actions.map(actionGroup)).toEqual(["greeting", "posture", "gesture", "other"]);
  expect(actions.map(actionCode)).toEqual(["other", "sit", "other", "other"]);
  // "constructor" is inherited by every plain object, so a careless table lookup would find
  // something for it.
  expect(["curtain", "sofa", "constructor"].map(objectGroup)).toEqual(["other", "seat", "other"]);
  expect(["curtain", "sofa"].map(objectCode)).toEqual(["curtain", "other"]);
});

test("an account request that nobody takes is refused; a write taken and never answered is open", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const events = new EventTarget();
  const codeOf = (operation: "comment" | "comments") =>
    requestPlazaAccount(operation, "p", { events }).catch(({ code }) => code);
  // With no listener nobody cancels the event, so the request fails at once, without any timer.
  expect(await codeOf("comment")).toBe("rejected");
  // Cancelling the event takes the request on. As no answer follows, the 30-second wait decides:
  // the write "comment" may have happened and is "unknown", the read "comments" is simply
  // "rejected".
  events.addEventListener("marquil:plaza-account-request", (event) => event.preventDefault());
  const codes = Promise.all([codeOf("comment"), codeOf("comments")]);
  await vi.runAllTimersAsync();
  expect(await codes).toEqual(["unknown", "rejected"]);
});

test("a refusal without words tells a guest to sign in", async () => {
  const events = new EventTarget();
  onPageEvent("marquil:plaza-account-request", ({ reject }) => reject({ code: "login" }), {
    target: events,
  });
  const answer = requestPlazaAccount("favorite", "p", { events });
  await expect(answer).rejects.toMatchObject({ message: "请先登录", code: "login" });
});

test("only listed start-up markers leave the roam frame, and none from another origin", async () => {
  const mount = async (properties: object) => {
    const frame = Object.assign(document.createElement("iframe"), properties);
    onTestFinished(() => frame.remove());
    document.body.append(frame);
    await new Promise((loaded) => frame.addEventListener("load", loaded));
    return frame;
  };
  const srcdoc = '<html data-pelwarn-bootstrap="html" data-pelwarn-context="https://secret">';
  const own = await mount({ srcdoc });
  markRoamStartup(own.contentDocument!, "engine", "pending");
  // "effect" is a stage of another node, so the engine's mark stays "pending".
  markRoamStartup(own.contentDocument!, "engine", "effect");
  // "resize" is no listed reason and turns into "error"; the address in the context mark is no
  // listed stage and turns into "unknown".
  expect(readRoamStartup(own, { documentLoad: true }, "resize")).toMatchObject({
    reason: "error",
    documentLoad: true,
    readyState: "complete",
    bootstrap: "html",
    context: "unknown",
    engine: "pending",
  });
  // An empty sandbox gives the frame an origin of its own, so the same markup can no longer be
  // read.
  const foreign = readRoamStartup(await mount({ sandbox: "", srcdoc }));
  expect(foreign).toMatchObject({ readyState: "unavailable", bootstrap: "unknown" });
});
