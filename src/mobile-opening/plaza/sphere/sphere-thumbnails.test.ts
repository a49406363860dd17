import { expect, it } from "vitest";
import { deploymentOrigins } from "../../../distribution/deployment-origins.ts";
import { sphereImageCrop, sphereThumbnailRequest } from "./sphere-thumbnails.ts";

it.each([
  [512, 512, {}, [34.3, 0, 443.4, 512]],
  [1000, 200, {}, [413.4, 0, 173.2, 200]],
  [200, 1000, {}, [0, 384.5, 200, 230.9]],
  [1024, 1024, { cx: 100, cy: 100, height: 256 }, [0, 0, 443.4, 512]],
])("crops a hexagon's box out of %i × %i with %o", (width, height, crop, expected) => {
  const box = Object.values(sphereImageCrop(width, height, crop));
  expect(box.map((value) => Number(value.toFixed(1)))).toEqual(expected);
});

const ID = "0123456789abcdef".repeat(2);
const WEB = "https://page.example/app/";
const SHELL = "tolvane://localhost/mobile-opening/index.html";
const baked = `${deploymentOrigins.cnModelStore}/room-bake-compute/${ID}/ab/day%20cover.webp`;
/** Another of the folders that rooms are published in. */
const elsewhere = `${deploymentOrigins.cnRoomBakeStore}/room-bake/success/202601/${ID}/${"a".repeat(24)}/covers/day.webp`;
const uploaded = `${deploymentOrigins.cnUploadStore}/ruskel_tool/prod/user_resources/usr_${"x".repeat(20)}/${ID}.png`;
const request = (value: string, base: string) =>
  sphereThumbnailRequest(value, base, new URL(base).origin);

it.each([
  ["cover.webp?v=2", WEB, "same-origin"],
  [baked, WEB, "omit"],
  [elsewhere, WEB, "omit"],
  [uploaded, WEB, "omit"],
  [`thumbnails/${ID}.webp`, SHELL, "omit"],
])("reads %s from %s with credentials %s", (value, base, credentials) => {
  expect(request(value, base)).toMatchObject({ url: new URL(value, base).href, credentials });
});

it.each([
  ["data:image/png,x", WEB, "缩略图地址异常"],
  ["https://me@page.example/cover.webp", WEB, "缩略图地址异常"],
  ["secret.webp", SHELL, "缩略图地址异常"],
  [`tolvane://localhost/mobile-opening/thumbnails/${ID}.webp`, WEB, "缩略图地址异常"],
  [`${baked}?v=2`, WEB, "缩略图资源未获允许"],
  [baked.replace("models", "others"), WEB, "缩略图资源未获允许"],
  [baked.replace("/ab/", "/"), WEB, "缩略图资源未获允许"],
  [`${uploaded}?`, WEB, "缩略图资源未获允许"],
  [` ${uploaded}`, WEB, "缩略图资源未获允许"],
  [uploaded.replace(ID, ID.toUpperCase()), WEB, "缩略图资源未获允许"],
])("refuses %s from %s", (value, base, message) => {
  expect(() => request(value, base)).toThrow(message);
});
