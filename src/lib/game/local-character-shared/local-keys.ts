/** The models whose hands, face and skin the tables of this folder describe. */
export const localCharacterKeys = ["dazoziva-casual", "nitro-preview"] as const;

export type LocalCharacterKey = (typeof localCharacterKeys)[number];
