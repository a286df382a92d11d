export {
  assembleLinkRefusal,
  linkRefusalProgram,
  refuseLinkCreation,
  type LinkCalls,
  type LinkRefusalOptions,
} from './link-refusal.ts';
export { missingSandboxPackages, wayToInstall } from './missing-packages.ts';
export { createOutputTail } from './output-tail.ts';
export {
  boundedTable,
  ownedProcesses,
  terminateOwnedProcesses,
  type TerminationRequest,
} from './owned-processes.ts';
export {
  coalesceReads,
  parseStat,
  readProcessTable,
  type ProcessRow,
  type ProcessTable,
  type ReadProcessTable,
} from './process-table.ts';
export {
  defaultBwrapPath,
  foldersOfNoProgram,
  foldersOfStrangers,
  missingDependencies,
  startSandboxRuntime,
  type SandboxRuntime,
  type SandboxRuntimeConfig,
} from './sandbox-runtime.ts';
export {
  findSeatbeltProfile,
  isSandboxVector,
  seatbeltMarker,
  type SandboxVector,
  type SeatbeltProfile,
} from './sandbox-vector.ts';
export { refuseSystemSettings } from './system-settings.ts';
export { trackDescendants, type DescendantTracker } from './track-descendants.ts';
