/**
 * How finely a view or an export is meshed: a preset that each kernel has its own values for, or
 * explicit values. What a request leaves out is the kernel's default.
 */
export type TessellationRequest = string | ExplicitTessellation;

export interface ExplicitTessellation {
  /** Millimetres. */
  readonly linearTolerance?: number | undefined;
  /** Degrees. */
  readonly angularTolerance?: number | undefined;
  /** The segments of a full circle. */
  readonly segments?: number | undefined;
  /** Millimetres. */
  readonly minimumSize?: number | undefined;
  /** Degrees. */
  readonly minimumAngle?: number | undefined;
}

/** What a mesh came out as, and by which values. */
export interface TessellationReport {
  readonly triangles: number;
  readonly vertices: number;
  /** Milliseconds. */
  readonly elapsed: number;
  /** The preset's name, or "explicit". */
  readonly requested?: string;
  readonly linearTolerance?: number;
  readonly angularTolerance?: number;
  readonly segments?: number;
  readonly voxelSize?: number;
  /** How much larger triangles may be where a surface is flat, from 0 to 1. */
  readonly adaptivity?: number;
}
