import type { LogLevel } from '@zorlen/diagnostics-log';

/** Writes an event of the services host to the application's log, where one is kept. */
export type HostLog = (event: string, detail?: unknown, level?: LogLevel) => void;
