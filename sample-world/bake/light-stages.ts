import type { Rgb } from "../paint/paint.ts";
import type { Room } from "../rooms/room.ts";
import { createDirectLight, LIFT, SUNNY_STATES } from "./direct-light.ts";
import { CHANNELS, type LightBuffers } from "./light-buffers.ts";
import type { LightMap, LightScene } from "./light-scene.ts";
import { fraction, STEP_A, share } from "./sampling.ts";
import { createSurface, readSurface, type Surface } from "./surface.ts";
import { createRay, createTracer } from "./tracer.ts";

/**
 * The steps of a room's light, each over one light map at a time and each reading only what an
 * earlier step has finished, so that the order of the work never changes the result:
 * direct light → cells → bounces between cells → gathered light of every lumel → smoothing.
 */
export interface LightStages {
  direct(map: LightMap, fromRow: number, toRow: number): void;
  cells(map: LightMap): void;
  /** `from` is the buffer of the previous bounce. */
  bounce(map: LightMap, from: 0 | 1): void;
  gather(map: LightMap, fromRow: number, toRow: number, from: 0 | 1): void;
}

/** Limit for what one lumel passes on: things close to a bulb would only spray bright specks. */
const BRIGHTEST = 12;

/** A surface sends light to both sides of a thin sheet; of a solid only the outside counts. */
const SIDES = [1, -1] as const;

export interface StageInput {
  room: Room;
  maps: readonly LightMap[];
  scene: LightScene;
  buffers: LightBuffers;
  /** 1 for the full bake; fewer rays below. */
  quality: number;
}

export function createLightStages(input: StageInput): LightStages {
  const { room, maps, scene, buffers, quality } = input;
  const tracer = createTracer(scene.bvh, scene.through);
  const direct = createDirectLight(room, tracer, quality);
  const surface = createSurface();
  const ray = createRay();
  const color: Rgb = [0, 0, 0];
  const sum = new Float32Array(CHANNELS);
  const gathered = { reach: 0, buried: 0 };
  const bounceRays = Math.max(16, Math.round(48 * quality));
  const gatherRays = Math.max(16, Math.round(80 * quality));

  /** Cell that a ray's hit point belongs to. */
  function hitCell(): number {
    const { triangle, u, v } = tracer.hit;
    const map = maps[scene.owner[triangle]!]!;
    const at = triangle * 6;
    const w = 1 - u - v;
    const { places } = scene;
    const s = places[at]! * w + places[at + 2]! * u + places[at + 4]! * v;
    const t = places[at + 1]! * w + places[at + 3]! * u + places[at + 5]! * v;
    const column = Math.min(map.cellColumns - 1, (s * map.cellColumns) | 0);
    const row = Math.min(map.cellRows - 1, (t * map.cellRows) | 0);
    return map.firstCell + row * map.cellColumns + column;
  }

  /** Adds the light that other surfaces send to one side of a point. */
  function addGathered(
    at: Surface,
    side: 1 | -1,
    rays: number,
    key: number,
    weight: number,
    from: Float32Array,
  ) {
    const [nx, ny, nz] = [at.nx * side, at.ny * side, at.nz * side];
    ray.ox = at.x + nx * LIFT;
    ray.oy = at.y + ny * LIFT;
    ray.oz = at.z + nz * LIFT;
    const sign = nz >= 0 ? 1 : -1;
    const a = -1 / (sign + nz);
    const b = nx * ny * a;
    const [startA, startB] = [share(key, 7), share(key, 8)];
    let [closeness, buried] = [0, 0];
    for (let i = 0; i < rays; i++) {
      const angle = fraction(startA + i * STEP_A) * Math.PI * 2;
      const square = fraction(startB + (i + 0.5) / rays);
      const ring = Math.sqrt(square);
      const [x, y, z] = [Math.cos(angle) * ring, Math.sin(angle) * ring, Math.sqrt(1 - square)];
      ray.dx = x * (1 + sign * nx * nx * a) + y * b + z * nx;
      ray.dy = x * sign * b + y * (sign + ny * ny * a) + z * ny;
      ray.dz = -x * sign * nx - y * ny + z * nz;
      if (!tracer.nearest(ray, 100)) continue;
      closeness += 1 / Math.max(0.004, tracer.hit.distance);
      const owner = maps[scene.owner[tracer.hit.triangle]!]!;
      if (tracer.hit.inside && !owner.patch.paint.through) {
        buried++;
        continue;
      }
      const cell = hitCell() * CHANNELS;
      for (let c = 0; c < CHANNELS; c++) sum[c]! += (from[cell + c]! * weight) / rays;
    }
    gathered.reach = rays / Math.max(1, closeness);
    gathered.buried = buried / rays;
  }

  function read(map: LightMap, column: number, row: number) {
    readSurface(map.patch, (column + 0.5) / map.columns, (row + 0.5) / map.rows, surface);
  }

  return {
    direct(map, fromRow, toRow) {
      const { through = 0, shade = 1 } = map.patch.paint;
      for (let row = fromRow; row < toRow; row++) {
        for (let column = 0; column < map.columns; column++) {
          const lumel = map.first + row * map.columns + column;
          read(map, column, row);
          buffers.normals[lumel * 3] = surface.nx * 127;
          buffers.normals[lumel * 3 + 1] = surface.ny * 127;
          buffers.normals[lumel * 3 + 2] = surface.nz * 127;
          sum.fill(0);
          for (const side of SIDES) {
            const weight = side === 1 ? 1 : through;
            if (weight === 0) continue;
            direct.addSky(surface, side, lumel, weight, sum);
            direct.addLamps(surface, side, lumel, weight * shade, sum);
            for (let state = 0; state < SUNNY_STATES; state++) {
              const cosine = direct.sunCosine(surface, side, state) * weight;
              if (cosine === 0) continue;
              const seen = direct.sunShare(surface, side, state, 4, lumel);
              buffers.sun[lumel * 2 + state]! += seen * cosine;
            }
          }
          buffers.soft.set(sum, lumel * CHANNELS);
        }
      }
    },

    cells(map) {
      const counts = new Float32Array(map.cellColumns * map.cellRows);
      for (let row = 0; row < map.rows; row++) {
        for (let column = 0; column < map.columns; column++) {
          const lumel = map.first + row * map.columns + column;
          const cellRow = Math.floor(((row + 0.5) / map.rows) * map.cellRows);
          const cellColumn = Math.floor(((column + 0.5) / map.columns) * map.cellColumns);
          const own = cellRow * map.cellColumns + cellColumn;
          const cell = map.firstCell + own;
          read(map, column, row);
          map.patch.paint.color(surface, color);
          counts[own]!++;
          for (let c = 0; c < 3; c++) buffers.cellColor[cell * 3 + c]! += color[c]!;
          for (let c = 0; c < CHANNELS; c++) {
            const state = Math.floor(c / 3);
            const sun = state < SUNNY_STATES ? buffers.sun[lumel * 2 + state]! : 0;
            const soft = buffers.soft[lumel * CHANNELS + c]!;
            const light = Math.min(BRIGHTEST, soft + sun * room.lights[state]!.sunColor[c % 3]!);
            buffers.cellDirect[cell * CHANNELS + c]! += color[c % 3]! * light;
          }
        }
      }
      counts.forEach((count, own) => {
        const cell = map.firstCell + own;
        for (let c = 0; c < 3; c++) buffers.cellColor[cell * 3 + c]! /= count;
        for (let c = 0; c < CHANNELS; c++) {
          const ceiling = map.patch.paint.fills ? room.lights[Math.floor(c / 3)]!.fill[c % 3]! : 0;
          buffers.cellDirect[cell * CHANNELS + c]! /= count;
          buffers.cellDirect[cell * CHANNELS + c]! += ceiling;
          buffers.cells[0][cell * CHANNELS + c] = buffers.cellDirect[cell * CHANNELS + c]!;
        }
      });
    },

    bounce(map, from) {
      const target = buffers.cells[1 - from]!;
      const through = map.patch.paint.through ?? 0;
      for (let own = 0; own < map.cellColumns * map.cellRows; own++) {
        const cell = map.firstCell + own;
        const column = own % map.cellColumns;
        const row = Math.floor(own / map.cellColumns);
        const s = (column + 0.5) / map.cellColumns;
        const t = (row + 0.5) / map.cellRows;
        readSurface(map.patch, s, t, surface);
        sum.fill(0);
        addGathered(surface, 1, bounceRays, cell, 1, buffers.cells[from]);
        if (through) addGathered(surface, -1, bounceRays, cell, through, buffers.cells[from]);
        for (let c = 0; c < CHANNELS; c++) {
          target[cell * CHANNELS + c] =
            buffers.cellDirect[cell * CHANNELS + c]! +
            sum[c]! * buffers.cellColor[cell * 3 + (c % 3)]!;
        }
      }
    },

    gather(map, fromRow, toRow, from) {
      const through = map.patch.paint.through ?? 0;
      const rays = Math.round(gatherRays * (map.patch.detail < 0.5 ? 0.5 : 1));
      for (let row = fromRow; row < toRow; row++) {
        for (let column = 0; column < map.columns; column++) {
          const lumel = map.first + row * map.columns + column;
          read(map, column, row);
          sum.fill(0);
          addGathered(surface, 1, rays, lumel, 1, buffers.cells[from]);
          if (gathered.buried > 0.25 && !through) {
            buffers.soft.fill(0, lumel * CHANNELS, (lumel + 1) * CHANNELS);
            continue;
          }
          buffers.reach[lumel] = gathered.reach;
          if (through) addGathered(surface, -1, rays, lumel, through, buffers.cells[from]);
          for (let c = 0; c < CHANNELS; c++) buffers.soft[lumel * CHANNELS + c]! += sum[c]!;
        }
      }
    },
  };
}
