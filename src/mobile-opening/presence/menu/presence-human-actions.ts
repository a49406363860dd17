import { actionKind } from "../../../lib/game/action-kinds.ts";
import type { Character } from "../../../lib/game/character/character.ts";
import {
  type HumanMotionEntry,
  presenceHumanMotion,
  presenceHumanMotions,
} from "../../../lib/game/human-motions.ts";
import type { MotionDefinition } from "../../../lib/game/motion/motion-definition.ts";
import { displayError } from "../../../localization/display-errors.ts";
import { motionUrl } from "../roam-assets.ts";
import type { ManualCommand, PresenceHumanActionsOptions } from "./catalogue-ports.ts";
import {
  commandListedTarget,
  type FurnitureOffer,
  furnitureOffers,
  tryEachTarget,
} from "./furniture-entries.ts";
import type { PresenceMenuAction } from "./menu-records.ts";

export { presenceHumanMotion, presenceHumanMotions };

type Gesture = Omit<HumanMotionEntry, "clip"> & { clip?: string };

const BASIC_GESTURES: Gesture[] = [
  { id: "wave", label: "打招呼", en: "Wave" },
  { id: "stretch", label: "伸展", en: "Stretch" },
  { id: "idle", label: "自然站立", en: "Stand naturally" },
];
const CATEGORIES = ["daily", "social", "emotion"];
const LONGEST_CLIP_SECONDS = 9;

function isOffered({ id, clip }: HumanMotionEntry, catalog: readonly MotionDefinition[]) {
  const definition = catalog.find((entry) => entry.id === id);
  const seconds = definition?.sourceDuration ?? 0;
  return (
    definition?.clip === clip &&
    definition.sourcePack === "rocketbox" &&
    definition.tags?.includes("standing") &&
    CATEGORIES.includes(definition.category) &&
    seconds > 0 &&
    seconds <= LONGEST_CLIP_SECONDS
  );
}

/** What a visitor may ask of the resident, and carrying it out. Each request supersedes the last. */
class PresenceHumanActions {
  readonly #host: PresenceHumanActionsOptions;
  readonly #clips: HumanMotionEntry[];
  #revision = 0;
  /** The revision whose download or preparation is under way. */
  #loading: number | undefined;

  constructor(options: PresenceHumanActionsOptions) {
    this.#host = options;
    this.#clips = presenceHumanMotions.filter((entry) => isOffered(entry, options.catalog));
  }

  readonly cancel = (): void => {
    this.#revision++;
    this.#host.onCancelPreparation?.();
    this.#host.getActionContext?.()?.cancelPreparation?.({ pendingOnly: true });
    this.#loading = undefined;
  };

  menu(owner: Character): PresenceMenuAction[] {
    const { getActionContext, getCharacter, getDirector } = this.#host;
    const context = getCharacter() === owner && getActionContext?.();
    const offers = context ? furnitureOffers(context, owner, getDirector()) : [];
    const entry = ({ id, label, en }: Gesture, run: PresenceMenuAction["run"]) =>
      ({ id, label, en, kind: "signature", run }) as const;
    const gestures = [...BASIC_GESTURES, ...this.#clipsOf("signature")];
    return [
      ...gestures.map((gesture) => entry(gesture, () => this.#play(owner, gesture))),
      ...offers.map((offer) => entry(offer, () => this.#use(offer))),
    ];
  }

  freeActivity(owner: Character): PresenceMenuAction {
    return {
      id: "free-activity",
      label: "自由活动",
      en: "Free activity",
      kind: "signature",
      interactionIntent: "resume-world",
      run: () => {
        const command = this.#command(owner);
        if (!command?.current()) return false;
        if (command.director.freeActivity) return true;
        this.cancel();
        const started = command.director.startFreeActivity();
        if (started) this.#host.changed?.();
        return started;
      },
    };
  }

  /** The clips that a resident may play unasked, for the engine that plays them. */
  forRoutine(owner: Character) {
    const list = () => this.#clipsOf("micro");
    return {
      busy: () => this.#loading !== undefined,
      list,
      prepare: async ({ id, clip }: HumanMotionEntry, isCurrent: () => boolean) => {
        const command = this.#command(owner);
        const request = command?.director.actionRequest;
        const current = () =>
          Boolean(command?.current()) && command?.director.actionRequest === request && isCurrent();
        if (!list().some((it) => it.id === id && it.clip === clip) || !current()) return false;
        return owner.hasMotion(clip) || this.#install(owner, clip, current);
      },
    };
  }

  #clipsOf(kind: string) {
    return this.#clips.filter((clip) => actionKind(clip) === kind);
  }

  #command(owner: Character): ManualCommand | undefined {
    const { getCharacter, getDirector, active } = this.#host;
    const [revision, director] = [this.#revision, getDirector()];
    const current = () =>
      revision === this.#revision &&
      getCharacter() === owner &&
      getDirector() === director &&
      active();
    return director ? { director, current } : undefined;
  }

  /** Counts as busy until `work` has ended or is superseded. */
  async #carryOut(work: () => Promise<boolean>): Promise<boolean> {
    const revision = this.#revision;
    this.#loading = revision;
    try {
      const done = await work();
      if (done) this.#host.changed?.();
      return done;
    } finally {
      if (this.#loading === revision) this.#loading = undefined;
    }
  }

  async #install(owner: Character, clip: string, current: () => boolean): Promise<boolean> {
    const motion = await this.#host.load(motionUrl(clip, this.#host.assetsBaseUrl));
    if (!current()) return false;
    if (motion.id !== clip) throw displayError("动作资源与目录不匹配");
    owner.installMotion({ ...motion, loop: false });
    return true;
  }

  async #play(owner: Character, { id, label, clip }: Gesture): Promise<boolean> {
    this.cancel();
    const command = this.#command(owner);
    if (!command) return false;
    const { director } = command;
    director.stopFreeActivity?.();
    director.cancelMicroActions?.("manual-request");
    const { actionRequest } = director;
    const current = () => command.current() && director.actionRequest === actionRequest;
    if (!current()) return false;
    if (clip && director.activity === id) return true;
    return this.#carryOut(async () => {
      if (clip) await this.#install(owner, clip, current);
      if (!current()) return false;
      if (director.commandInPlace(id, label)) return true;
      throw displayError("正在准备动作，请稍后再试");
    });
  }

  async #use(offer: FurnitureOffer): Promise<boolean> {
    const { getActionContext, runEnvironmentRequest: run } = this.#host;
    this.cancel();
    const begun = this.#command(offer.owner);
    if (!begun) return false;
    begun.director.cancelMicroActions?.("manual-environment");
    const current = () => begun.current() && getActionContext?.() === offer.context;
    if (!current()) return false;
    const command = { ...begun, current };
    return this.#carryOut(() =>
      run ? tryEachTarget(offer, command, run) : commandListedTarget(offer, command),
    );
  }
}

export const createPresenceHumanActions = (options: PresenceHumanActionsOptions) =>
  new PresenceHumanActions(options);

export type { PresenceHumanActions };
