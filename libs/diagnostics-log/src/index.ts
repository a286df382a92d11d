export {
  openDiagnosticsLog,
  provideDiagnosticsLog,
  type DiagnosticsLogFactory,
} from './hand-off.ts';
export {
  createDiagnosticsLog,
  type DiagnosticsLog,
  type DiagnosticsLogOptions,
  type LogLevel,
} from './log.ts';
