import { Vector3 } from "three";
import type { MenuOpening } from "./menu-opening.ts";

type Size = { width: number; height: number };
type Corner = { left: number; top: number };

/** Layout pixels. */
const MARGIN = 8;
const GAP = 12;
const BESIDE = 54;

const point = new Vector3();

const docked = (view: Size, panel: Size): Corner => ({
  left: Math.max(MARGIN, (view.width - panel.width) / 2),
  top: Math.max(MARGIN, view.height - panel.height - GAP),
});

/** Above the anchor, or with `beside` at its right or left, and docked where neither has room. */
export function floating(x: number, y: number, view: Size, panel: Size, beside: boolean): Corner {
  const within = (at: number, room: number) => Math.max(MARGIN, Math.min(room - MARGIN, at));
  const left = within(x - panel.width / 2, view.width - panel.width);
  const top = within(y - panel.height - GAP, view.height - panel.height);
  if (!beside) return { left, top };
  if (x + BESIDE + panel.width < view.width - MARGIN) return { left: x + BESIDE, top };
  if (x - panel.width - BESIDE >= MARGIN) return { left: x - panel.width - BESIDE, top };
  return { left, top: docked(view, panel).top };
}

function projectAnchor({ target, getContext }: MenuOpening): boolean {
  const { camera } = getContext();
  const position = target.position();
  if (!camera || !position) return false;
  camera.updateWorldMatrix(true, false);
  point.copy(position).y += target.height ?? 0;
  point.project(camera);
  return Number.isFinite(point.x + point.y) && Math.abs(point.z) <= 1;
}

export function placePlainPanel(menu: MenuOpening, choosing: boolean): void {
  const { panel, viewport, target } = menu;
  const hidden = !choosing && !projectAnchor(menu);
  if (panel.hidden !== hidden) panel.hidden = hidden;
  if (hidden) return;
  const view = { width: viewport.clientWidth, height: viewport.clientHeight };
  const size = { width: panel.offsetWidth, height: panel.offsetHeight };
  const [x, y] = [(point.x * 0.5 + 0.5) * view.width, (-point.y * 0.5 + 0.5) * view.height];
  const { left, top } =
    target.person || target.pet
      ? docked(view, size)
      : floating(x, y, view, size, Boolean(target.pageSize));
  panel.style.left = `${left}px`;
  panel.style.top = `${top}px`;
}
