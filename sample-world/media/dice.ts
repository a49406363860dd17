import { Euler, Vector3 } from "three";

const SIDE = 246;
/** Half an edge of the dice in pixels, and the share of it that is rounded off. */
const HALF = 58;
const ROUND = 0.3;
const POSE = new Euler(0.56, -0.7, 0.06);

/** Pips by their places on a face, from −1 to 1. */
const PIPS = {
  one: [[0, 0]],
  three: [-1, 0, 1].map((at) => [at, at]),
  five: [[0, 0], ...[-1, 1].flatMap((x) => [-1, 1].map((y) => [x, y]))],
};

const FACES = [
  { normal: [0, 1, 0], across: [1, 0, 0], pips: PIPS.one, tones: ["#fffef8", "#f1f0e2"] },
  { normal: [0, 0, 1], across: [1, 0, 0], pips: PIPS.five, tones: ["#eceedf", "#cfd6c9"] },
  { normal: [1, 0, 0], across: [0, 1, 0], pips: PIPS.three, tones: ["#c9d2ca", "#9fb0b0"] },
];

function onScreen(direction: Vector3): [number, number] {
  const { x, y } = direction.clone().applyEuler(POSE);
  return [x * HALF, -y * HALF];
}

function face({ normal, across, pips, tones }: (typeof FACES)[number], index: number): string {
  const [out, right] = [normal, across].map((values) => new Vector3().fromArray(values));
  const matrix = [right, out.clone().cross(right), out].flatMap(onScreen).join(" ");
  const flat = 1 - ROUND / 2.4;
  const [size, color] = pips.length === 1 ? [0.33, "#8fb23c"] : [0.155, "#1d2c33"];
  const dots = pips.map(
    ([x, y]) =>
      `<circle cx="${0.46 * x}" cy="${0.46 * y}" r="${size}" fill="${color}" stroke="#fff" stroke-opacity=".45" stroke-width=".025"/>`,
  );
  return `<linearGradient id="face${index}" x2="1" y2="1">
      <stop stop-color="${tones[0]}"/><stop offset="1" stop-color="${tones[1]}"/>
    </linearGradient>
    <g filter="url(#soft)"><rect transform="matrix(${matrix})" x="${-flat}" y="${-flat}" width="${2 * flat}" height="${2 * flat}" rx=".3" fill="url(#face${index})"/></g>
    <g transform="matrix(${matrix})">${dots.join("")}</g>`;
}

/** The discovery dice as SVG: a rounded ivory cube, seen from above one corner. */
export function dice(): string {
  const outline = [
    [-1, 1, -1],
    [1, 1, -1],
    [1, -1, -1],
    [1, -1, 1],
    [-1, -1, 1],
    [-1, 1, 1],
  ].map((corner) => onScreen(new Vector3().fromArray(corner).multiplyScalar(1 - ROUND * 0.8)));
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${SIDE}" height="${SIDE}" viewBox="${-SIDE / 2} ${-SIDE / 2} ${SIDE} ${SIDE}">
    <filter id="soft"><feGaussianBlur stdDeviation="1.6"/></filter>
    <linearGradient id="body" x1=".3" x2=".7" y2="1">
      <stop stop-color="#f6f5ea"/><stop offset=".45" stop-color="#f2f3e8"/><stop offset="1" stop-color="#a3b2af"/>
    </linearGradient>
    <polygon points="${outline.join(" ")}" fill="url(#body)" stroke="url(#body)" stroke-width="${2.1 * ROUND * HALF}" stroke-linejoin="round"/>
    ${FACES.map(face).join("")}
  </svg>`;
}
