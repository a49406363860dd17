import { Group } from "three";
import { vi } from "vitest";
import type { Character } from "../../lib/game/character/character.ts";
import type { CapturedMotion } from "../../lib/game/motion/captured-motion.ts";
import { motionCatalog } from "../../lib/game/motion/motion-catalog.ts";

/** A body and a director that only take notes, with what a host hands to its menu and its dances. */
export function notingResident() {
  const commands: string[] = [];
  const body = {
    root: new Group(),
    installMotion: vi.fn(),
    animate: vi.fn(),
    motionDuration: () => 8,
  };
  const character = body as unknown as Character;
  const director = {
    activity: "idle",
    actionRequest: {},
    freeActivity: false,
    accepts: true,
    setCompanion: vi.fn(),
    startFreeActivity: () => true,
    command: () => true,
    commandInPlace(_id: string, label = "") {
      if (!director.accepts) return false;
      commands.push(label);
      director.actionRequest = {};
      return true;
    },
  };
  const load = vi.fn(async (url: string) => {
    const file = /([^/]+)\.json$/.exec(url)![1];
    const dance = motionCatalog.find(
      ({ variants }) => variants?.girl === file || variants?.boy === file,
    );
    return { id: dance?.clip ?? file } as CapturedMotion;
  });
  const host = {
    catalog: motionCatalog,
    load,
    assetsBaseUrl: "https://site.example/marquil-roam/assets/",
    active: () => true,
    getCharacter: () => character,
    getDirector: () => director,
    getOwner: () => ({ character, director, gender: "boy" }),
  };
  return { commands, body, character, director, host };
}
