// What plug-ins and the runtime's users are written against. It loads no kernel, no host and no client.

export type { BundlerDefinition, BundlerImplementation } from './contracts/bundler.ts';
export type {
  CapabilitiesManifest,
  CapabilityRoute,
  CapabilitySummary,
  SchemaWithDefaults,
} from './contracts/capabilities.ts';
export type { Dependency } from './contracts/dependencies.ts';
export type {
  EvaluationOffers,
  KernelDefinition,
  KernelEvaluateRequest,
  KernelEvaluateResult,
  KernelExportDeclaration,
  KernelExportRequest,
  KernelExportResult,
  KernelFacts,
  KernelOperations,
  KernelRenderRequest,
  KernelRenderResult,
  KernelSourceRequest,
  KernelViewDeclaration,
  NativeHandleSnapshot,
  ViewInstance,
} from './contracts/kernel.ts';
export type {
  BundleResult,
  BundlerFacade,
  ExecuteResult,
  KernelLogger,
  KernelRuntime,
  LogLevel,
  RealmGroup,
  RealmHold,
  RealmHoldRequest,
  RealmResources,
  RegisteredModule,
  ResolvedSources,
  Span,
  SpanAttributes,
  SpanTracer,
  WorkerLogEntry,
} from './contracts/kernel-runtime.ts';
export type {
  BuiltGeometry,
  DescribeLayerResult,
  GeometryResult,
  MiddlewareContent,
  MiddlewareDefinition,
  MiddlewareImplementation,
  MiddlewareRuntime,
  MiddlewareState,
  PathDeclaration,
} from './contracts/middleware.ts';
export {
  createKernelError,
  createKernelSuccess,
  type ExportFile,
  type KernelFailure,
  type KernelResult,
  type KernelSuccess,
  type SourceRevision,
  type TranscodeResult,
} from './contracts/results.ts';
export type {
  ExplicitTessellation,
  TessellationReport,
  TessellationRequest,
} from './contracts/tessellation.ts';
export type {
  ImplementationAsset,
  ImplementationAssetLoader,
  TranscodeRequest,
  TranscoderDefinition,
  TranscoderEdge,
  TranscoderImplementation,
} from './contracts/transcoder.ts';
export type { WorkerFileSystem } from './contracts/worker-file-system.ts';
export type {
  ActionDigest,
  ActionInput,
  CanonicalAction,
  ComputeCapability,
  ComputeCodec,
  ComputeDecodeInput,
  ComputeDiscovery,
  ComputeEncoding,
  ComputeEvaluation,
  ComputeEvaluationResult,
  ComputeProducer,
  ComputePublication,
  ComputeRetention,
  ComputeScope,
  ComputeScopeRequest,
  ComputeStoreEntry,
  ResidentComputeEntry,
  ResidentComputeStore,
  SceneDigest,
} from './compute/contract.ts';
export type {
  RuntimeContent,
  RuntimeContentDeclaration,
  RuntimeContentKey,
  RuntimeContentRequest,
} from './plugins/content/content-request.ts';
