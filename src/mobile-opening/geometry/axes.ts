import { Vector3 } from "three";

/** Shared by all who import it: never write to it. */
export const UP = new Vector3(0, 1, 0);
