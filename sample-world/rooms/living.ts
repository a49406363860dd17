import { box } from "../mesh/solids.ts";
import { plain } from "../paint/paint.ts";
import type { DayLight, Room } from "./room.ts";
import { buildShell, portalOf } from "./shell.ts";

const FLOOR = { minX: -2.5, maxX: 2.5, minZ: -2.1, maxZ: 2.1 };

export function buildLiving(_seed: number): Room {
  const window = { at: 0, width: 2, sill: 0.6, height: 1.7 };
  const cloth = plain("#c9b79c");
  const wood = plain("#a47e5a");
  const light: DayLight = {
    sun: [0.6, -0.6, 0.4],
    sunColor: [1, 0.9, 0.8],
    sky: [1, 1, 1],
    ground: [0.5, 0.5, 0.5],
    fill: [0.3, 0.3, 0.3],
    exposure: 1,
    balance: [1, 1, 1],
  };
  return {
    key: "living",
    title: "晨光客厅",
    floor: FLOOR,
    items: [
      ...buildShell({
        floor: FLOOR,
        height: 2.7,
        floorPaint: plain("#c9a57c"),
        section: plain("#efe9df"),
        skirting: plain("#f4f0e8"),
        walls: {
          front: { paint: plain("#efe8dc") },
          right: { paint: plain("#efe8dc") },
          back: { paint: plain("#efe8dc") },
          left: { paint: plain("#e8dfd0"), openings: [window] },
        },
      }),
      {
        instance: 1,
        name: "沙发",
        category: "沙发",
        placement: { x: 0, z: -1.6 },
        patches: [
          ...box({ size: [1.8, 0.42, 0.85], round: 0.04, paint: cloth }),
          ...box({ size: [1.8, 0.85, 0.25], round: 0.04, paint: cloth }).map((patch) => ({
            ...patch,
            points: patch.points.map((value, at) => (at % 3 === 2 ? value - 0.3 : value)),
          })),
        ],
      },
      {
        instance: 2,
        name: "茶几",
        category: "桌子",
        placement: { x: 0.2, z: -0.3 },
        patches: box({ size: [0.9, 0.35, 0.5], round: 0.02, paint: wood }),
      },
    ],
    portals: [portalOf(FLOOR, "left", window)],
    lamps: [],
    lights: [
      light,
      { ...light, exposure: 0.75, balance: [1.15, 0.95, 0.75] },
      { ...light, exposure: 0.3, balance: [0.9, 0.95, 1.2] },
    ],
    atlases: [{ id: "atlas_01", size: 2048 }],
  };
}
