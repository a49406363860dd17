import { expect, test } from "vitest";
import { createAigcMetadata, labelEncodedMedia, stampAiContentLabel } from "./ai-content-labels.ts";

test("a stamp stands in the lower left corner, leaves the pen as it was, and survives labelling", async () => {
  const [width, height] = [1080, 1920];
  const context = new OffscreenCanvas(width, height).getContext("2d")!;
  Object.assign(context, { fillStyle: "#ff0000", textBaseline: "top" });
  const stamp = stampAiContentLabel(context, width, height);
  expect(stamp).toMatchObject({ text: "可能含AI生成内容", fontSize: 10 });
  expect(context).toMatchObject({ fillStyle: "#ff0000", textBaseline: "top", shadowBlur: 0 });

  const file = await labelEncodedMedia(await context.canvas.convertToBlob(), createAigcMetadata());
  context.reset();
  context.drawImage(await createImageBitmap(file), 0, 0);
  const inked = (x: number, y: number, w: number, h: number) =>
    context.getImageData(x, y, w, h).data.some((value) => value > 0);
  expect(inked(25, height - 25 - stamp.glyphHeight, 10, stamp.glyphHeight)).toBe(true);
  expect(inked(0, 0, 22, height)).toBe(false);
  expect(inked(0, height - 22, width, 22)).toBe(false);
  expect(inked(0, 0, width, height - 40)).toBe(false);
  const compact = stampAiContentLabel(context, 9, 9, { compact: true, certainty: "generated" });
  expect(compact.text).toBe("AI生成");
});

test.each(["video/webm", "video/mp4"])(
  "the browser's own %s still plays with a label",
  async (mimeType) => {
    const context = document.createElement("canvas").getContext("2d")!;
    const recorder = new MediaRecorder(context.canvas.captureStream(), {
      mimeType,
      // An MP4 fragment ends only at a key frame.
      videoKeyFrameIntervalCount: 3,
    } as MediaRecorderOptions);
    const chunks: Blob[] = [];
    recorder.ondataavailable = ({ data }) => chunks.push(data);
    recorder.start(100);
    const drawUntilRecorded = () => {
      context.fillStyle = `hsl(${performance.now()} 80% 50%)`;
      context.fillRect(0, 0, 300, 150);
      return new Blob(chunks).size;
    };
    await expect.poll(drawUntilRecorded).toBeGreaterThan(1000);
    recorder.stop();
    await new Promise((stopped) => (recorder.onstop = stopped));

    const file = await labelEncodedMedia(
      new Blob(chunks, { type: mimeType }),
      createAigcMetadata(),
    );
    expect(await file.text()).toContain("AIGC");
    const video = Object.assign(document.createElement("video"), { muted: true });
    video.src = URL.createObjectURL(file);
    await video.play();
    expect(video.videoWidth).toBe(300);
  },
);
