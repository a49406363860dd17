/*
 * Reduces an untrusted character record to a plain copy with limits on its texts and tag lists.
 * Each listed field is copied by its name and the type of its value, and whatever doesn't fit is
 * left out.
 */
import { isRecord } from "../../../lib/strict-records.ts";

const FIELDS = [
  ...["id", "character_id", "source_id", "code", "name", "description", "image_url", "style"],
  ...["gender", "avatar_url", "avatar_thumbnail_url", "fullbody_url", "cover_image"],
  ...["large_cover_image", "theme_color", "origin_image_url", "glb_url", "animation_name"],
  ...["tag_ids", "tag_list", "pak_url", "source", "publish_time"],
];
const MAX_URL_LENGTH = 4096;
const MAX_TEXT_LENGTH = 2000;
const MAX_TAGS = 100;

/**
 * Anything but a string becomes null, so the key stays in the copy.
 */
const cut = (value: unknown, length: number) =>
  typeof value === "string" ? value.slice(0, length) : null;

/**
 * Entries without an integer id go before the limit is applied, so they use up none of the 100
 * places.
 */
function tags(list: unknown[]) {
  return list
    .filter(isRecord)
    .filter(({ id }) => Number.isSafeInteger(id))
    .slice(0, MAX_TAGS)
    .map(({ id, group, name, create_time }) => ({
      id,
      group: cut(group, 80),
      name: cut(name, 100),
      create_time: cut(create_time, 40),
    }));
}

function packageUrls(urls: Record<string, unknown>) {
  const entries = Object.entries(urls)
    .filter(([key, url]) => /^[\w-]{1,40}$/.test(key) && typeof url === "string")
    .map(([key, url]) => [key, cut(url, MAX_URL_LENGTH)]);
  return Object.fromEntries(entries);
}

/** Undefined for a value that is left out. */
function copyOf(field: string, value: unknown): unknown {
  // Null is kept as a value, unlike undefined, which makes the caller drop the field.
  if (value === null) return null;
  if (typeof value === "string") {
    // `cover_image` and `glb_url` get 4096 characters, `name` gets 2000.
    return cut(value, /url$|image/.test(field) ? MAX_URL_LENGTH : MAX_TEXT_LENGTH);
  }
  if (field === "tag_ids" && Array.isArray(value)) {
    // Of `[1, -1, "2"]` only 1 stays.
    return value.filter((id) => Number.isSafeInteger(id) && id >= 0).slice(0, MAX_TAGS);
  }
  if (field === "tag_list" && Array.isArray(value)) return tags(value);
  return field === "pak_url" && isRecord(value) ? packageUrls(value) : undefined;
}

/** What an account's profile keeps of a character package: known fields only, each cut to size. */
export function characterAppearance(item: Record<string, unknown>): Record<string, unknown> {
  const copies = FIELDS.map((field) => [field, copyOf(field, item[field])]);
  return Object.fromEntries(copies.filter(([, value]) => value !== undefined));
}
