import { helpersFor } from './native-helpers.ts';
import type { OpenCascadeInstance, Shape } from './native-types.ts';

/** Turns a body that some operation has made inside out. */
export function orientOutward(oc: OpenCascadeInstance, shape: Shape): Shape {
  return helpersFor(oc).volume(shape) < 0 ? shape.Reversed() : shape;
}
