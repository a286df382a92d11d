export type PreparationPhase = 'downloading' | 'verifying' | 'unpacking' | 'sealing';

/** How far the preparation of a native kernel has come. */
export interface PreparationProgress {
  readonly status: 'preparing';
  readonly attemptId: string;
  readonly phase: PreparationPhase;
  /** The name of the file that is being worked on. */
  readonly dependencyFile?: string;
  readonly completedDependencyFiles: number;
  readonly totalDependencyFiles: number;
  readonly completedBytes: number;
  readonly totalBytes: number;
}
