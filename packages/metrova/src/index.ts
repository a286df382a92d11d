export { isTimeoutCode, metrovaCodes, type MetrovaCode } from './codes.ts';
export { metrovaConfigSchema, readMetrovaConfig, type MetrovaConfigReading } from './config.ts';
export type { MetrovaConfigOptions } from './config.ts';
export {
  discoverMetrovaFiles,
  findMetrovaConfig,
  type DiscoveryFileSystem,
  type TestSelection,
} from './discovery.ts';
export type { CarriedEvidence } from './engine/evidence-store.ts';
export {
  isSameSources,
  type ExportAnswer,
  type ExportArtifact,
  type ExportRequest,
  type MetrovaExporter,
  type SourceFile,
} from './engine/exporter.ts';
export { engineLimits, type EngineLimits } from './engine/limits.ts';
export {
  measureNamedDistance,
  namedPath,
  type NamedDistanceRequest,
} from './engine/named-distance.ts';
export { assertionStatus, outcomeOf, type TestOutcome } from './engine/outcome.ts';
export { matchers, meshMatchers } from './matchers/matchers.ts';
export * from './results.ts';
export { accountFor, summarizeRun } from './runner/accounting.ts';
export {
  createNativeMetrovaRunner,
  issuesOfRun,
  type NativeRunnerOptions,
} from './runner/native-runner.ts';
export { timeoutDiagnostic } from './runner/run-test.ts';
