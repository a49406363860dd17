import { expect, test } from "vitest";
import { deploymentOrigins as origins } from "../../distribution/deployment-origins.ts";
import { createBakedRevisions } from "./baked-revisions.ts";

const task = "0123456789abcdef0123456789abcdef";
const revision = "0123456789abcdef01234567";
const path = "/tolvane/api/v1";

const roots = {
  compute: `${origins.cnModelStore}/room-bake-compute/${task}/abc/`,
  computeDated: `${origins.cnModelStore}/room-bake-compute/success/202612/${task}/${revision}/`,
  room: `${origins.cnRoomBakeStore}/room-bake/${task}/${revision}/`,
  roomDated: `${origins.cnRoomBakeStore}/room-bake/success/202601/${task}/${revision}/`,
  navigation: `${origins.cnRoomBakeStore}/tolvane_cn_pro_nav_r1/success/202601/${task}/${revision}/`,
  publicNavigation: `${origins.cnRoomBakeStore}/tolvane_cn_pro_public_nav_r1/success/202601/${task}/${revision}/`,
  test: `${origins.cnRoomBakeStore}/tolvane_test_pm26_r14/success/202601/${task}/${revision}/`,
  development: `${origins.cnModelStore}/tolvane_dev_pm26_r13/success/202601/${task}/${revision}/`,
  global: `${origins.globalModelStore}/room-bake-compute/${task}/abc/`,
};
const cn = ["compute", "computeDated", "room", "roomDated", "navigation", "publicNavigation"];

test.each([
  [origins.cnProductionApi + path, cn],
  [`${origins.cnRegionalApi}${path}/`, cn],
  [origins.cnTestApi + path, [...cn, "test"]],
  [`${origins.cnPreviewApi}/api/v1`, [...cn, "test"]],
  [
    origins.cnDevelopmentApi + path,
    [...cn.filter((name) => name !== "computeDated"), "development"],
  ],
  [origins.globalProductionApi + path, ["global"]],
  [`${origins.globalTestApi}/tolvane-dev/api/v1`, ["global"]],
  [`${origins.cnProductionApi}/tolvane/api/v2`, []],
  [origins.cnPreviewApi + path, []],
  [`https://api.elsewhere.example${path}`, []],
  [undefined as unknown as string, []],
])("the API %s trusts these revisions: %j", (ruskelToolApiBase, trusted) => {
  const { bakedAssetRevision } = createBakedRevisions({ ruskelToolApiBase });
  const accepted = Object.entries(roots).filter(
    ([, root]) => bakedAssetRevision(`${root}textures/a.webp`) === root,
  );
  expect(accepted.map(([name]) => name)).toEqual(trusted);
});

const { bakedAssetRevision, bakedIndexRevision, bakedRevisionAsset } = createBakedRevisions({
  ruskelToolApiBase: origins.cnProductionApi + path,
});

test.each([
  roots.room,
  `${roots.room}../scene.glb`,
  `${roots.room}a/./scene.glb`,
  `${roots.room}%2e%2e/scene.glb`,
  `${roots.room}a\\scene.glb`,
  `${roots.room}scene.glb?v=1`,
  `${roots.room}scene glb`,
  `${roots.room}模型.glb`,
  `${roots.room.replace("//", "//user@")}scene.glb`,
  `${roots.roomDated.replace("202601", "202613")}scene.glb`,
  `${roots.room.toUpperCase()}scene.glb`,
  "",
  null,
])("%s lies in no revision", (value) => {
  expect(bakedAssetRevision(value)).toBeNull();
});

test("the index names its root, and a root holds its own files only", () => {
  const { room, compute } = roots;
  expect(bakedIndexRevision(`${room}results.json`)).toBe(room);
  expect(bakedIndexRevision(`${room}a/results.json`)).toBeNull();
  expect(bakedRevisionAsset("scene.glb", room)).toBe(`${room}scene.glb`);
  expect(bakedRevisionAsset(`${compute}scene.glb`, room)).toBeNull();
  expect(bakedRevisionAsset("/scene.glb", room)).toBeNull();
  expect(bakedRevisionAsset("scene.glb", "https://elsewhere.example/")).toBeNull();
});
