import type { CurveId } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../kernel/calls.ts';
import { scope } from '../kernel/handles.ts';
import { k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { Part } from '../bodies/part.ts';
import '../booleans/booleans.ts';
import { _requireSolid } from '../bodies/require-solid.ts';
import type { Shell } from '../bodies/shell.ts';
import type { Sketch } from '../bodies/sketch.ts';
import { _freed } from '../topology/curves.ts';
import type { Face } from '../topology/face.ts';
import type { Wire } from '../topology/wire.ts';
import { _LoftEnds, type LoftTangent, _loftEnds } from './loft-ends.ts';
import { type Rails, _railLoft } from './loft-rails.ts';
import { _sectionLoops } from './loft-sections.ts';
import { type ProfileShape, _openCurve } from './profiles.ts';

export interface LoftOptions {
  /** Whether straight faces run from section to section. Else the loft is smooth. */
  ruled?: boolean;
  /** Whether it runs on from the last section to the first. */
  closed?: boolean;
  /** The direction in which it leaves the first section, or the face that it continues there. */
  startTangent?: LoftTangent | null;
  /** The direction in which it reaches the last section, or the face that continues it there. */
  endTangent?: LoftTangent | null;
  /** Curves that it follows from section to section. The sections must be open. */
  rails?: Rails | null;
}
declareOptions<LoftOptions>('loft', 1, ['ruled', 'closed', 'startTangent', 'endTangent', 'rails']);

const HINT = 'sections should be closed, ordered and not intersect each other';
const SHEET_HINT = 'sections should be ordered and not intersect each other';

/** A body through a row of sections: a solid through regions and closed curves, a sheet through open curves. */
export function loft(sections: Iterable<Sketch | Face>, options?: LoftOptions | null): Part;
export function loft(sections: Iterable<ProfileShape>, options?: LoftOptions | null): Part | Shell;
export function loft(given: Iterable<ProfileShape>, options?: LoftOptions | null): Part | Shell {
  _opts('loft', options, arguments.length);
  const { ruled = false, closed = false, startTangent = null, endTangent = null } = options ?? {};
  const rails = options?.rails ?? null;
  const sections = [...given];
  if (sections.length < 2) {
    throw new RangeError(`loft: it takes two sections or more, got ${sections.length}`);
  }
  return scope(() => {
    const ends = _loftEnds(sections, startTangent, endTangent, closed, ruled);
    if (rails !== null) {
      if (!ends && !ruled) return _railLoft(sections, rails);
      throw new RangeError(
        'loft: rails tell how the loft runs; ruled, closed, startTangent and endTangent need rails left out',
      );
    }
    const degree = (ends ?? _LoftEnds.NONE).degree(sections.length, ruled, true);
    const curves = sections.map(_openCurve);
    if (curves.every((curve) => curve !== null)) {
      return withCurves(curves, (copies, counts) =>
        (ends ?? _LoftEnds.NONE).skin(copies, counts, degree, false, SHEET_HINT),
      );
    }
    const loops = sections.map(_sectionLoops);
    if (curves.some((curve) => curve !== null)) {
      throw new RangeError('loft: the sections must be all closed or all open');
    }
    return solidThrough(loops, degree, ends);
  });
}

/** The solid through the outlines, less those through the holes. */
function solidThrough(
  loops: readonly ReturnType<typeof _sectionLoops>[],
  degree: number,
  ends: _LoftEnds | null,
): Part {
  const solid = _loftSolid(
    loops.map(([outer]) => outer),
    degree,
    ends,
  );
  const [, first] = loops[0]!;
  const others = loops.slice(1);
  if (others.some(([, holes]) => holes.length !== first.length)) {
    const counts = loops.map(([, holes]) => holes.length).join(', ');
    throw new RangeError(`loft: every section needs as many holes, got ${counts}`);
  }
  if (first.length === 0) return solid;
  let rows = first.map((hole) => [hole]);
  for (const [section, [outer, holes]] of others.entries()) {
    rows = nearestHoles(rows, loops[section]![0], holes, outer);
  }
  const tunnels = rows.map((row) => _loftSolid(row, degree, ends));
  return _requireSolid(solid.cut(tunnels), 'loft', HINT);
}

/** Each row of holes goes on with the one that lies most as its last does, seen from the middle of the section. */
function nearestHoles(
  rows: readonly Wire[][],
  outerBefore: Wire,
  holes: readonly Wire[],
  outer: Wire,
): Wire[][] {
  const left = new Set(holes);
  const placeIn = (hole: Wire, outline: Wire) => hole.bbox().center.sub(outline.bbox().center);
  return rows.map((row) => {
    const place = placeIn(row.at(-1)!, outerBefore);
    const offOf = (hole: Wire) => placeIn(hole, outer).distanceTo(place);
    const [nearest] = [...left].toSorted((a, b) => offOf(a) - offOf(b));
    left.delete(nearest!);
    return [...row, nearest!];
  });
}

/** The solid through closed loops, one for each section. */
export function _loftSolid(
  loops: readonly Wire[],
  degree: number,
  ends: _LoftEnds | null = null,
): Part {
  const solid = withCurves(loops, (curves, counts) =>
    ends
      ? ends.skin(curves, counts, degree, true, HINT)
      : Part._wrap(
          kernelCall('loft', () => k.create_skin_primitive(counts, curves, degree, true), HINT),
        ),
  );
  return _requireSolid(solid as Part, 'loft', HINT);
}

/** Lends copies of all curves, and tells how many each wire has. */
function withCurves<Result>(
  wires: readonly Wire[],
  use: (curves: readonly CurveId[], counts: readonly number[]) => Result,
): Result {
  const copies = wires.map((wire) => wire._copyCurves());
  const counts = copies.map(({ length }) => length);
  return _freed(copies.flat(), (curves) => use(curves, counts));
}
