const DISSOLVE = { duration: 900, easing: "cubic-bezier(0.4, 0, 0.2, 1)" };

/**
 * A new list is a new globe of another size. The old one's last picture grows into it while the two
 * cross-fade; the compositor plays that, so the covers that then pour in can't make it stutter.
 */
export class SphereDissolve {
  private readonly animations: Animation[] = [];

  constructor(private readonly container: HTMLElement) {}

  /** `canvas` still holds the old globe, drawn in this task. `growth` is the ratio of the radii. */
  start(canvas: HTMLCanvasElement, growth: number) {
    this.finish();
    const picture = this.keepPicture(canvas);
    this.play(picture, { opacity: [1, 0], scale: [1, growth] }).onfinish = () => {
      picture.remove();
      // Gives its memory back at once.
      picture.width = picture.height = 0;
    };
    const arriving = [1 / growth, 1];
    this.play(canvas, { opacity: [0, 1], scale: arriving });
    this.play(this.container, { scale: arriving }, "::before");
  }

  finish() {
    for (const animation of this.animations.splice(0)) animation.finish();
  }

  private keepPicture(canvas: HTMLCanvasElement): HTMLCanvasElement {
    const { width, height } = canvas;
    const picture = Object.assign(document.createElement("canvas"), { width, height });
    picture.className = "style-sphere-afterimage";
    picture.getContext("2d")?.drawImage(canvas, 0, 0);
    return this.container.appendChild(picture);
  }

  private play(element: HTMLElement, frames: PropertyIndexedKeyframes, pseudoElement?: string) {
    const animation = element.animate(frames, { ...DISSOLVE, pseudoElement });
    this.animations.push(animation);
    return animation;
  }
}
