/** All that it takes to show a person, as one module that is loaded when the first one is needed. */
export { Character } from "../../lib/game/character/character.ts";
export { CharacterResources } from "../../lib/game/character-files/character-resources.ts";
export { createPublicCharacterCatalogPort } from "../../mobile/adapters/characters/publicApi.ts";
