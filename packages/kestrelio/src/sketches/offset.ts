import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { KernelError, ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { k } from '../kernel/module.ts';
import { _crashOf, _isCrash } from '../kernel/native-failures.ts';
import { _opts, _renamed, declareOptions } from '../kernel/options.ts';
import '../curves/edge-arcs.ts';
import { build } from '../planar/bridge.ts';
import { signedArea } from '../planar/crossings.ts';
import { segOfEdge } from '../planar/edges.ts';
import { Frame } from '../planar/frame.ts';
import { movedRegion, offsetRegion } from '../planar/offset-region.ts';
import { offsetWire } from '../planar/offset-wire.ts';
import { type CornerStyle, orientCcw } from '../planar/pieces.ts';
import { _freed } from '../topology/curves.ts';
import { Wire, _loopArea } from '../topology/wire.ts';
import { _finite } from '../values/checks.ts';
import { _formatG } from '../values/text.ts';
import './booleans.ts';
import { _fromWires } from './regions.ts';
import { Sketch } from '../bodies/sketch.ts';

export interface OffsetOptions {
  /** What becomes of the corners that it pulls apart. */
  corners?: CornerStyle;
}
declareOptions<OffsetOptions>('Sketch.offset', 1, ['corners']);

declare module '../bodies/sketch.ts' {
  interface Sketch {
    /** The region grown by a distance, or shrunk by a negative one. Holes move the other way. */
    offset(distance: number, options?: OffsetOptions | null): Sketch;
    /** The kernel's own offset, for outlines with splines and ellipses. */
    _kernelOffset(distance: number, round: boolean): Sketch;
    /** What is within one outline after it was moved; null where nothing is left. */
    _offsetLoop(
      loop: Wire,
      distance: number,
      options: { readonly grow: boolean; readonly round: boolean },
    ): Sketch | null;
  }
}

attachMethods(Sketch, {
  offset(distance, options) {
    const given = _renamed<OffsetOptions>('Sketch.offset', options, '0.6.0', {
      round: ['corners', (round: boolean) => (round ? 'round' : 'sharp')],
    });
    _opts('Sketch.offset', given, arguments.length);
    const corners = given?.corners ?? 'round';
    _checkCorners(corners);
    _finite('offset', { distance });
    if (distance === 0) return this;
    return scope(() => {
      const otherwise = () => this._kernelOffset(distance, corners === 'round');
      const exact = offsetRegion(this, distance, corners, otherwise);
      if (exact) return exact;
      if (corners === 'chamfer') {
        throw new ModelingError(
          "offset: chamfered corners need outlines of lines and arcs; this sketch has a spline or an ellipse edge (use corners: 'round' or 'sharp')",
        );
      }
      return otherwise();
    });
  },

  _kernelOffset(distance, round) {
    const by = Math.abs(distance);
    const grows = distance > 0;
    const pieces = this.faces().flatMap((face): Sketch[] => {
      const [outer, ...holes] = face.wires();
      const region = this._offsetLoop(outer!, by, { grow: grows, round });
      if (!region) return [];
      const moved = holes.flatMap((hole) => {
        return this._offsetLoop(hole, by, { grow: !grows, round }) ?? [];
      });
      const rest = moved.length > 0 ? region.cut(moved) : region;
      return rest.faces().length > 0 ? [rest] : [];
    });
    const [first, ...others] = pieces;
    if (!first) {
      throw new ModelingError(
        `offset: shrinking by ${_formatG(by)} removes the whole region; use a smaller distance`,
      );
    }
    const all = others.length > 0 ? first.fuse(others) : first;
    return this._like(all._h);
  },

  _offsetLoop(loop, distance, { grow, round }) {
    const before = _loopArea(loop);
    const parallel = sideBySide(this, loop, grow ? distance : -distance, round);
    if (parallel && parallel.area > before === grow) return parallel;
    for (const side of [k.OffsetType.LEFT, k.OffsetType.RIGHT]) {
      try {
        const body = _freed(loop._copyCurves(), (curves) =>
          kernelCall(
            'offset',
            () =>
              k.create_offset_profile(curves, distance, {
                offset_type: side,
                round_corners: round,
              }),
            'the offset may collapse the region',
          ),
        );
        const moved = this._like(body);
        if (moved.area > before === grow) return moved;
      } catch (error) {
        if (_isCrash(error) || !(error instanceof KernelError)) throw _crashOf(error);
      }
    }
    return movedByArcs(this, loop, grow ? distance : -distance, round);
  },
});

/**
 * The loop with each edge moved by itself, which keeps their number and their smoothness; null where edges
 * vanish or cross, and the kernel has to merge what is left.
 */
function sideBySide(sketch: Sketch, loop: Wire, outward: number, round: boolean): Sketch | null {
  const { plane } = sketch;
  const corners = round ? 'round' : 'sharp';
  try {
    return _fromWires(
      [Wire._raw(offsetWire(loop._edges, outward, corners, plane, 'offset'))],
      plane,
    );
  } catch (error) {
    if (_isCrash(error) || !(error instanceof ModelingError)) throw _crashOf(error);
    return null;
  }
}

/**
 * A moved loop whose curves bend more tightly than it moves, or whose edges vanish, which the kernel can't trim: with
 * arcs within a millionth of its size in place of the curves. Null where nothing is left.
 */
function movedByArcs(sketch: Sketch, loop: Wire, outward: number, round: boolean): Sketch | null {
  const fr = new Frame(sketch.plane);
  const tolerance = 1e-6 * Math.max(1, loop.bbox().diagonal);
  const segs = loop._edges.flatMap((edge) =>
    edge.toArcs(tolerance)._edges.map((piece) => segOfEdge(piece, fr)),
  );
  const moved = movedRegion([[orientCcw(segs), []]], outward, round ? 'round' : 'sharp');
  const sliver = tolerance * loop.length; // may come of the arcs alone
  const faces = moved.filter(([outer]) => signedArea(outer) > sliver);
  return faces.length > 0 ? build(faces, fr, sketch, 'offset') : null;
}

export function _checkCorners(corners: unknown): asserts corners is CornerStyle {
  if (corners === 'round' || corners === 'sharp' || corners === 'chamfer') return;
  throw new RangeError(
    `offset: corners is 'round', 'sharp' or 'chamfer', not '${String(corners)}'`,
  );
}
