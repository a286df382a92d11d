export type { PermissionMode } from './agent/decide.ts';
export type { HoldAnswer, ProjectExecutions } from './agent/recovery.ts';
export {
  desktopShellProvider,
  prepareDesktopShell,
  type DesktopShellProviderOptions,
} from './desktop-provider.ts';
export {
  createShellService,
  type ShellPlace,
  type ShellService,
  type ShellServiceOptions,
} from './service.ts';
export {
  createTerminalConcern,
  type PreparedShell,
  type ShellProbe,
  type TerminalConcern,
  type TerminalConcernOptions,
  type TerminalShell,
} from './terminal/concern.ts';
export { openTrustedProgram } from './terminal/open-program.ts';
export type { OpenTerminalAnswer, TerminalRequest } from './terminal/open-terminal.ts';
