import { currentSceneTime } from "../ambience/scene-clock.ts";
import type { Peers } from "./collaborators.ts";

type Operation = (...args: never[]) => unknown;
type Flags<T> = { [K in keyof T as T[K] extends Operation ? never : K]: T[K] };

/** Shows the given members and answers every other call with nothing. */
function inactive<T extends object>(members: NoInfer<Flags<T> & Partial<T>>): T {
  return new Proxy(members, {
    get: (own, name) => (name in own ? Reflect.get(own, name) : () => undefined),
  }) as T;
}

/** Stands in for every collaborator until its step of the start-up, so that anybody may be asked at any time. */
export function inactivePeers(): Peers {
  const closed = { active: false, pending: false };
  return {
    drawingBuffer: inactive({
      suspended: false,
      diagnostics: { suspended: false, width: 0, height: 0, colorBytesEstimate: 0 },
    }),
    metrics: inactive({}),
    budget: inactive({}),
    residency: undefined,
    revealDiagnostics: null,
    recommendations: inactive({}),
    prefetch: inactive({}),
    catalog: inactive({}),
    feed: inactive({}),
    gestures: inactive({}),
    exposure: inactive({}),
    readySource: inactive({}),
    music: inactive({ diagnostics: { enabled: false } as Peers["music"]["diagnostics"] }),
    musicSelection: inactive({}),
    musicSheet: inactive({ active: false }),
    soundscape: inactive({ enabled: false, diagnostics: {} as Peers["soundscape"]["diagnostics"] }),
    loadingAudio: inactive({ begin: () => () => {} }),
    audioLifecycle: inactive({ active: false }),
    clock: inactive({ state: () => ({ mode: "live", ...currentSceneTime() }) }),
    weather: inactive({ state: () => ({ code: undefined }) }),
    screensaver: inactive(closed),
    companionFocus: inactive({}),
    dance: inactive({}),
    presence: undefined,
    favorite: inactive({ inspirationId: null }),
    authorProfile: inactive({ active: false }),
    locationFeed: inactive({}),
    plaza: inactive({ active: false, busy: false }),
    planetLaunch: inactive({}),
    authorSpace: inactive({
      ...closed,
      returning: false,
      blocked: false,
      userId: undefined,
      token: undefined,
      epoch: 0,
      isDiscoveryEpoch: () => true,
    }),
    roam: inactive({ ...closed, restoring: false }),
    sharePublisher: inactive({}),
    furniture: inactive({ active: false, busy: false, hasCameraOwner: false }),
    furnitureBridge: inactive({
      publicAlbumScope: undefined,
      contextFields: () => ({}) as never,
      snapshot: () => ({ accountId: undefined, ready: false, epoch: 0 }),
    }),
    covers: inactive({ pending: false }),
  };
}
