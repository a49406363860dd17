import type { PerspectiveCamera, Scene, WebGLRenderer } from "three";
import type { GLTFLoader } from "three/addons/loaders/GLTFLoader.js";
import type { Collaborators } from "./collaborators.ts";
import type { OperationsOf, PieceName } from "./operations.ts";
import type { PageElements } from "./page-elements.ts";
import type { Peers } from "./peers.ts";
import type { HomeState } from "./state.ts";

/** What the renderer's creation left; all undefined where the device can't show 3D. */
export interface Stage {
  renderer: WebGLRenderer | undefined;
  scene: Scene | undefined;
  camera: PerspectiveCamera | undefined;
  loader: GLTFLoader | undefined;
}

type ReadonlyRecords<T> = { readonly [K in keyof T]: Readonly<T[K]> };

/**
 * The home screen, as a piece sees it that calls these other pieces. One exists, for the life of the
 * page.
 */
export interface Home<Called extends PieceName = never> {
  readonly elements: PageElements;
  /**
   * Read-only for everybody but a record's owner, who claims it with its mutable type:
   * `const view: ViewState = home.state.view`.
   */
  readonly state: ReadonlyRecords<HomeState>;
  readonly ops: OperationsOf<Called>;
  /** How collaborators are made. */
  readonly make: Collaborators;
  /** The collaborators themselves. Until its step of the start-up each is an inactive stand-in. */
  readonly peers: Peers;
  readonly stage: Readonly<Stage>;
}
