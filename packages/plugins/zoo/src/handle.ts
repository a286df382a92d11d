import type { SolidNames } from './topology/solid-names.ts';

/** The engine has the geometry itself, as long as no other model is built. */
export interface ZooNativeHandle {
  /** False only for a file without any text. */
  readonly hasGeometry: boolean;
  /** The number of the evaluation that made the handle. */
  readonly generation: number;
  readonly solidNames: SolidNames;
}
