/** What one model may hold to be measured, and what one claim may cost. */
export interface EngineLimits {
  readonly maxTriangles: number;
  readonly maxVertices: number;
  readonly maxSubjectBytes: number;
  /** Work units are triangles that are looked at. */
  readonly workUnitLimit: number;
  readonly maxWorkUnitLimit: number;
}

/** A model of this size takes half a gigabyte and some seconds. */
export const engineLimits: EngineLimits = {
  maxTriangles: 2_000_000,
  maxVertices: 2_000_000,
  maxSubjectBytes: 256 * 1024 * 1024,
  workUnitLimit: 50_000_000,
  maxWorkUnitLimit: 500_000_000,
};
