import { attachMethods } from '../kernel/attach-methods.ts';
import { ModelingError } from '../kernel/errors.ts';
import type { Part } from '../parts/part.ts';
import { Sketch } from './sketch.ts';

declare module './sketch.ts' {
  interface Sketch {
    _extrudeTaper(amount: number, taper: number, both: boolean, roundCorners?: boolean): Part;
  }
}

attachMethods(Sketch, {
  _extrudeTaper(_amount, taper) {
    if (!(Math.abs(taper) < 90)) {
      throw new RangeError('extrude: the taper must be between -90 and 90 degrees');
    }
    throw new ModelingError("extrude: tapers can't be made yet; leave taper out");
  },
});
