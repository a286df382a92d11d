/** What an evaluation's mesh came out as. */
export interface MeshFigures {
  readonly triangles: number;
  readonly vertices: number;
  /** Above 0, flat places have fewer triangles than bent ones. */
  readonly adaptivity?: number;
}

/** How much the engine of geometric tests takes. */
export interface AdmissionLimits {
  readonly maxTriangles: number;
  readonly maxVertices: number;
  readonly maxSubjectBytes: number;
}

export interface AdmissionEstimate {
  readonly triangles: Estimate;
  readonly vertices: Estimate;
  readonly subjectBytes: Estimate;
  readonly warning?: string;
}

interface Estimate {
  readonly estimated: number;
  readonly limit: number;
}

/** Three corners with positions and normals, and their indices. */
const SUBJECT_BYTES_PER_TRIANGLE = 84;

const accuracy =
  'The estimate is made from the mesh that is shown; the engine counts what it is given.';
const adaptiveAccuracy =
  'The model is meshed adaptively, so that a load of it may have more triangles than this.';

/** Tells whether tests could load the whole model, so that nobody writes some that can't be decided. */
export function admissionOf(
  { triangles, vertices, adaptivity = 0 }: MeshFigures,
  limits: AdmissionLimits,
): AdmissionEstimate {
  const estimates = {
    triangles: { estimated: triangles, limit: limits.maxTriangles },
    vertices: { estimated: vertices, limit: limits.maxVertices },
    subjectBytes: {
      estimated: triangles * SUBJECT_BYTES_PER_TRIANGLE,
      limit: limits.maxSubjectBytes,
    },
  };
  const over = (
    [
      ['subject bytes', estimates.subjectBytes],
      ['vertices', estimates.vertices],
      ['triangles', estimates.triangles],
    ] as const
  )
    .filter(([, { estimated, limit }]) => estimated > limit)
    .map(([noun, { estimated, limit }]) => `${noun} about ${estimated}, limit ${limit}`);
  const refusal =
    `A whole-model Metrova loadModel of this model is estimated to exceed the engine's admission limits (${over.join('; ')}). ` +
    `The engine refuses such a load, so its claims would be not decided at this capacity, not failed. ${accuracy}`;
  const warnings = [over.length > 0 && refusal, adaptivity > 0 && adaptiveAccuracy].filter(
    (warning) => warning !== false,
  );
  return { ...estimates, ...(warnings.length > 0 && { warning: warnings.join(' ') }) };
}
