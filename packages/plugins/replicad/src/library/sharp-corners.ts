import type { BaseSketcher2d, Drawing } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';

type Rounding = Parameters<Drawing['fillet']>;
type Corner = Parameters<BaseSketcher2d['customCorner']>;

/**
 * Lets a radius of 0 leave the corners of drawings sharp, as people mean it who set a parameter to 0. The library fails,
 * except where a pen closes its outline.
 */
export function keepSharpCorners({ BaseSketcher2d, Drawing }: ReplicadLibrary): void {
  const { chamfer, clone, fillet } = Drawing.prototype;
  const unlessSharp = (change: Drawing['fillet']) =>
    function (this: Drawing, ...rounding: Rounding) {
      return rounding[0] === 0 ? clone.call(this) : change.apply(this, rounding);
    };
  Object.assign(Drawing.prototype, { chamfer: unlessSharp(chamfer), fillet: unlessSharp(fillet) });

  const { customCorner } = BaseSketcher2d.prototype;
  Object.assign(BaseSketcher2d.prototype, {
    customCorner(this: BaseSketcher2d, ...corner: Corner) {
      return corner[0] === 0 ? this : customCorner.apply(this, corner);
    },
  });
}
