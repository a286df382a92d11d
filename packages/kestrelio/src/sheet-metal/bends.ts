import { attachMethods } from '../values/attach-methods.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { Part } from '../bodies/part.ts';
import { Axis } from '../values/axis.ts';
import { Bend } from './bend.ts';
import { _findBends } from './find-bends.ts';
import { type KFactorRule, _kFactorOf } from './k-factors.ts';
import { _reported } from './reported.ts';

export interface BendsOptions {
  /** Without it each bend has the K-factor that it was folded with, or else `K_FACTOR`. */
  kFactor?: KFactorRule | null;
}
declareOptions<BendsOptions>('Part.bends', 0, ['kFactor']);

declare module '../bodies/part.ts' {
  interface Part {
    /** The bends of a sheet metal part, whether they were folded here or come from a file. */
    bends(options?: BendsOptions | null): Bend[];
  }
}

attachMethods(Part, {
  bends(options) {
    _opts('Part.bends', options, arguments.length);
    return _findBends(this)[0].map(
      (bend) =>
        new Bend(
          _reported(bend.angle),
          _reported(bend.radius),
          _reported(bend.thickness),
          _kFactorOf(this, bend, options?.kFactor, 'bends'),
          _reported(bend.length),
          new Axis(bend.origin, bend.axis),
        ),
    );
  },
});
