import type { Vector } from './vectors.ts';

/** A loaded model as it is measured: millimetres, with Z up. Measures are computed when they are first asked for. */
export interface Evidence {
  readonly kind: 'mesh' | 'brep';
  /** How far surfaces may lie from where the model has them; 0 where the evidence is exact. */
  readonly accuracy: number;
  /** Surfaces may lie so far off that also a limit that is met tells little. */
  readonly isCoarse: boolean;
  /** What calculating with such numbers leaves uncertain. */
  readonly rounding: number;
  /** What claims about it cost, in work units. */
  readonly size: number;
  readonly bounds: Measured<Box>;
  readonly volume: Measured<number>;
  readonly area: Measured<number>;
  readonly centre: Measured<Vector>;
  /** Separate solids. */
  readonly bodies: number;
  /** Edges where the surface ends; a solid has none. */
  readonly openEdges: number;
  /** A part by the name that the model gives it. Throws when no part has it, or several. */
  part(name: string): Evidence;
  /** A face, an axis or a frame likewise. An axis stands for its round face, and a frame for its origin. */
  place(name: string): Evidence;
  dispose(): void;
}

export interface Measured<Value> {
  readonly value: Value;
  /** How far the model's own may be from it. */
  readonly accuracy: number;
}

export interface Box {
  readonly min: Vector;
  readonly max: Vector;
}
