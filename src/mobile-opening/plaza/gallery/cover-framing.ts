/**
 * A cover shows the whole room with air around it. Tiles and islands come closer, until the room fills
 * their hexagon. This is the image's box in percent of its tile; the styles have its twin.
 */
export const COVER_BOX = {
  left_percent: -9,
  top_percent: -9,
  width_percent: 118,
  height_percent: 118,
};

/** What a tile then shows of the image, in pixels of a 512 px square. */
export const COVER_CROP = { height: 387 };
