/*
 * Turns every logger method into one call of onLog, with the component as the entry's origin.
 */
import type { KernelLogger, LogLevel, WorkerLogEntry } from '../contracts/kernel-runtime.ts';

type Log = KernelLogger['log'];

export function createLogger(
  onLog: (entry: WorkerLogEntry) => void,
  component: string,
): KernelLogger {
  // Only undefined data is left out of the entry; null, 0 and false are kept. The level methods
  // all pass through here.
  const custom: KernelLogger['custom'] = (level, message, { data } = {}) =>
    onLog({ level, message, origin: { component }, ...(data !== undefined && { data }) });
  const at =
    (level: LogLevel): Log =>
    (message, options) =>
      custom(level, message, options);
  return {
    trace: at('trace'),
    debug: at('debug'),
    log: at('info'),
    warn: at('warn'),
    error: at('error'),
    custom,
  };
}
