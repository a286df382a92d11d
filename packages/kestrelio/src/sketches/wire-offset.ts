import { attachMethods } from '../values/attach-methods.ts';
import { scope } from '../kernel/handles.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { offsetWire } from '../planar/offset-wire.ts';
import type { CornerStyle } from '../planar/pieces.ts';
import { Wire } from '../topology/wire.ts';
import { _finite } from '../values/checks.ts';
import type { Plane } from '../values/plane.ts';
import { _checkCorners } from './offset.ts';

export interface WireOffsetOptions {
  /** What becomes of the corners that it pulls apart. */
  corners?: CornerStyle;
  /** The plane to move in, whose normal tells left from right. */
  plane?: Plane | null;
}
declareOptions<WireOffsetOptions>('Wire.offset', 1, ['corners', 'plane']);

declare module '../topology/wire.ts' {
  interface Wire {
    /** The flat wire moved sideways: an open one to its left, and a closed one outward. */
    offset(distance: number, options?: WireOffsetOptions | null): Wire;
  }
}

attachMethods(Wire, {
  offset(distance, options) {
    _opts('Wire.offset', options, arguments.length);
    const { corners = 'round', plane = null } = options ?? {};
    _checkCorners(corners);
    _finite('offset', { distance });
    if (distance === 0) return this;
    return scope(() => Wire._raw(offsetWire(this._edges, distance, corners, plane, 'offset')));
  },
});
