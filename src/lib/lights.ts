/** The lights of a room by their position: 0 day, 1 evening, 2 night. */
export const LIGHTS = ["day", "evening", "night"] as const;
