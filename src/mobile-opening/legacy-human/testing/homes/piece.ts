import type { Box3, Mesh, Vector3 } from "three";
import type { Random } from "../../../../../sample-world/random.ts";

/**
 * A piece of furniture as somebody may have it, made in code: it stands at the origin on y = 0 with
 * its front towards +z. A home turns it, moves it and gives its meshes their instance.
 */
export interface Piece {
  /** What it is, for the table and for a failure's message: "daybed with cushions". */
  form: string;
  /** The category that a correct catalogue gives it, one of `CATEGORY`. */
  category: string;
  /** What its owner may call it, in Chinese and in English. */
  names: readonly [string, string];
  parts: readonly Mesh[];
  /**
   * What stands with it and counts as furniture of its own, such as the table of a chair: in the same
   * frame, so that both are turned and moved together, each with an instance of its own.
   */
  companions?: readonly Piece[];
  /** What a visitor may expect of it, known from how it was built. Only the judge reads this. */
  truth?: BedTruth | SeatTruth | PlantTruth;
}

/** In the piece's own frame, as are the others. */
export interface BedTruth {
  kind: "bed";
  /** Where the mattress can be lain on, clear of pillows and boards. */
  mattress: Box3;
  /** Directions in which a head may lie. None: nobody can lie here, and only a refusal is right. */
  heads: readonly Vector3[];
}

export interface SeatTruth {
  kind: "seat";
  /** The height and extent of what bears a sitter. */
  cushion: Box3;
  /** Directions in which a sitter may look. None: nobody can sit here, and only a refusal is right. */
  fronts: readonly Vector3[];
}

export interface PlantTruth {
  kind: "plant";
  /** The middle of the soil or, without any, of the pot's rim. Missing: it can't be watered. */
  soil?: Vector3;
  /** How far from the middle water still lands in the pot. */
  radius: number;
}

/** One form of furniture, with sizes and details drawn at random. */
export type PieceForm = (random: Random) => Piece;
