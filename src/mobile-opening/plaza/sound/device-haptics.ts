/** What the phone shell and the mini-program host put into a window. */
interface HapticHosts {
  __MARQUIL_APP_HOST__?: { haptic?(): Promise<unknown> };
  wx?: { vibrateShort?(options: { type: "light"; fail(): void }): void };
}

type Pulse = () => Promise<unknown> | void;

/** The nearest host that can pulse, in this frame or in the frames of the same origin around it. */
function hostPulse(root: Window): Pulse | undefined {
  const visited = new Set<Window>();
  try {
    for (let frame = root; !visited.has(frame); frame = frame.parent) {
      visited.add(frame);
      const { __MARQUIL_APP_HOST__: shell, wx } = frame as HapticHosts;
      if (typeof shell?.haptic === "function") return () => shell.haptic?.();
      if (typeof wx?.vibrateShort === "function")
        return () => void wx.vibrateShort?.({ type: "light", fail() {} });
      if (frame.parent.location.origin !== root.location.origin) break;
    }
  } catch {
    // A foreign frame refuses to be looked into.
  }
  return undefined;
}

/** Asks for one pulse. Hosts play their own light impact; `duration` (ms) is for the browser. */
export function requestDeviceHaptic(root: Window, duration: number): Promise<unknown> | void {
  const pulse = hostPulse(root);
  if (pulse) return pulse();
  root.navigator?.vibrate?.(duration);
}
