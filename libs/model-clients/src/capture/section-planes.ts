/*
 * Turns cuts into planes for the renderer and into sentences for the reader. A requested section
 * names a plane and an offset, and a fixed table decides which side stays. A cut of a saved view
 * decides that by its isFlipped flag. Both go through planeAt and halfOf with the same side, so
 * that picture and text agree. emptySection tells beforehand whether a requested cut would leave
 * nothing.
 */
import type { CapturedView, CaptureRequest } from '@zorlen/chat';
import type { CutPlane, Vector } from '@zorlen/workbench';
import type { ModelBounds } from '../container/model-bounds.ts';

/** What lies on the side to which the normal points stays. */
export interface SectionPlane {
  readonly point: Vector;
  readonly normal: Vector;
}

type Section = NonNullable<CaptureRequest['section']>;
type Axis = 'x' | 'y' | 'z';

/** The axis on which a plane's offset is measured. */
const axisOfPlane: Readonly<Record<CutPlane, Axis>> = { xy: 'z', xz: 'y', yz: 'x' };

/** Takes away the half that stands before the eye in a picture from the corner. */
const keepsGreater: Readonly<Record<CutPlane, boolean>> = { xy: false, xz: true, yz: false };

export function planeOfSection({ plane, offset }: Section): SectionPlane {
  return planeAt(axisOfPlane[plane], offset, keepsGreater[plane]);
}

/** Says where the model lies, if the cut leaves nothing of it. */
export function emptySection(
  { plane, offset }: Section,
  bounds: ModelBounds | undefined,
): string | undefined {
  // Without bounds nothing can be said, so the cut is allowed to go ahead.
  if (!bounds) return undefined;
  const axis = axisOfPlane[plane];
  const at = ['x', 'y', 'z'].indexOf(axis) as 0 | 1 | 2;
  // Brings the bounds to the metres of the offset: a maximum of 40 becomes 0.04.
  const [from, to] = [bounds.min[at] / 1000, bounds.max[at] / 1000];
  // The comparison is strict, so a model that merely touches the plane counts as gone. With y from
  // 0 to 0.03, an xz cut at 0.03 leaves nothing, while one at 0.02 leaves the part beyond it.
  const isLeft = keepsGreater[plane] ? to > offset : from < offset;
  if (isLeft) return undefined;
  // Rounds to four significant digits and drops trailing zeros, so 0.03000 reads 0.03.
  const place = [from, to].map((end) => Number(end.toPrecision(4))).join(' to ');
  return `Nothing is left of the model: it lies at ${axis} ${place} m, and the offset is in metres.`;
}

export function describeSection({ plane, offset }: Section): string {
  return describeHalves([halfOf(axisOfPlane[plane], offset, keepsGreater[plane])]);
}

export type ViewSections =
  | { readonly planes: readonly SectionPlane[]; readonly description?: string }
  | { readonly status: 'refused'; readonly message: string };

export function workbenchViewSections({
  id,
  section,
}: Pick<CapturedView, 'id' | 'section'>): ViewSections {
  // A section that is off yields no planes before its cuts are looked at, so a revolution cut in
  // it refuses nothing.
  if (!section?.active || section.cuts.length === 0) return { planes: [] };
  const planes: SectionPlane[] = [];
  const halves: string[] = [];
  for (const cut of section.cuts) {
    // One such cut refuses the view as a whole. Planes gathered so far are dropped, as a picture
    // with only some of the cuts would mislead.
    if (cut.kind !== 'plane') {
      const message = `View ${id} has a revolution cut, which screenshot cannot draw. Capture it with section { plane, offset } instead, or remove that cut in arrange_workbench.`;
      return { status: 'refused', message };
    }
    const axis = axisOfPlane[cut.plane];
    planes.push(planeAt(axis, cut.offset, cut.isFlipped));
    halves.push(halfOf(axis, cut.offset, cut.isFlipped));
  }
  return { planes, description: describeHalves(halves) };
}

/**
 * The point lies on the axis at the offset, and the normal points to the kept side. For z, 0.01
 * and true this gives the point [0, 0, 0.01] and the normal [0, 0, 1]; with false the normal is
 * [0, 0, -1].
 */
function planeAt(axis: Axis, offset: number, isGreaterKept: boolean): SectionPlane {
  return { point: along(axis, offset), normal: along(axis, isGreaterKept ? 1 : -1) };
}

function along(axis: Axis, length: number): Vector {
  return [axis === 'x' ? length : 0, axis === 'y' ? length : 0, axis === 'z' ? length : 0];
}

function halfOf(axis: Axis, offset: number, isGreaterKept: boolean): string {
  return `${axis} ${isGreaterKept ? '≥' : '≤'} ${offset} m`;
}

/**
 * Several halves are joined by "and" because what remains lies on the kept side of each plane.
 */
function describeHalves(halves: readonly string[]): string {
  return `Section: kept ${halves.join(' and ')}; the cut faces are capped.`;
}
