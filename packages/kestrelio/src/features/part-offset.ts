import { attachMethods } from '../kernel/attach-methods.ts';
import { KernelError, ModelingError } from '../kernel/errors.ts';
import { _isCrash } from '../kernel/native-failures.ts';
import { scope } from '../kernel/handles.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { Part } from '../parts/part.ts';
import '../parts/shelling.ts';
import { _finite } from '../values/checks.ts';
import { _cavitySolids } from './face-cavities.ts';

export interface PartOffsetOptions {
  /** What growing makes of the part's edges. */
  corners?: 'sharp' | 'round';
}
declareOptions<PartOffsetOptions>('Part.offset', 1, ['corners']);

declare module '../parts/part.ts' {
  interface Part {
    /** The part with all faces moved outward by a distance, or inward by a negative one. */
    offset(distance: number, options?: PartOffsetOptions | null): Part;
  }
}

attachMethods(Part, {
  offset(distance, options) {
    _opts('Part.offset', options, arguments.length);
    _finite('offset', { distance });
    if (distance === 0) return this;
    const outward = distance > 0;
    return scope(() => {
      // The walls of a closed shell lie between the part and what is wanted.
      const walls = namedOffset(() =>
        this.shell(Math.abs(distance), [], { outward, corners: options?.corners ?? 'sharp' }),
      );
      const solid = _cavitySolids(walls, 'offset')[outward ? 0 : 1];
      if (solid) return this._like(solid._h);
      throw new ModelingError('offset: nothing is left of the part at that distance');
    });
  },
});

/** Gives failures of the shell the name of what was called. */
function namedOffset<Result>(run: () => Result): Result {
  try {
    return run();
  } catch (error) {
    if (!(error instanceof Error) || _isCrash(error)) throw error;
    if (error instanceof KernelError) {
      const { detail, status, hint } = error;
      throw Object.assign(new KernelError('offset', detail, status, hint), { cause: error });
    }
    error.message = error.message.replace(/^shell:/, 'offset:');
    throw error;
  }
}
