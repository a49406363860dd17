import { afterEach, expect, test, vi } from "vitest";
import { config, transportUrl } from "./deployment-config.ts";

afterEach(() => vi.unstubAllGlobals());

test("requests go straight to their service unless a route relays them", () => {
  vi.stubGlobal("location", { href: "https://page.example/app/?x=1" });
  expect(transportUrl("rooms/a.glb#part")).toBe("https://page.example/app/rooms/a.glb#part");

  const origin = new URL(config.ruskelToolApiBase).origin;
  const prefixes = ["/tolvane/api/v1/"];
  vi.stubGlobal("MARQUIL_TRANSPORT_ROUTES", [
    { origin, prefixes, localPrefix: "/relay" },
    { origin, prefixes, localPrefix: "/later" },
  ]);
  const list = "/tolvane/api/v1/space-plaza/list?page=2";
  expect(transportUrl(`${origin}${list}#top`)).toBe(`/relay${list}`);
  expect(transportUrl(`https://other.example${list}`)).toBe(`https://other.example${list}`);
  expect(transportUrl(`${origin}/elsewhere`)).toBe(`${origin}/elsewhere`);
});
