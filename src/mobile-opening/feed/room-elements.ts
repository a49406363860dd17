import type { RoomEntry } from "./plaza-rooms.ts";

export type ElementDefinition = {
  id: string;
  /** zh-CN source text. */
  label: string;
  color: string;
  /** Outline of the icon as path data on a 24-unit square. */
  icon: string;
};

/** The styles that a room can carry, in the order of the filter. */
export const elementDefinitions: readonly ElementDefinition[] = Object.freeze([
  {
    id: "sunlit",
    label: "向阳",
    color: "#eabb62",
    icon: "M12 8a4 4 0 1 0 0 8 4 4 0 0 0 0-8M12 2.5v2M12 19.5v2M2.5 12h2M19.5 12h2M5.3 5.3l1.4 1.4M17.3 17.3l1.4 1.4M18.7 5.3l-1.4 1.4M6.7 17.3l-1.4 1.4",
  },
  {
    id: "nostalgia",
    label: "怀旧",
    color: "#dba36c",
    icon: "M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18M12 9.5a2.5 2.5 0 1 0 0 5 2.5 2.5 0 0 0 0-5M6.5 12A5.5 5.5 0 0 1 12 6.5M17.5 12a5.5 5.5 0 0 1-5.5 5.5",
  },
  {
    id: "wander",
    label: "漫游",
    color: "#d4b069",
    icon: "M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18M15.8 8.2l-2.3 5.3-5.3 2.3 2.3-5.3z",
  },
  {
    id: "dream",
    label: "梦境",
    color: "#bd8ce4",
    icon: "M20 14.5A8.5 8.5 0 1 1 9.5 4 6.8 6.8 0 0 0 20 14.5zM17 3.5v4M15 5.5h4",
  },
  {
    id: "sweet",
    label: "甜美",
    color: "#e994bb",
    icon: "M12 20S4 15.3 4 9.4A4.4 4.4 0 0 1 12 7a4.4 4.4 0 0 1 8 2.4C20 15.3 12 20 12 20z",
  },
  {
    id: "artful",
    label: "艺术",
    color: "#ad94e8",
    icon: "M12 3a9 9 0 0 0 0 18c1.6 0 2-1 1.6-2.1-.5-1.4.3-2.4 1.8-2.4h2.1A3.5 3.5 0 0 0 21 13c0-5.6-4-10-9-10zM8 9.5v.1M12 7.5v.1M16 9.5v.1M7.2 13.5v.1",
  },
  {
    id: "blank",
    label: "留白",
    color: "#88c1da",
    icon: "M6 4h12a2 2 0 0 1 2 2v12a2 2 0 0 1-2 2H6a2 2 0 0 1-2-2V6a2 2 0 0 1 2-2zM8 16h3",
  },
  {
    id: "sea_salt",
    label: "海盐",
    color: "#6cbcd8",
    icon: "M3 8c3-2.7 6-2.7 9 0s6 2.7 9 0M3 13c3-2.7 6-2.7 9 0s6 2.7 9 0M3 18c3-2.7 6-2.7 9 0s6 2.7 9 0",
  },
  {
    id: "wind",
    label: "清风",
    color: "#70cbc8",
    icon: "M3 9h11a2.8 2.8 0 1 0-2.8-2.8M3 13h15a3 3 0 1 1-3 3M3 17h7.5a2 2 0 1 1-2 2",
  },
  {
    id: "urban",
    label: "都市",
    color: "#87ace0",
    icon: "M3 20h18M5 20V9l6-3v14M11 20V11h8v9M8 11v.1M8 15v.1M15 14.5v.1M15 17v.1",
  },
  {
    id: "forest",
    label: "森林",
    color: "#6ac692",
    icon: "M12 3l5 7h-2.5l4 6h-13l4-6H7zM12 16v5",
  },
  {
    id: "hidden",
    label: "秘境",
    color: "#67bba4",
    icon: "M5 21V11a7 7 0 0 1 14 0v10M3 21h18M9 21v-9.5a3 3 0 0 1 6 0V21",
  },
]);

/** The elements that one can filter by: at present all of them. */
export const elementStyles = elementDefinitions;

/** The element ids of a room in display order, its primary one first. A bare room id tells none. */
export function roomElementIds(room: Pick<RoomEntry, "community"> | string | null | undefined) {
  const elements = typeof room === "string" ? undefined : room?.community?.elements;
  const ids = [elements?.primary_element, ...(elements?.element_ids ?? [])];
  return [...new Set(ids.filter((id): id is string => typeof id === "string" && id !== ""))];
}

/** The source texts of a room's elements, as far as they are known. */
export function elementLabels(room: Pick<RoomEntry, "community">): string[] {
  const labelOf = (id: string) => elementDefinitions.find((element) => element.id === id)?.label;
  return roomElementIds(room).flatMap((id) => labelOf(id) ?? []);
}

/** A selection as a list of known ids; "all", nothing and unknown ids select no element. */
export function normalizeElementSelection(value: unknown): string[] {
  const ids: unknown[] = Array.isArray(value) ? value : [value];
  const known = (id: unknown): id is string => elementStyles.some((style) => style.id === id);
  return [...new Set(ids.filter(known))];
}

/** Whether the room carries every selected element. */
export function matchesElements(
  room: Pick<RoomEntry, "community">,
  ids: readonly string[],
): boolean {
  const own = roomElementIds(room);
  return ids.every((id) => own.includes(id));
}

const SVG = "http://www.w3.org/2000/svg";

/** A new outline icon in the text colour; undefined for an unknown element. */
export function createElementIcon(id: string): SVGSVGElement | undefined {
  const definition = elementDefinitions.find((element) => element.id === id);
  if (!definition) return undefined;
  const icon = document.createElementNS(SVG, "svg");
  const attributes = {
    viewBox: "0 0 24 24",
    fill: "none",
    stroke: "currentColor",
    "stroke-width": "1.7",
    "stroke-linecap": "round",
    "stroke-linejoin": "round",
    "aria-hidden": "true",
  };
  for (const [name, value] of Object.entries(attributes)) icon.setAttribute(name, value);
  const path = document.createElementNS(SVG, "path");
  path.setAttribute("d", definition.icon);
  icon.append(path);
  return icon;
}
