/*
 * Rounds or cuts the corners of a sketch, and tells whether a vertex of one sticks out. The sketch
 * becomes loops of segments in a flat frame, the wanted corners are gathered per loop, the loops
 * are changed, and a new sketch is built from them. The given sketch isn't changed. Sizes that
 * don't fit end in a ModelingError.
 */
import { attachMethods } from '../values/attach-methods.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import {
  type CornerSelection,
  _cornerPoints,
  build,
  cornerAt,
  cornerKind,
  sketchLoops,
  tolOf,
} from '../planar/bridge.ts';
import { fmt } from '../planar/complex.ts';
import { type Corner, allCorners, assemble } from '../planar/corners.ts';
import { simplify } from '../planar/crossings.ts';
import { GeometryError } from '../planar/geometry-error.ts';
import { _loopsCross, withoutStrays } from '../planar/nesting.ts';
import type { Loop, RegionFace } from '../planar/pieces.ts';
import { describe } from '../planar/segments.ts';
import type { Convexity } from '../topology/convexity.ts';
import { Vertex } from '../topology/vertex.ts';
import { _isPositive } from '../values/checks.ts';
import { _reprValue } from '../values/text.ts';
import { Sketch } from '../bodies/sketch.ts';

declare module '../bodies/sketch.ts' {
  interface Sketch {
    /** Rounds corners, given as vertices or points: all of them where none are given. */
    fillet(radius: number, corners?: CornerSelection | null): Sketch;
    /** Cuts corners off, at a length along both sides. */
    chamfer(length: number, corners?: CornerSelection | null): Sketch;
  }
}
declare module '../topology/vertex.ts' {
  interface Vertex {
    /** Whether a sketch sticks out at this corner of it; null for vertices of other bodies. */
    readonly convexity: Convexity | null;
  }
}

attachMethods(Sketch, {
  fillet(radius, corners = null) {
    return withCorners(this, 'fillet', radius, corners);
  },

  chamfer(length, corners = null) {
    return withCorners(this, 'chamfer', length, corners);
  },
});

attachMethods(Vertex, {
  get convexity() {
    // Only a vertex that came from a sketch knows an outline to be judged by.
    return this._owner instanceof Sketch ? cornerKind(this._owner, this.point) : null;
  },
});

/**
 * Does the work for both kinds, which differ only in the corner that is requested and in the
 * wording of errors.
 */
function withCorners(
  sketch: Sketch,
  kind: Corner['kind'],
  size: number,
  selection: CornerSelection | null,
): Sketch {
  if (!_isPositive(size)) {
    const what = kind === 'fillet' ? 'radius' : 'length';
    throw new RangeError(`${kind}: the ${what} must be positive (got ${_reprValue(size)})`);
  }
  const [fr, region] = sketchLoops(sketch);
  const corner: Corner = { kind, size, label: `${kind}: ${fmt(size)}` };
  // The indices of segments whose end is to be changed, for each loop. Sets make a corner that is
  // picked twice count once.
  const wanted = new Map<Loop, Set<number>>();
  if (selection === null) {
    for (const loop of region.flatMap(([outer, holes]) => [outer, ...holes])) {
      wanted.set(loop, new Set(allCorners(loop)));
    }
  } else {
    // `at` is the segment that starts at the corner, and the one before it is stored. In a loop of
    // four segments 2 becomes 1, and 0 wraps around to 3. As 0 is a valid index, a miss is tested
    // with undefined.
    for (const point of _cornerPoints(selection, fr, kind)) {
      const [loop, at] = cornerAt(region, point) ?? [];
      if (!loop || at === undefined) {
        throw new RangeError(`${kind}: ${fr.fp(point)} is not a corner of this sketch`);
      }
      // The corner belongs to the segment that ends there.
      wanted.getOrInsertComputed(loop, () => new Set()).add((at || loop.length) - 1);
    }
  }
  // Taken from the unchanged region and used for every loop, so that both crossing tests below
  // measure alike.
  const tol = tolOf(region);
  const changed = (loop: Loop): Loop => {
    const requests = [...(wanted.get(loop) ?? [])].map((at) => [at, corner] as const);
    // Loops without a wanted corner stay the same objects and aren't simplified.
    if (requests.length === 0) return loop;
    const labels = loop.map(describe);
    const made = assemble(loop, labels, new Map(requests), true, tol, (i) => labels[i]!);
    return simplify(...made, true, tol)[0];
  };
  try {
    const faces = region.map(([outer, holes]): RegionFace => [changed(outer), holes.map(changed)]);
    // A crossing counts only if the change brought it in; a sketch whose outlines already met
    // within the tolerance can still be worked on.
    if (_loopsCross(faces, tol) && !_loopsCross(region, tol)) {
      throw new ModelingError(
        `${kind}: ${fmt(size)} does not fit: the outline would run into a hole or another outline; use a smaller one`,
      );
    }
    // Strays are dropped after the crossing test: by now a hole lies either wholly inside its
    // outline or wholly beyond the new corner, where it has nothing left to cut.
    return scope(() => build(withoutStrays(faces), fr, sketch, kind));
  } catch (error) {
    // Callers of sketch methods get the library's own modeling error, with the planar one kept as
    // its cause.
    if (error instanceof GeometryError) throw new ModelingError(error.message, { cause: error });
    throw error;
  }
}
