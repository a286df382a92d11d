/*
 * Gives agents the admission limits, read from the engine library, together with the engine's
 * name, version and numeric profile, which are literals here and don't follow the library by
 * themselves.
 */
import { engineLimits } from '@zorlen/metrova';
import type { AdmissionLimits } from '@zorlen/model-clients';

/** What agents are told of the engine of geometric tests. */
export interface EngineFacts {
  readonly admission: AdmissionLimits;
  readonly engine: {
    readonly name: string;
    readonly version: string;
    readonly numericProfile: string;
  };
}

export function engineFacts(): EngineFacts {
  const { maxTriangles, maxVertices, maxSubjectBytes } = engineLimits;
  return {
    admission: { maxTriangles, maxVertices, maxSubjectBytes },
    engine: { name: 'metrova', version: '1.0.0', numericProfile: 'ieee754-double' },
  };
}
