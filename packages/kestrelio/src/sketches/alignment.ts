import { kernelCall } from '../kernel/calls.ts';
import { Align, type AlignSetting, alignmentOffset } from '../values/align.ts';
import { Plane } from '../values/plane.ts';
import type { CurveId } from '@zorlen/nurbs-kernel';
import { _planarFaces } from './regions.ts';
import { Sketch } from '../bodies/sketch.ts';

export interface AlignOptions {
  /** Which place of its box comes to the origin: one for both axes, or one for each. */
  align?: AlignSetting;
}

export function _align(
  options: AlignOptions | null | undefined,
  fallback: AlignSetting = Align.CENTER,
): AlignSetting {
  return options?.align === undefined ? fallback : options.align;
}

/** Moves a sketch so that the wanted place of its box comes to the origin. */
export function _aligned(sketch: Sketch, align: AlignSetting): Sketch {
  if (align === null) return sketch;
  const box = sketch.bbox();
  const offset = alignmentOffset(box, align, 2);
  if (offset.length <= 1e-12 * box.diagonal) return sketch;
  const { plane } = sketch;
  const moved = sketch.translate(offset);
  // In its plane the outline moves alone, so that a revolve still turns it around the origin.
  return plane.isCoplanar(moved.plane) ? Sketch._wrap(moved._h, { plane }) : moved;
}

/** The region that one closed outline bounds, aligned. It uses the curves up. */
export function _fromCurves(
  name: string,
  makeCurves: () => readonly CurveId[],
  align: AlignSetting,
): Sketch {
  const curves = kernelCall(name, makeCurves);
  return _aligned(Sketch._wrap(_planarFaces(curves, Plane.XY, name), { plane: Plane.XY }), align);
}
