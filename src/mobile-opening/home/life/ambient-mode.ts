/** What looks at the room, or at somebody in it, from within. It comes after the first picture. */
export { createSceneScreensaver } from "../../ambience/ambient-mode/scene-screensaver.ts";
export { createCompanionFocusHandoff } from "../../presence/companion-focus-handoff.ts";
