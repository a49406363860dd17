import {
  createSceneMusic,
  MAX_MUSIC_VOLUME,
  type SceneMusic,
  type SceneMusicOptions,
} from "../../ambience/sound/scene-music.ts";

const MIX_LAYERS = [
  { id: "N2", name: "Heavenly Loop", file: "heavenly-loop.mp3", weight: 0.25 },
  { id: "P2", name: "Persistence", file: "persistence.mp3", weight: 0.3 },
] as const;
/** Beyond this the louder layer would pass the player's ceiling, and the balance would shift. */
const MAX_FACTOR = MAX_MUSIC_VOLUME / 0.3;

type Command = "toggle" | "pause" | "resume" | "unlock" | "dispose";
export type LayerPlayer = Pick<SceneMusic, Command | "select" | "setVolume"> & {
  readonly diagnostics: { state: string; enabled: boolean };
};
export type MusicFactory = (options: SceneMusicOptions) => LayerPlayer;

function playerOrNone(factory: MusicFactory, options: SceneMusicOptions): LayerPlayer | null {
  try {
    return factory(options);
  } catch {
    return null;
  }
}

/** Two streamed layers that play as one. A layer without a player is silent and "unavailable". */
export function createPlanetMix(
  folder: URL,
  options: SceneMusicOptions,
  factory: MusicFactory = createSceneMusic,
) {
  const layers = MIX_LAYERS.map(({ id, name, file, weight }) => {
    const player = playerOrNone(factory, options);
    player?.select({ id: `planet-mix-${id}`, name, url: new URL(file, folder).href });
    return { id, weight, player };
  });
  const diagnostics = () =>
    layers.map(({ id, weight, player }) => ({
      id,
      weight,
      ...(player?.diagnostics ?? { state: "unavailable", enabled: false }),
    }));
  let volume: number | undefined;

  return {
    send(command: Command) {
      for (const { player } of layers) player?.[command]();
    },
    /** Brings the players to this volume (0 to 1) and switch, where they aren't there yet. */
    follow(wantedVolume: number, enabled: boolean) {
      const factor = Math.min(1.5 * wantedVolume, MAX_FACTOR);
      for (const { player, weight } of layers) {
        if (wantedVolume !== volume) player?.setVolume(weight * factor);
        if (player && player.diagnostics.enabled !== enabled) player.toggle();
      }
      volume = wantedVolume;
    },
    get diagnostics() {
      const backgroundMix = diagnostics();
      const playing = backgroundMix.filter(({ state }) => state === "playing").length;
      const background = playing === 1 ? "partial" : backgroundMix[0].state;
      return { background, backgroundMix };
    },
  };
}
