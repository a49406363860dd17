import { door } from "../furniture/doors.ts";
import { sillBoard, windowFrame } from "../furniture/windows.ts";
import type { Paint } from "../paint/paint.ts";
import type { Item, Room } from "./room.ts";
import { EDGES, type Edge, type Opening, onWall } from "./shell.ts";

export interface WindowPlan {
  edge: Edge;
  opening: Opening;
  frame: Paint;
  sill: Paint;
  view: Paint;
  bars: { columns: number; rows: number };
}

/** A window with its view, and the board below it on which a pet may sit. */
export function windowItems(floor: Room["floor"], plan: WindowPlan): Item[] {
  const { edge, opening, frame, sill, view, bars } = plan;
  return [
    {
      instance: -21,
      name: "window",
      category: "窗户",
      edge: EDGES[edge],
      extras: { opening_kind: "window" },
      patches: onWall(floor, edge, windowFrame(opening, frame, view, bars)),
    },
    {
      instance: -22,
      name: "window sill",
      category: "窗台",
      edge: EDGES[edge],
      extras: { runtime_surface: "solid_sill" },
      patches: onWall(floor, edge, sillBoard(opening, sill)),
    },
  ];
}

/** `at` is the door's place along its wall, from the middle to the right. */
export function doorItem(
  floor: Room["floor"],
  edge: Edge,
  at: number,
  paint: Paint,
  knob: Paint,
): Item {
  return {
    instance: -23,
    name: "door",
    category: "门",
    edge: EDGES[edge],
    extras: { opening_kind: "door" },
    patches: onWall(floor, edge, door(at, paint, knob)),
  };
}
