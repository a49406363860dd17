import { BufferGeometry, Line, LineDashedMaterial, type Object3D, Vector3 } from "three";
import type { ActionFrame } from "../../world/furniture-action.ts";

/** Shows where ink is taken, since the bare wall doesn't. Answers its removal. */
export function outlineInk(sheet: Object3D, { width, height }: ActionFrame): () => void {
  const corners = [0, 1, 2, 3, 0].map(
    (at) => new Vector3((at % 3 ? 0.5 : -0.5) * width, (at > 1 ? 0.5 : -0.5) * height, 0),
  );
  const material = new LineDashedMaterial({ color: "#4a3a30", dashSize: 0.012, gapSize: 0.009 });
  const line = new Line(
    new BufferGeometry().setFromPoints(corners),
    material,
  ).computeLineDistances();
  // A ray passes a line within a metre, and would find the wall hidden by its own outline.
  line.raycast = () => {};
  sheet.add(line);
  line.updateMatrixWorld(true);
  return () => {
    line.removeFromParent();
    line.geometry.dispose();
    material.dispose();
  };
}
