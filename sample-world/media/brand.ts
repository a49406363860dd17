/**
 * The brand's marks, drawn with one pen of even width and round ends: a lit doorway whose light
 * reaches over the threshold, and the name in Chinese and in Latin letters.
 */
const INK = "#24221e";

/** Path data on a grid of 100 units; widths count from the left side of the first stroke's square. */
interface Letter {
  strokes: string;
  width: number;
}

const CHINESE: Letter[] = [
  {
    // 曜
    width: 96,
    strokes: [
      "M5 17H26V82H5ZM5 49H26",
      "M39 9H61V35Q61 40 55 39M43 16L49 20M41 34L51 28",
      "M70 9H92V35Q92 40 86 39M74 16L80 20M72 34L82 28",
      "M53 47Q49 58 38 67M47 59V94M69 47L71 52M47 59H92M47 70.5H89M47 82H89M47 94H94M69.5 59V94",
    ].join(""),
  },
  {
    // 汀
    width: 96,
    strokes: "M11 14L21 22M5 40L15 47M7 88Q15 78 21 63M33 22H93M64 22V82Q64 93 50 88",
  },
];

const LATIN: Letter[] = [
  { width: 50, strokes: "M2 22H48M25 22V90" },
  { width: 48, strokes: "M46 66.5A22 23.5 0 1 1 2 66.5A22 23.5 0 1 1 46 66.5Z" },
  { width: 8, strokes: "M4 16V90" },
  { width: 42, strokes: "M2 44L21 90L40 44" },
  { width: 48, strokes: "M46 66.5A22 23.5 0 1 1 2 66.5A22 23.5 0 1 1 46 66.5ZM46 43V90" },
  { width: 40, strokes: "M3 90V43M3 64Q3 43 20 43T37 64V90" },
  { width: 47, strokes: "M3 66H45Q45 43 24 43T2 66.5T24 90Q36 90 42 81" },
];

function wordmark(letters: Letter[], pen: number, space: number): string {
  let left = pen;
  const paths = letters.map(({ strokes, width }) => {
    const path = `<path transform="translate(${left})" d="${strokes}"/>`;
    left += width + space;
    return path;
  });
  const width = left - space + pen;
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} 104" width="${width}" height="104" fill="none" stroke="${INK}" stroke-width="${pen}" stroke-linecap="round" stroke-linejoin="round">${paths.join("")}</svg>\n`;
}

export const chineseWordmark = () => wordmark(CHINESE, 5.8, 13);
export const latinWordmark = () => wordmark(LATIN, 8.5, 15);

/** The icon as a full square; whoever shows it rounds its corners. */
export const logo = () => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 180 180">
  <defs>
    <linearGradient id="ground" x2="0" y2="1"><stop stop-color="#2b2a2e"/><stop offset="1" stop-color="#17171b"/></linearGradient>
    <linearGradient id="light" x2="0" y2="1"><stop stop-color="#fff6e3"/><stop offset="1" stop-color="#f3c07c"/></linearGradient>
    <linearGradient id="floor" x1="0.3" x2="0.6" y2="1"><stop stop-color="#f3c07c" stop-opacity="0.8"/><stop offset="1" stop-color="#e8a862" stop-opacity="0.12"/></linearGradient>
    <radialGradient id="glow"><stop stop-color="#f3c07c" stop-opacity="0.4"/><stop offset="1" stop-color="#f3c07c" stop-opacity="0"/></radialGradient>
  </defs>
  <rect width="180" height="180" fill="url(#ground)"/>
  <circle cx="86" cy="76" r="92" fill="url(#glow)"/>
  <path d="M52 124V68A34 34 0 0 1 120 68V124Z" fill="url(#light)"/>
  <path d="M52 124H120L172 180H46Z" fill="url(#floor)"/>
</svg>
`;
