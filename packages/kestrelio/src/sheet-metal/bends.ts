import { attachMethods } from '../kernel/attach-methods.ts';
import { Part } from '../parts/part.ts';
import { Axis } from '../values/axis.ts';
import { _typeName } from '../values/text.ts';
import { Bend } from './bend.ts';
import { _findBends } from './find-bends.ts';
import { type KFactorRule, _kFactorOf } from './k-factors.ts';
import { _reported } from './reported.ts';

export interface BendsOptions {
  /** Without it each bend has the K-factor that it was folded with, or else `K_FACTOR`. */
  kFactor?: KFactorRule | null;
}

declare module '../parts/part.ts' {
  interface Part {
    /** The bends of a sheet metal part, whether they were folded here or come from a file. */
    bends(options?: BendsOptions): Bend[];
  }
}

attachMethods(Part, {
  bends(options) {
    return bends(this, options);
  },
});

export function bends(part: Part, { kFactor = null }: BendsOptions = {}): Bend[] {
  if (!(part instanceof Part))
    throw new TypeError(`bends: expected a Part, got ${_typeName(part)}`);
  return _findBends(part)[0].map(
    (bend) =>
      new Bend(
        _reported(bend.angle),
        _reported(bend.radius),
        _reported(bend.thickness),
        _kFactorOf(part, bend, kFactor, 'bends'),
        _reported(bend.length),
        new Axis(bend.origin, bend.axis),
      ),
  );
}
