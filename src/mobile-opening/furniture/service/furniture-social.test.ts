import { expect, test, vi } from "vitest";
import type { FurnitureAction } from "../world/furniture-action.ts";
import { createFurnitureSocialClient } from "./furniture-social-client.ts";
import { createFurnitureSocialSession } from "./furniture-social-session.ts";
import { createPlantWateringCommit } from "./plant-watering-commit.ts";
import { plantWateringActions } from "./plant-watering-intent.ts";
import { connect, lose, modelSha256, type Spoil } from "./testing/space-service.ts";

const PLANT = "plant_care:object_7";
const revisions = { expected_publication_revision: 1, expected_surface_revision: 1 };
const WATER = { ...revisions, expected_revision: 0 };

const withData =
  (change: object): Spoil =>
  async (answer) =>
    Response.json({ code: "200", data: { ...(await answer.json()).data, ...change } });

test("every command earns its receipt, and reads show what it did", async () => {
  const { client, signIn } = connect();
  const send = (...command: Parameters<typeof client.prepare>) =>
    client.submit(client.prepare(...command));
  const binding = {
    scene_model_sha256: modelSha256,
    node_name: "n",
    instance: { namespace: "baked_object_id", id: "b" },
  };
  const book = {
    ...revisions,
    expected_surface_revision: 0,
    type: "guestbook",
    binding,
    enabled: true,
    allow_visitor_messages: true,
  };
  await expect(send("configure", "book", book)).rejects.toMatchObject({ code: "forbidden" });
  signIn("owner");
  await send("configure", "book", book);
  signIn("me");
  const { entity_id } = await send("message", "book", { ...revisions, content: "🌱".repeat(180) });
  const { messages, sync_token, watermark } = await client.snapshot();
  expect(messages).toMatchObject([{ id: entity_id }]);
  await send(
    "remove",
    "book",
    { ...revisions, expected_revision: 1, action: "withdraw" },
    { messageId: entity_id! },
  );
  const state = { kind: "reading", page: 3 };
  await send("progress", "book", { ...WATER, content_key: "k", state });
  expect(await client.progress("book", { kind: "reading", contentKey: "k" })).toMatchObject({
    revision: 1,
    state,
  });
  expect(await client.changes({ since: watermark, sync_token })).toMatchObject({
    changes: [{ status: "withdrawn" }],
  });
  await expect(client.changes({ since: 0, sync_token: modelSha256 })).rejects.toMatchObject({
    resetRequired: true,
  });
});

test("a handle is sent once; the server replays a repeated request, and refuses a stale one", async () => {
  const { port, client, sent } = connect();
  const handle = client.prepare("water", PLANT, WATER);
  expect(await client.submit(handle)).toMatchObject({ revision: 1, replayed: false });
  await expect(client.submit(handle)).rejects.toMatchObject({ code: "already_submitted" });
  expect(sent).toEqual(["water"]);
  const twin = createFurnitureSocialClient({ ...port, requestId: () => handle.clientRequestId });
  expect(await twin.submit(twin.prepare("water", PLANT, WATER))).toMatchObject({
    revision: 1,
    replayed: true,
  });
  const stale = client.prepare("water", PLANT, WATER);
  await expect(client.submit(stale)).rejects.toMatchObject({
    code: "conflict",
    outcomeUnknown: false,
    resetRequired: false,
  });
  expect([client.commandStatus(stale), (await client.resolve(stale)).state]).toEqual([
    "rejected",
    "not_found",
  ]);
});

test.each<[string, Spoil]>([
  ["transport_error", lose],
  ["service_unavailable", () => new Response(null, { status: 502 })],
  ["invalid_response", () => new Response("{")],
  ["unsupported_response", withData({ publication_id: "other" })],
  ["invalid_receipt", withData({ extra: 1 })],
  ["invalid_receipt", withData({ sequence: null })],
])("after %s a command is unknown until it is looked up", async (code, spoil) => {
  const { client, spoils } = connect();
  const handle = client.prepare("water", PLANT, WATER);
  spoils.push(spoil);
  await expect(client.submit(handle)).rejects.toMatchObject({ code, outcomeUnknown: true });
  expect(client.commandStatus(handle)).toBe("unknown");
  await client.resolve(handle);
  expect(client.commandStatus(handle)).toBe("accepted");
});

test.each<[string, () => Promise<Response>]>([
  ["transport_error", () => new Promise(() => {})],
  ["invalid_response", async () => new Response(new ReadableStream())],
])("a transport that ignores the deadline still ends in %s", async (code, transport) => {
  const { port, context } = connect();
  context.authenticated = true;
  const client = createFurnitureSocialClient({ ...port, transport, timeoutMs: 1 });
  const sent = client.submit(client.prepare("water", PLANT, WATER));
  await expect(sent).rejects.toMatchObject({ code, outcomeUnknown: true });
});

test("what is unsound is refused before any request", () => {
  const { port, client, context, signIn, sent } = connect();
  const refuses = (code: string, call: () => unknown) =>
    expect(call).toThrow(expect.objectContaining({ code }));
  for (const apiBaseUrl of [
    "http://api.localhost",
    "https://a.example/?x",
    "https://u@a.example",
  ]) {
    refuses("invalid_input", () => createFurnitureSocialClient({ ...port, apiBaseUrl }));
  }
  refuses("invalid_input", () =>
    client.prepare("message", "book", { ...revisions, content: "a".repeat(181) }),
  );
  refuses("invalid_input", () => client.prepare("water", "../x", WATER));
  refuses("invalid_input", () =>
    client.prepare("water", PLANT, { ...WATER, expected_revision: 2 ** 31 - 1 }),
  );
  refuses("invalid_input", () => client.snapshot({ after_message_id: crypto.randomUUID() }));
  context.authorization = "";
  refuses("identity_pending", client.surfaces);
  signIn(undefined);
  refuses("login_required", () => client.prepare("water", PLANT, WATER));
  client.dispose();
  refuses("closed", client.surfaces);
  expect(sent).toEqual([]);
});

const action: FurnitureAction = {
  ...{ id: "plant:7", kind: "plant", label: "", sourceInstance: 7, anchorKey: "7" },
  ...{ command: "plant", worldPosition: [0, 0, 0] },
};

/** Plays frames of a finished watering, until the commit has nothing more to do. */
async function water(
  service: ReturnType<typeof connect>,
  change: object = {},
  spoils: Spoil[] = [],
) {
  const social = createFurnitureSocialSession(service.port, {
    actionId: action.id,
    binding: { modelSha256, instanceId: "object_7" },
  });
  await social.opened;
  service.spoils.push(...spoils);
  const commit = createPlantWateringCommit({ action, social, current: () => true });
  const requestToken = {};
  const plantWatering = {
    requestToken,
    targetKey: 7,
    phase: "completed",
    completed: true,
    contactSeconds: 2,
    ...change,
  };
  const frame = () => commit.update({ owned: true, requestToken, plantWatering });
  for (let round = 0; round < 4; round += 1) await Promise.all([frame(), frame()]);
  return `${commit.snapshot().status}: ${service.sent.splice(0).join(" ")}`;
}

test("a watering is recorded once, whatever becomes of the answer", async () => {
  const service = connect();
  expect(await water(service)).toBe("recorded: surfaces water");
  expect(await water(service, {}, [lose])).toBe("recorded: surfaces water lookup");
  expect(await water(service, {}, [lose, lose])).toBe("unknown: surfaces water lookup");
  const changeAccount = vi.fn<Spoil>((answer) => service.signIn("other") && answer);
  expect(await water(service, {}, [changeAccount])).toBe("unknown: surfaces water");
  service.signIn("me");
  expect(await service.client.surfaces()).toMatchObject({ surfaces: [{ water_revision: 4 }] });
});

test("nothing is recorded of a dry watering, of another's, or for a guest", async () => {
  const service = connect();
  for (const change of [
    { contactSeconds: 0 },
    { reason: "blocked" },
    { requestToken: {} },
    { targetKey: 8 },
  ]) {
    expect(await water(service, change)).toBe("idle: surfaces");
  }
  service.signIn(undefined);
  expect(await water(service)).toBe("idle: ");
});

test("a prop's watering commands the resident under its own name", () => {
  const base = { ...action, id: "pot", kind: "watering", command: undefined, anchorKey: undefined };
  const other = { ...action, id: "plant:8", sourceInstance: 8, anchorKey: "8" };
  expect(plantWateringActions([base], [other, action])).toMatchObject([
    { id: "pot", kind: "watering", legacyBindingId: "pot", command: "plant", anchorKey: "7" },
    { id: "plant:8" },
    { id: "plant:7", intent: "water-plant", label: "浇水" },
  ]);
});
