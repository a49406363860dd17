/** Clipped by a path with some odd fractions, a canvas loses most of the picture. */
const snap = (pixels: number) => Math.round(pixels * 8) / 8;

/** A hexagon that stands on its corner, with its corners a little rounded. */
export function hexagon(x: number, y: number, width: number): Path2D {
  const path = new Path2D();
  const radius = width / Math.sqrt(3);
  const corner = (at: number): [number, number] => {
    const angle = (at / 3 - 0.5) * Math.PI;
    return [snap(x + radius * Math.cos(angle)), snap(y + radius * Math.sin(angle))];
  };
  const [ax, ay] = corner(5);
  const [bx, by] = corner(0);
  path.moveTo((ax + bx) / 2, (ay + by) / 2);
  for (let at = 0; at < 6; at++) path.arcTo(...corner(at), ...corner(at + 1), width * 0.06);
  path.closePath();
  return path;
}
