/**
 * Where the comment sheet stands while a software keyboard comes and goes. Browsers tell a keyboard
 * from a rotation or a pinch only by how rectangles change, so this is a function of those alone.
 */
import { type Box, intersection } from "../../../lib/visible-viewport.ts";

export interface Frame {
  host: Box;
  viewport: Box & { scale: number };
  isOpen: boolean;
  /** A text field of the sheet has the focus. */
  isFocused: boolean;
}

export interface Placement {
  /** The frame without a keyboard, whose host gives the sheet its height. */
  rest: Pick<Frame, "host" | "viewport">;
  hasKeyboard: boolean;
  /** The viewport's height after a rotation with the keyboard up. */
  rotationHeight?: number;
}

const MAX_HEIGHT = 620;
const TOP_GAP = 12;
/** Less than this is a browser's toolbar. */
const KEYBOARD_HEIGHT = 100;

const right = (box: Box) => box.left + box.width;
const bottom = (box: Box) => box.top + box.height;
const differs = (a: number, b: number) => Math.abs(a - b) > 1;

/** At the bottom of what is visible of the host; with a keyboard up, only the list yields space. */
export function fitCommentSheet(host: Box, viewport: Box, baseHeight = host.height): Box {
  const visible = intersection(host, viewport);
  const base = Math.max(0, baseHeight);
  const wanted = base * (base <= 680 ? 0.85 : 0.74);
  const height = Math.min(MAX_HEIGHT, wanted, Math.max(0, visible.height - TOP_GAP));
  return { ...visible, top: bottom(visible) - height, height };
}

const atRest = ({ host, viewport }: Frame): Placement => ({
  rest: { host, viewport },
  hasKeyboard: false,
});

function compare({ rest, rotationHeight }: Placement, { host, viewport }: Frame) {
  const isSameScale = Math.abs(viewport.scale - rest.viewport.scale) < 0.05;
  const isResized =
    isSameScale &&
    (differs(host.width, rest.host.width) || differs(viewport.width, rest.viewport.width));
  const isShortened =
    isSameScale &&
    (rest.viewport.height - viewport.height > KEYBOARD_HEIGHT ||
      (rotationHeight !== undefined && viewport.height <= rotationHeight + KEYBOARD_HEIGHT));
  return { isSameScale, isResized, isShortened };
}

function hasKeyboardGone(placement: Placement, frame: Frame): boolean {
  const { host, viewport, isFocused } = frame;
  const { isResized, isShortened } = compare(placement, frame);
  const showsHost =
    host.left >= viewport.left - 1 &&
    host.top >= viewport.top - 1 &&
    right(host) <= right(viewport) + 1 &&
    bottom(host) <= bottom(viewport) + 1;
  const isBack = !isFocused && viewport.height >= placement.rest.viewport.height;
  return !isShortened && showsHost && (!isResized || isBack);
}

/** Whether a frame that reports a resize brought a keyboard along with it. */
function isCoalescedKeyboard({ rest }: Placement, { host, viewport }: Frame): boolean {
  const isCovered =
    !differs(host.width, viewport.width) && host.height - viewport.height > KEYBOARD_HEIGHT;
  const isPushedUp =
    viewport.top - rest.viewport.top > KEYBOARD_HEIGHT && rest.host.top - host.top > 1;
  return isCovered || isPushedUp;
}

function advance(placement: Placement, frame: Frame): Placement {
  if (placement.hasKeyboard && hasKeyboardGone(placement, frame)) return atRest(frame);
  const { host, viewport, isOpen, isFocused } = frame;
  const { isResized, isShortened } = compare(placement, frame);
  const looksLikeKeyboard = isResized ? isCoalescedKeyboard(placement, frame) : isShortened;
  const hasKeyboard = placement.hasKeyboard || (isFocused && looksLikeKeyboard);
  if (!hasKeyboard) return !isOpen || isResized || !isFocused ? atRest(frame) : placement;
  if (!isResized) return { ...placement, hasKeyboard };
  const rest = { host, viewport: { ...viewport, height: Math.max(host.height, viewport.height) } };
  return { rest, hasKeyboard, rotationHeight: viewport.height };
}

/** One step: the placement to pass in next time, and the sheet's box for this frame. */
export function placeCommentSheet(previous: Placement | undefined, frame: Frame) {
  const placement = advance(previous ?? atRest(frame), frame);
  const { host, viewport } = frame;
  const { rest, hasKeyboard } = placement;
  const { isSameScale, isShortened } = compare(placement, frame);
  let anchor = host;
  if (isSameScale && hasKeyboard) anchor = { ...viewport, left: host.left, width: host.width };
  else if (isSameScale && frame.isFocused) anchor = rest.host;
  const box = fitCommentSheet(anchor, viewport, rest.host.height);
  return { placement, box, isAboveKeyboard: hasKeyboard && isShortened };
}
