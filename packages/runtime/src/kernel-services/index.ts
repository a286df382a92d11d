// What kernels share beside the services that each operation receives.

export { TraceMap as SourceMapReader } from '@jridgewell/trace-mapping';
export { deriveLocationFromFrames } from '../diagnostics/error-location.ts';
export { createFrameClassifier, type FrameClassifier } from '../diagnostics/frame-classifiers.ts';
export {
  applyLibrarySourceMaps,
  demangleStackFrames,
  type LibrarySourcePattern,
} from '../diagnostics/library-frames.ts';
export { createModelIssue, explainRefusal, type ModelRun } from '../diagnostics/model-issue.ts';
export { resolveSourcePath, toVmEntryPath } from '../diagnostics/source-names.ts';
export { parseStackTrace, type StackTraceOptions } from '../diagnostics/stack-trace.ts';
export { explainUndeclaredName } from '../diagnostics/undeclared-name.ts';
export {
  checkAbort,
  clearAbortContext,
  isRenderAbortedError,
  RenderAbortedError,
  setAbortContext,
  type AbortContext,
} from './abort-check.ts';
export {
  loadBinaryFile,
  loadTextFile,
  loadWasmBinary,
  registerAssetIntegrity,
} from './asset-files.ts';
export { createExportFile, lookupMimeType, nonemptyExportFiles } from './export-files.ts';
export {
  forgoThreads,
  setHostThreadStarter,
  startHostThread,
  startPlainThread,
  type HostThread,
  type HostThreadOptions,
  type HostThreadStarter,
} from './host-threads.ts';
export {
  convertRawIssuesToKernelIssues,
  createNothingReturnedIssue,
  enrichIssueLocation,
  FilesWantedError,
  KernelBuildError,
  logKernelIssues,
  type RawIssue,
} from './kernel-issues.ts';
export { registerKernelModule, type KernelModule, type KernelPackage } from './kernel-modules.ts';
export { lendNetwork, lentNetwork, type LentNetwork } from './lent-network.ts';
export { createLastRuns } from './last-run.ts';
export { createLibraryFacade } from './library-facade.ts';
export {
  createKernelLibraryTracer,
  type KernelLibraryTracer,
  type LibraryTraceMode,
  type LibraryTracePolicy,
  type LibraryTracerOptions,
} from './library-tracer.ts';
export type { ModelExports } from './model-exports.ts';
export {
  describeModelModule,
  executeModel,
  loadModelModule,
  retireModule,
  type ModelModule,
  type ModelSource,
} from './model-module.ts';
export {
  createKernelParameterDeclaration,
  declareDefaultParameters,
  extractDefaultParameters,
  type DeclarationIdentity,
} from './model-parameters.ts';
export { modelUrl, projectPathOf } from './model-url.ts';
export { withoutModuleFactoryProcessListeners } from './module-factory-listeners.ts';
export { bindKernelModuleCode, portableKernelModuleCode } from './module-registry.ts';
export { isQuiet, quietMethods, runQuietly } from './quiet-tasks.ts';
export { realmResources } from './realm-resources.ts';
export { beginMain, runMain } from './run-main.ts';
export { runThreadTask, type ThreadTask } from './thread-tasks.ts';
export { compileWasmStreaming } from './wasm-compilation.ts';
