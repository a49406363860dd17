import { createPropControls, element, setPlainText } from "../props/prop-controls.ts";
import type { SoundDevice } from "./sound-device.ts";

/** The turning disc, the track's name and the three keys. */
export function createSoundDevicePanel(device: SoundDevice) {
  const controls = createPropControls();
  const name = element("p", "sound-panel__name");
  name.setAttribute("aria-live", "polite");
  const count = element("span", "prop-counter");
  const previous = controls.iconButton("track-previous", "上一首", () => device.skip(-1));
  const play = controls.button("sound-panel__play", () => device.toggle());
  const next = controls.iconButton("track-next", "下一首", () => device.skip(1));
  const root = element(
    "div",
    "sound-panel",
    element("span", "sound-panel__disc"),
    element("div", "sound-panel__track", name, count),
    element("div", "prop-row", previous, play, next),
    element("span", "sound-panel__progress"),
  );
  return {
    root,
    paint() {
      const { owner, ready, playing, loading, track, index, trackCount, progress } =
        device.snapshot();
      const isOn = playing || loading;
      Object.assign(root.dataset, { kind: owner?.kind ?? "", playing });
      root.style.setProperty("--progress", progress.toFixed(3));
      setPlainText(name, track?.name ?? "");
      controls.counter(count, index + 1, trackCount, "第{p0}首，共{p1}首");
      controls.icon(play, isOn ? "pause" : "play", isOn ? "暂停" : "播放");
      play.disabled = !ready;
      previous.disabled = next.disabled = !ready || trackCount < 2;
    },
    dispose() {
      root.remove();
      controls.dispose();
    },
  };
}
