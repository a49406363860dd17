import { expect, test } from "vitest";
import { publicLocation, publicWorkLocation } from "./location-presentation.ts";

const tokyo = { city: "Tokyo", district: "Shibuya", country_code: "JP" };
const near = (fields: object) => ({
  city: "杭州",
  district: "西湖区",
  source: "live_user",
  ...fields,
});

test.each([
  [{ city: "杭州，中国", district: "西湖区", viewer_country: "CN" }, "zh-CN", "杭州 · 西湖区", ""],
  [{ ...tokyo, viewer_country: "CN" }, "zh-CN", "日本 · Tokyo · Shibuya", ""],
  [{ ...tokyo, viewer_country: "日本" }, "en-US", "Tokyo · Shibuya", ""],
  [tokyo, "en-US", "Japan · Tokyo · Shibuya", ""],
  [{ city: "杭州", source: "live_user", distance_m: 500 }, "zh-CN", "", ""],
  [near({ distance_m: 850 }), "en-US", "杭州 · 西湖区", "850 m"],
  [near({ distance_m: 12_345_678 }), "en-US", "杭州 · 西湖区", "12,345.68 km"],
  [near({ distance_m: 500, source: "publication_snapshot" }), "en-US", "杭州 · 西湖区", ""],
  [near({ distance_bucket: "附近 3 km 内" }), "en-US", "杭州 · 西湖区", "≤ 3 km"],
  [near({ distance_bucket: "附近 50 km 外" }), "en-US", "杭州 · 西湖区", "> 50 km"],
  [near({ distance_bucket: "附近 10 km 外" }), "en-US", "杭州 · 西湖区", ""],
])("%j in %s", (location, locale, label, distance) => {
  expect(publicWorkLocation(location, locale)).toEqual({ label, distance });
});

test.each([
  [{ city: "Tokyo", district: "Shibuya", country_code: "JP" }, "日本，Tokyo，Shibuya"],
  [
    { city: "Tokyo", district: "Shibuya", community: "Ebisu", country_code: "JP" },
    "日本，Tokyo，Ebisu",
  ],
  [{ label: "杭州，中国" }, "杭州"],
  [{ label: "海边" }, "海边"],
  [{ label: "海边", country: "中国" }, ""],
])("the general line of %j reads %s at home in China", (location, label) => {
  expect(publicLocation(location, "zh-CN", "CN").label).toBe(label);
});
