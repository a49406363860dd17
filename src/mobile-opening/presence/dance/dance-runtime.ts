/** The two players of dance music, which are loaded with the first dance. */
export { DanceRecording } from "../../../lib/game/motion/dance-recording.ts";
export { DanceScore } from "../../../lib/game/motion/dance-score.ts";
