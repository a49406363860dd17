import { startupArtLayout } from "./auth-scene.ts";

/** The film's square at its first picture, in pixels of the photograph (`PHONE` in `return-film.ts`). */
const FIRST = { left: -176.5, top: 325.4, side: 1623.1 };

/**
 * The film begins in the photograph's own place. Then it covers the screen for as long as its planet
 * reaches beyond its edges, and comes to rest as the styles have it. The compositor moves it, which
 * keeps step with the video while the home screen starts.
 */
export function moveReturnFilm(film: HTMLElement, landing: HTMLElement, duration: number): void {
  const { clientWidth: width, clientHeight: height } = landing;
  const art = startupArtLayout(width, height, landing.dataset.desktop === "true");
  if (!art) return;
  const square = (x: number, y: number, side: number) => ({
    transform: `translate(${x}px, ${y}px) scale(${side / film.offsetWidth})`,
  });
  const pixel = art.imageWidth / 1024;
  const side = FIRST.side * pixel;
  const x = art.left + FIRST.left * pixel + (side - width) / 2;
  const y = art.top + FIRST.top * pixel + (side - height) / 2;
  const covering = square(0, 0, Math.max(width, height));
  const way = [
    { ...square(x, y, side), easing: "ease-out" },
    { ...covering, offset: 0.16 },
    { ...covering, offset: 0.57, easing: "ease-out" },
    { transform: "none", offset: 0.9 },
    { transform: "none" },
  ];
  film.animate(way, duration);
}

/** The planet of the film's last picture, in sides of its square. */
const PLANET = { radius: 1 / 5.278, lift: 16 / 844 };

/** Brings that picture's planet over the real one, which is as large as the list of rooms is long. */
export function layStillOverPlanet(still: HTMLElement): void {
  const planet = still.ownerDocument.querySelector<HTMLElement>(".style-sphere")?.style;
  const [radius, lift] = ["radius", "lift"].map((name) =>
    Number.parseFloat(planet?.getPropertyValue(`--sphere-${name}`) ?? ""),
  );
  const side = still.offsetWidth;
  if (!(radius > 0)) return;
  still.style.transform = `translateY(${PLANET.lift * side - lift}px) scale(${radius / (PLANET.radius * side)})`;
}
