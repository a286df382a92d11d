import type { DiagnosticsLog, DiagnosticsLogOptions } from './log.ts';

export type DiagnosticsLogFactory = (options: DiagnosticsLogOptions) => DiagnosticsLog;

let factory: DiagnosticsLogFactory | undefined;

/** Decides how this process logs, or with nothing that it logs to no disk. */
export function provideDiagnosticsLog(provided: DiagnosticsLogFactory | undefined): void {
  factory = provided;
}

/** A log for host code, which doesn't know how logs are written, or nothing when the process has none. */
export function openDiagnosticsLog(options: DiagnosticsLogOptions): DiagnosticsLog | undefined {
  return factory?.(options);
}
