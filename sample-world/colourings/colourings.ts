/*
 * Lists three alternative colourings for each room, as plain data. The washes and the furniture
 * colours take different routes in `recolour`: a wash multiplies the whole surface, while a
 * furniture entry is looked up by the measured colour of a piece and applied as new colour divided
 * by old. The constants hold the colours looked for, so they have to agree with what the rooms are
 * painted with.
 */
import type { RoomKey } from "../rooms/index.ts";

/** A room in other colours. */
export interface Colouring {
  /**
   * Unique only within a room: "harbour" occurs in both `living` and `cafe`.
   */
  name: string;
  /** Washes over the walls and the floor as they are: white changes nothing. */
  walls: string;
  /**
   * Reaches just the upward faces of the floor, since `recolour` leaves out those whose normal has
   * a y of 0.9 or less.
   */
  floor: string;
  /** The colour that a piece of furniture was built in, and the one that it gets. */
  furniture: Record<string, string>;
}

/**
 * A key of `furniture`, compared with the mean colour of a surface. If the sofa's paint drifts
 * beyond the tolerance there, nothing matches and the sofa silently keeps its colour.
 */
const SAGE_SOFA = "#8f9c80";
/**
 * These have to stay distinguishable within the tolerance, because the first entry that matches
 * wins.
 */
const [DUVET, THROW, ACCENT] = ["#e9e2d5", "#c78f5d", "#8fa5b3"];
const MUSTARD_SOFA = "#cf9b3f";
const [CREAM_DUVET, RUST_THROW, GOLD_CHAIR] = ["#f0e4cf", "#b9573a", "#dfa94c"];
const TAN_SOFA = "#b8693f";
const ORANGE_CHAIR = "#d0874f";

/**
 * Typed by `RoomKey`, so a new room does not compile until it has an entry here.
 */
export const colourings: Record<RoomKey, readonly Colouring[]> = {
  living: [
    { name: "forest", walls: "#7fb59b", floor: "#cfc0b4", furniture: { [SAGE_SOFA]: "#c9713f" } },
    { name: "harbour", walls: "#94c4f0", floor: "#e6eeff", furniture: { [SAGE_SOFA]: "#d9b04c" } },
    { name: "rose", walls: "#ffb4bf", floor: "#f6eaf4", furniture: { [SAGE_SOFA]: "#7d4466" } },
  ],
  bedroom: [
    {
      name: "lavender",
      walls: "#cdb2ff",
      floor: "#e9e2ff",
      furniture: { [DUVET]: "#ead3e6", [THROW]: "#8468bd", [ACCENT]: "#d99ab5" },
    },
    {
      name: "lagoon",
      walls: "#7cc9d6",
      floor: "#dfeef2",
      furniture: { [DUVET]: "#6f9cc9", [THROW]: "#ecd7a6", [ACCENT]: "#e0b45c" },
    },
    {
      name: "apricot",
      walls: "#ffc98f",
      floor: "#c4ab9c",
      furniture: { [DUVET]: "#8fae86", [THROW]: "#e6d6b4", [ACCENT]: "#c97552" },
    },
  ],
  studio: [
    {
      name: "cobalt",
      walls: "#7f96e0",
      floor: "#c9cfe6",
      furniture: { [MUSTARD_SOFA]: "#d96441" },
    },
    { name: "clay", walls: "#e8957a", floor: "#f2d9c4", furniture: { [MUSTARD_SOFA]: "#3f7f78" } },
    { name: "mint", walls: "#9fe6c8", floor: "#e6f5ee", furniture: { [MUSTARD_SOFA]: "#e08d8d" } },
  ],
  records: [
    {
      name: "plum",
      walls: "#c9b0f0",
      floor: "#e6dcf0",
      furniture: { [CREAM_DUVET]: "#e3d3ea", [RUST_THROW]: "#6b5a9a", [GOLD_CHAIR]: "#d98a9a" },
    },
    {
      name: "pine",
      walls: "#8fcfae",
      floor: "#cdbfae",
      furniture: { [CREAM_DUVET]: "#dbe6d2", [RUST_THROW]: "#35695a", [GOLD_CHAIR]: "#c9713f" },
    },
    {
      name: "honey",
      walls: "#ffe2a8",
      floor: "#f2e2c8",
      furniture: { [CREAM_DUVET]: "#f4dfb4", [RUST_THROW]: "#3f7f8f", [GOLD_CHAIR]: "#7fa08f" },
    },
  ],
  cafe: [
    { name: "harbour", walls: "#a9c4ff", floor: "#cfdcf2", furniture: { [TAN_SOFA]: "#3f6f9a" } },
    { name: "peach", walls: "#ffc0a0", floor: "#f6dccb", furniture: { [TAN_SOFA]: "#a8506a" } },
    { name: "lemon", walls: "#ffe08a", floor: "#efe6c0", furniture: { [TAN_SOFA]: "#4f8068" } },
  ],
  study: [
    { name: "oat", walls: "#ffd9b8", floor: "#d9c0a8", furniture: { [ORANGE_CHAIR]: "#4f7f78" } },
    { name: "fern", walls: "#b8ffcf", floor: "#dcecd8", furniture: { [ORANGE_CHAIR]: "#e0b45c" } },
    { name: "iris", walls: "#e8b8ff", floor: "#e2d6ee", furniture: { [ORANGE_CHAIR]: "#c95f7a" } },
  ],
};
