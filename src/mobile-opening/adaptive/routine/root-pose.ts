import type { Vector3 } from "three";
import { yawRotation, yawTowards } from "../../body/standing.ts";

export const facing = (from: Vector3, to: Vector3) => yawRotation(yawTowards(from, to));

export const copyPoints = (points: readonly Vector3[]) => points.map((point) => point.clone());
