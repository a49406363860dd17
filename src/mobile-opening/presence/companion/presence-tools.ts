/** All that the ambient mode needs in order to look at somebody, for it to load in one piece. */
export { presenceActionIcon } from "../menu/action-icons.ts";
export { createNpcConversation } from "../menu/npc-conversation.ts";
export { createPresenceLanguage } from "../presence-language.ts";
export { companionFrame } from "./companion-frame.ts";
export { planCompanionShot } from "./companion-shot.ts";
export { currentCompanionTarget } from "./companion-target.ts";
export { createDanceFraming } from "./dance-framing.ts";
