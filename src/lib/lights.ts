/** The time-of-day axis, shared by the slider, the atlas blend and the characters: 0 day, 1 evening, 2 night. */
export const LIGHTS = ["day", "evening", "night"] as const;
