const BOOK = "M12 6.5C10 5 7 4.5 3 5v13c4-.5 7 0 9 1.5 2-1.5 5-2 9-1.5V5c-4-.5-7 0-9 1.5zm0 0v13";
const CLOCK = "M12 5a8 8 0 1 0 0 16 8 8 0 0 0 0-16m0 4v4l2.5 2M9.5 2h5";
const CAN =
  "M8 9h9v9a2 2 0 0 1-2 2h-5a2 2 0 0 1-2-2zm9 2h1a3 3 0 0 1 0 6h-1m-9-1L3.5 9M2 10l3-2m5 1V7.5a2.5 2.5 0 0 1 5 0V9";
const PICTURE = "M4 5h16v14H4zm0 11 5-5 4 4 2-2 5 5M15.5 9h.01";
const PEN = "m4 20 1-4.5L16.5 4a2.5 2.5 0 0 1 3.5 3.5L8.5 19zM14.5 6 18 9.5";

/** Outlines in a box of 24 by 24: first the kinds of furniture, then what their controls need. */
const DRAWINGS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    chair: "M7 13V6a2 2 0 0 1 2-2h6a2 2 0 0 1 2 2v7M5 13h14v3H5zm2 3v5m10-5v5",
    sofa: "M5 11V8a2 2 0 0 1 2-2h10a2 2 0 0 1 2 2v3M3 18v-5a2 2 0 0 1 4 0v1h10v-1a2 2 0 0 1 4 0v5zm2 0v2m14-2v2",
    bed: "M3 6v13m0-3h18m0 3v-6a3 3 0 0 0-3-3h-7v6m-4-5a1.5 1.5 0 1 0 0 3 1.5 1.5 0 0 0 0-3",
    watering: CAN,
    plant: CAN,
    lamp: "M9 3h6l3 9H6zm3 9v9m-4 0h8",
    curtain: "M3 4h18M5 4v16h3c0-3-1-5-3-6 4-1 6-5 6-10m8 0v16h-3c0-3 1-5 3-6-4-1-6-5-6-10",
    album: "M5 3h14v18H5zm3 0v18m3-13h5v5h-5z",
    "digital-album": PICTURE,
    photo: PICTURE,
    guestbook: "M4 5h16v11h-9l-4 4v-4H4zm4 4h8m-8 3h5",
    graffiti: PEN,
    "original-board": PEN,
    radio: "M3 7h18v13H3zm3 0 12-4M7 12a2 2 0 1 0 0 4 2 2 0 0 0 0-4m6 0h5m-5 4h5",
    gramophone: "M3 4h18v16H3zm7.5 3.5a4.5 4.5 0 1 0 0 9 4.5 4.5 0 0 0 0-9m0 4.5h.01M18 7v7l-2 2",
    "cd-player":
      "M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18m0 7a2 2 0 1 0 0 4 2 2 0 0 0 0-4m-6 2a6 6 0 0 1 3-5",
    computer: "M3 5h18v11H3zm9 11v4m-4 0h8",
    inspect: "M11 4a7 7 0 1 0 0 14 7 7 0 0 0 0-14m5 12 5 5",
    "reading-book": BOOK,
    "existing-reader": BOOK,
    "focus-clock": CLOCK,
    "existing-focus": CLOCK,
    "drink-station": "M4 9h12v7a4 4 0 0 1-4 4H8a4 4 0 0 1-4-4zm12 1h1a3 3 0 0 1 0 6h-1M8 3v3m4-3v3",
    "desk-fan": "M3 9h10a3 3 0 1 0-3-3m-7 7h15a3 3 0 1 1-3 3M3 17h7",
    "aroma-humidifier": "M12 3c4 5 6 8 6 11.5a6 6 0 0 1-12 0C6 11 8 8 12 3",

    close: "m6 6 12 12M18 6 6 18",
    back: "m15 5-7 7 7 7",
    previous: "m15 5-7 7 7 7",
    next: "m9 5 7 7-7 7",
    undo: "M9 5 4 10l5 5m-5-5h10a5 5 0 0 1 0 10h-3",
    save: "m5 12.5 4.5 4.5L19 7.5",
    add: "M12 5v14m-7-7h14",
    trash: "M4 7h16M9 7V4h6v3M6 7l1 13h10l1-13",
    power: "M12 3v8M7 6.5a8 8 0 1 0 10 0",
    play: "M8 5v14l11-7z",
    pause: "M8 5v14m8-14v14",
    "track-previous": "M18 6v12l-9-6zM6 6v12",
    "track-next": "M6 6v12l9-6zm12 0v12",
    send: "M12 19.5v-15M5.8 10.7 12 4.5l6.2 6.2",
    retry: "M19 12a7 7 0 1 1-2.5-5.4L19 9m0-5v5h-5",
    "zoom-in": "M11 4a7 7 0 1 0 0 14 7 7 0 0 0 0-14m5 12 5 5M8 11h6m-3-3v6",
    "zoom-out": "M11 4a7 7 0 1 0 0 14 7 7 0 0 0 0-14m5 12 5 5M8 11h6",
    "photo-add": "M13 5H4v14h16v-7M4 16l5-5 4 4 2-2 5 5M19 3v6m-3-3h6",
  }),
);

const OUTLINE = {
  fill: "none",
  stroke: "currentColor",
  "stroke-width": "1.7",
  "stroke-linecap": "round",
  "stroke-linejoin": "round",
};
const CAPTION = "furniture-icon-control__label";

/** Markup; empty for a kind without a drawing. */
export function furnitureIcon(kind: string): string {
  const path = DRAWINGS.get(kind);
  return path
    ? `<svg viewBox="0 0 24 24" aria-hidden="true" focusable="false"><path d="${path}"/></svg>`
    : "";
}

/** Gives a control its icon, its name and perhaps a caption, both translated already. */
export function setFurnitureControl<Control extends HTMLElement>(
  element: Control,
  kind: string,
  label: string,
  text = "",
): Control {
  element.classList.add("furniture-icon-control");
  element.classList.toggle("zul-dismiss-button", kind === "close");
  element.classList.toggle("furniture-icon-control--labelled", text !== "");
  element.setAttribute("aria-label", label);
  element.title = label;
  if (element.dataset.controlIcon !== kind) {
    element.innerHTML = furnitureIcon(kind);
    element.dataset.controlIcon = kind;
    const icon = element.firstElementChild;
    for (const [name, value] of Object.entries(OUTLINE)) icon?.setAttribute(name, value);
  }
  let caption = element.querySelector(`.${CAPTION}`);
  if (!text) {
    caption?.remove();
    return element;
  }
  caption ??= element.appendChild(element.ownerDocument.createElement("span"));
  caption.className = CAPTION;
  if (caption.textContent !== text) caption.textContent = text;
  return element;
}
