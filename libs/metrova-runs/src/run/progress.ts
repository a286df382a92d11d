/*
 * Relays the events of a runner to a listener as progress records, using the projection functions
 * that also serve finished results. Every handler goes through one guarded helper, and the
 * returned function ends all the subscriptions made here.
 */
import type { MetrovaRunner } from '@zorlen/metrova';
import {
  identityOf,
  projectMetrovaFile,
  projectTest,
  type FileProjection,
  type TestEntry,
} from '../projection/project-file.ts';

export type TestProgress =
  | { readonly type: 'run-start'; readonly files: readonly string[] }
  | { readonly type: 'file-start'; readonly file: string }
  | { readonly type: 'test-start'; readonly file: string; readonly test: TestEntry }
  | { readonly type: 'test-complete'; readonly file: string; readonly projected: TestEntry }
  | { readonly type: 'file-complete'; readonly file: string; readonly projection: FileProjection };

/** Tells how far a run is, until the returned function is called. */
export function observeMetrovaRunProgress(
  on: MetrovaRunner['on'],
  onProgress: (progress: TestProgress) => void,
): () => void {
  // Takes a function instead of a finished record, so that an error while projecting is caught as
  // well as one thrown by the listener. A promise that the listener returns isn't awaited, so its
  // rejection isn't caught here.
  const tell = (progress: () => TestProgress) => {
    try {
      onProgress(progress());
    } catch {
      // Whoever listens must not disturb the run.
    }
  };
  const stops = [
    on('run-start', ({ files }) => tell(() => ({ type: 'run-start', files: [...files] }))),
    on('file-start', ({ file }) => tell(() => ({ type: 'file-start', file }))),
    on('test-start', ({ file, test }) =>
      tell(() => {
        const { ordinal } = test;
        // A test that has only begun has no outcome yet, so its entry says not-run.
        const entry = { ...identityOf(file, test), status: 'not-run', ordinal } as const;
        return { type: 'test-start', file, test: entry };
      }),
    ),
    on('test-complete', ({ file, test }) =>
      tell(() => {
        // The reports are kept out of this record; the file-complete record carries the projection
        // of the whole file.
        const { reports: _, ...projected } = projectTest(file, test);
        return { type: 'test-complete', file, projected };
      }),
    ),
    on('file-complete', (result) =>
      tell(() => ({
        type: 'file-complete',
        file: result.file,
        projection: projectMetrovaFile(result),
      })),
    ),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
