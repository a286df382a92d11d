export type GranulithErrorCode =
  | 'GRANU_INVALID_ARGUMENT'
  /** The body needs a mesh too large to hold at the chosen voxel size. */
  | 'GRANU_MESH_TOO_LARGE'
  /** A fast-lane mesh was about to be written by somebody who hadn't accepted that lane. */
  | 'GRANU_LANE_LOOSENED'
  /** The threads can't be started. */
  | 'GRANU_WASM_INIT_FAILED'
  /** A thread failed in the middle of a mesh, mostly for want of memory. */
  | 'GRANU_THREAD_LOST'
  | 'GRANU_DISPOSED';

export class GranulithError extends Error {
  override readonly name = 'GranulithError';
  readonly code: GranulithErrorCode;

  constructor(code: GranulithErrorCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

export function invalid(message: string): GranulithError {
  return new GranulithError('GRANU_INVALID_ARGUMENT', message);
}
