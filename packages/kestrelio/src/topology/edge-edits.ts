import { attachMethods } from '../kernel/attach-methods.ts';
import { ext } from '../kernel/module.ts';
import type { PointLike } from '../values/vector.ts';
import { Edge } from './edge.ts';
import type { Vertex } from './vertex.ts';

declare module './edge.ts' {
  interface Edge {
    /** The stretch between two places: fractions of the length, or points on the edge. */
    trim(start: number | PointLike | Vertex, end: number | PointLike | Vertex): Edge;
    /** The edge before a place, and the edge after it. */
    split(at: number | PointLike | Vertex): [before: Edge, after: Edge];
  }
}

attachMethods(Edge, {
  trim(start, end) {
    const places = [this._at(start, 'trim'), this._at(end, 'trim')] as const;
    const [low, high] = this._rev ? places.toReversed() : places;
    const [from, to] = this._range();
    if (!(high! - low! > 1e-12 * Math.max(1, to - from))) {
      throw new RangeError(
        'trim: the start must come before the end along the edge (fractions from 0 at its start to 1 at its end)',
      );
    }
    return this._piece(low!, high!, 'trim');
  },

  split(at) {
    const place = this._at(at, 'split');
    const [from, to] = this._range();
    const { length } = this;
    const before = place === from ? 0 : ext.curve_length(this._curve(), from, place);
    if (Math.min(before, length - before) <= 1e-9 * Math.max(1, length)) {
      throw new RangeError('split: the point is an end of the edge; there is nothing to split');
    }
    const low = this._piece(from, place, 'split');
    const high = this._piece(place, to, 'split');
    return this._rev ? [high, low] : [low, high];
  },
});
