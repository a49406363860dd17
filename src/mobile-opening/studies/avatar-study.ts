/** A developer's view: one person on the floor of the shown room, and what it costs to draw them. */
import type { Object3D, Vector3 } from "three";
import { isAbortError } from "../../lib/abort.ts";
import { everydayActions } from "../../lib/game/character/character-everyday.ts";
import type { CharacterChoice } from "../../lib/game/character-files/character-choice.ts";
import type { AnimationProfile } from "../../lib/game/character-files/character-resources.ts";
import {
  createCharacterLightingSample,
  sampleCharacterLighting,
} from "../../lib/game/character-lighting.ts";
import { displayError } from "../../localization/display-errors.ts";
import { createPresenceLighting, type PresenceLighting } from "../scene/light/presence-lighting.ts";
import { createStudyResources, prepareAction, readPeople } from "./avatar/study-cast.ts";
import type { AvatarStudyContext, RenderMode } from "./avatar/study-context.ts";
import { createStudyFigure, type StudyFigure } from "./avatar/study-figure.ts";
import { measureFrames, type StudyMeasurement } from "./avatar/study-measure.ts";
import { createStudyPanel, type StudySettings } from "./avatar/study-panel.ts";
import { placement } from "./avatar/study-placement.ts";
import type { CharacterResources } from "./character-runtime.ts";

export interface AvatarStudyHost {
  getContext(): AvatarStudyContext;
  draw(): void;
}

interface StudiedRoom {
  root: Object3D;
  /** Where the person stands; nothing in a room without free floor. */
  point: Vector3 | undefined;
  /** The yaw that faced the camera when the room came. */
  facing: number;
  lighting: PresenceLighting;
}

const MAX_STEP_SECONDS = 0.1;

export class AvatarStudy {
  private readonly panel = createStudyPanel({
    onChange: () => this.applySettings(),
    onMeasure: () => void this.attempt("正在测量…", () => this.measureShown()),
    onRetry: () => this.applySettings(),
  });
  private readonly resources: CharacterResources;
  private readonly baseLight = createCharacterLightingSample();
  private settings: StudySettings = this.panel.read();
  private people: CharacterChoice[] | undefined;
  private shown: { id: string; profile: AnimationProfile; figure: StudyFigure } | undefined;
  private loading = new AbortController();
  private room: StudiedRoom | undefined;
  /** The measurement that may go on. */
  private token: object | undefined;
  /** The newest piece of work, which alone reports to the panel. */
  private latest: object | undefined;
  private lastFrameSeconds = 0;

  constructor(private readonly host: AvatarStudyHost) {
    this.resources = createStudyResources(host.getContext().renderer);
    this.applySettings();
  }

  beforeDraw(): void {
    const context = this.host.getContext();
    if (context.root !== this.room?.root) this.attach(context);
    if (!this.room?.point || !this.shown) return;
    const { point, facing, lighting } = this.room;
    const { figure } = this.shown;
    const { actor } = figure;
    const { action, speed, turn } = this.settings;
    if (!actor.root.parent) context.scene.add(actor.root);
    if (!actor.root.visible) return;
    actor.root.position.copy(point);
    actor.root.rotation.y = facing + turn;

    const now = performance.now() / 1000;
    const dt = Math.min(now - this.lastFrameSeconds, MAX_STEP_SECONDS);
    this.lastFrameSeconds = now;
    // An everyday gesture ends by itself; here it starts over.
    const gesture = everydayActions.find(({ id }) => id === action);
    const performanceTime =
      gesture && (action === actor.actionId ? actor.actionTime % gesture.duration : 0);
    actor.animate(dt, now, action, speed, false, { idleLife: true, performanceTime });
    sampleCharacterLighting(context.lightPosition, this.baseLight);
    figure.light(lighting.update(point, this.baseLight, context.lighting));
  }

  /** Keeps frames coming while somebody moves in them; a measurement draws its own. */
  observeDraw(): void {
    const root = this.shown?.figure.actor.root;
    if (root?.parent && root.visible && !this.token) this.host.draw();
  }

  detach(): void {
    this.token = undefined;
    this.room?.lighting.dispose();
    this.room = undefined;
    this.shown?.figure.actor.root.removeFromParent();
  }

  /** Rejects when a newer measurement, another room, a panel or a hidden page overtakes it. */
  async measure(mode: RenderMode, token: object = {}): Promise<StudyMeasurement> {
    const { renderer, scene, camera } = this.host.getContext();
    this.token = token;
    this.shown?.figure.show(mode);
    try {
      return await measureFrames(mode, {
        info: renderer.info,
        render: () => {
          this.beforeDraw();
          renderer.render(scene, camera);
        },
        isCurrent: () => {
          const { blocked, root } = this.host.getContext();
          return (
            this.token === token &&
            !document.hidden &&
            !blocked &&
            !!root &&
            root === this.room?.root
          );
        },
      });
    } finally {
      if (this.token === token) this.token = undefined;
      this.host.draw();
    }
  }

  private async measureShown(): Promise<void> {
    this.panel.showMeasurement(await this.measure(this.settings.mode));
  }

  private attach({ root, bounds, camera }: AvatarStudyContext): void {
    this.detach();
    if (!root || !bounds) return;
    const point = placement(root, bounds, camera);
    const facing = point ? Math.atan2(camera.position.x - point.x, camera.position.z - point.z) : 0;
    this.room = {
      root,
      point,
      facing,
      lighting: createPresenceLighting(root, { onUpdate: this.host.draw }),
    };
    if (!point || this.shown) this.showOutcome();
  }

  private showOutcome(): void {
    if (!this.room || this.room.point) this.panel.showReady();
    else this.panel.showError(displayError("这个空间暂时没有足够的人物落脚位置"));
  }

  private async attempt(busyText: string, work: () => Promise<void>): Promise<void> {
    const attempt = (this.latest = {});
    this.panel.showBusy(busyText);
    try {
      await work();
      if (this.latest === attempt) this.showOutcome();
    } catch (error) {
      if (this.latest === attempt && !isAbortError(error)) this.panel.showError(error);
    }
    this.host.draw();
  }

  private applySettings(): void {
    this.token = undefined;
    this.loading.abort();
    const { signal } = (this.loading = new AbortController());
    void this.attempt("正在加载人物模型", async () => {
      if (!this.people) this.panel.listPeople((this.people = await readPeople(signal)));
      const { personId, mode, action } = (this.settings = this.panel.read());
      const person = this.people.find(({ id }) => id === personId)!;
      const { figure, profile } =
        this.shown?.id === personId ? this.shown : await this.load(person, signal);
      figure.show(mode);
      await prepareAction(figure.actor, action, profile);
    });
  }

  /** The one shown goes first: two people don't fit into a resident's budget together. */
  private async load(person: CharacterChoice, signal: AbortSignal) {
    this.shown?.figure.dispose();
    this.shown = undefined;
    const loaded = await this.resources.load(person, signal);
    try {
      signal.throwIfAborted();
      this.shown = {
        id: person.id,
        profile: loaded.animationProfile,
        figure: createStudyFigure(loaded),
      };
      return this.shown;
    } catch (error) {
      loaded.release();
      throw error;
    }
  }
}

export const createAvatarStudy = (host: AvatarStudyHost) => new AvatarStudy(host);
