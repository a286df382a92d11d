// What is said on the ways to the geometry host, which measures models and runs a project's tests.

/** On a port for tests. The first frame is the whole task, and is answered once by "result" or "error". */
export type SuiteRequestFrame =
  | { readonly type: 'run'; readonly options: SuiteRunOptions }
  /** The configuration is a program too. */
  | { readonly type: 'read-config'; readonly path: string }
  | { readonly type: 'cancel'; readonly reason: string };

export interface SuiteRunOptions {
  readonly files: readonly string[];
  readonly testNamePattern?: string | RegExp;
  /** Milliseconds for each test. */
  readonly testTimeout?: number;
  readonly workUnitLimit?: number;
  readonly bail?: boolean;
}

export type SuiteAnswerFrame =
  | { readonly type: 'event'; readonly event: { readonly type: string } }
  | { readonly type: 'result'; readonly result: unknown }
  | {
      readonly type: 'error';
      readonly message: string;
      /** What became of the process. */
      readonly transport?: { readonly code: GeometryFailureCode };
    };

export type GeometryFailureCode =
  /** Something runs for ever, and nothing but the end of the process stops it. */
  | 'GEOMETRY_HOST_HANGS'
  | 'GEOMETRY_HOST_EXITED'
  | 'GEOMETRY_DEADLINE'
  | 'GEOMETRY_CANCELLED'
  | 'GEOMETRY_UNAVAILABLE';

export type MainToGeometryFrame =
  /** Comes first, with the ports of the project's files and of the bundler that reads them. */
  | { readonly type: 'project'; readonly root: string }
  /** A run of tests comes with the port of a kernel host. */
  | { readonly type: 'job'; readonly requestId: number; readonly task: GeometryTask }
  | {
      readonly type: 'cancel';
      readonly generation: number;
      readonly requestId: number;
      readonly reason: string;
    };

export type GeometryTask =
  | Exclude<SuiteRequestFrame, { readonly type: 'cancel' }>
  | { readonly type: 'measure'; readonly request: unknown };

export type GeometryToMainFrame =
  /** Comes every second, unless something holds the process up. */
  | { readonly type: 'alive' }
  | {
      readonly type: 'event';
      readonly requestId: number;
      readonly event: { readonly type: string };
    }
  | { readonly type: 'answer'; readonly requestId: number; readonly result: unknown }
  | { readonly type: 'failed'; readonly requestId: number; readonly message: string };

/** In milliseconds. */
export const suiteTimes = {
  /** The time for one test, unless its run asks for another. */
  test: 60_000,
  /** The time for a whole run. */
  deadline: 15 * 60_000,
} as const;

/** Whether a script belongs to the project's geometric tests, and so is no model. */
export function isMetrovaName(path: string): boolean {
  return /(?:\.metrova|(?:^|\/)metrova\.config)\.[cm]?[jt]sx?$/i.test(path);
}
