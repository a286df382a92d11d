/*
 * Reverses the orientation of a sheet's native shape and makes a body of it.
 */
import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Body } from './body.ts';
import { bodyOfPieces } from './descent.ts';
import { compoundOf } from './native-shapes.ts';

/** The sheet with its front behind. */
export function flipped(oc: OpenCascadeInstance, sheet: Body): Body {
  // Released on return, so the compound is built before.
  using turned = sheet.prototype.shape.Reversed();
  return bodyOfPieces(sheet, compoundOf(oc, [turned]));
}
