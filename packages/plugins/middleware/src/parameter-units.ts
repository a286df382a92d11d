import { defineMiddlewareV2 } from '@zorlen/runtime';
import { z } from 'zod';

/** Gives units to parameters whose models tell only their names, such as "width" and "tiltAngle". */
export const parameterUnits = defineMiddlewareV2({
  id: 'parameter-units',
  name: 'Parameter units',
  /** The unit of angles whose names don't tell it. */
  optionsSchema: z.strictObject({ angleDefault: z.enum(['deg', 'rad']).default('deg') }),

  async wrapDescribe(input, handler, { options }) {
    const result = await handler(input);
    if (!result.success) return result;
    const { inferParameterManifest } = await import('./unit-inference/infer-parameter-manifest.ts');
    const parameters = await inferParameterManifest(result.data.parameters, options);
    return { ...result, data: { parameters } };
  },
});
