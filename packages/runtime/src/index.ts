// What plug-ins and the runtime's users are written against. It loads no kernel, no host and no client.

export type {
  BundlerDefinition,
  BundlerImplementation,
  SourceBundle,
  SourceBundleRequest,
} from './contracts/bundler.ts';
export type {
  CapabilitiesManifest,
  CapabilityRoute,
  CapabilitySummary,
  SchemaWithDefaults,
} from './contracts/capabilities.ts';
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
} from './contracts/compute.ts';
export type { ComputeStoreControl } from './compute/store-contract.ts';
export type { KnownArtifact, RuntimeArtifact } from './contracts/content/artifacts.ts';
export type {
  RuntimeContent,
  RuntimeContentDeclaration,
  RuntimeContentKey,
  RuntimeContentRequest,
} from './contracts/content/content-request.ts';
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
  RequiredFiles,
  ViewInstance,
  WrittenFile,
} from './contracts/kernel.ts';
export type {
  BundleResult,
  BundlerFacade,
  ExecuteResult,
  KernelLogger,
  KernelRuntime,
  LogLevel,
  ModelFiles,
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
  EvaluateMiddlewareRuntime,
  GeometryResult,
  MiddlewareContent,
  MiddlewareDefinition,
  MiddlewareImplementation,
  MiddlewareRuntime,
  MiddlewareState,
  PathDeclaration,
} from './contracts/middleware.ts';
export type {
  BundlerRegistration,
  CapabilityRegistration,
  KernelRegistration,
  TranscoderRegistration,
} from './contracts/registrations.ts';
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
export {
  defineConfiguration,
  type ConfigurationDefinition,
  type ConfigurationManifest,
  type ConfigurationSource,
} from './configuration/define-configuration.ts';
export type { ConfigurationUi } from './configuration/form-layout.ts';
export {
  admitNativeConfigurationProjection,
  type NativeConfigurationProjection,
} from './configuration/native-projection.ts';
export {
  validateConfiguration,
  type ConfigurationRequest,
  type ConfigurationValidation,
} from './configuration/validate-configuration.ts';
export {
  defineBundler,
  defineKernel,
  defineMiddlewareV2,
  defineTranscoder,
} from './plugins/capability-factories.ts';
export {
  definePlugin,
  type PluginDefinition,
  type PluginFactory,
  type PluginInvocation,
} from './plugins/define-plugin.ts';
export {
  meshExportOptionsSchema,
  meshViewOptionsSchema,
  type MeshExportOptions,
  type MeshViewOptions,
} from './plugins/mesh-options.ts';
export { glbExport, gltfExport, modelView } from './plugins/mesh-products.ts';
export {
  attachRuntimePluginDefinition,
  attachRuntimePluginFactoryOptions,
  resolveRuntimePluginDefinition,
  type CapabilityFactory,
} from './plugins/plugin-capabilities.ts';
export {
  drawingImageOptionsSchema,
  renderImageAnnotatedMinDimension,
  renderImageHeadlampAimRadius,
  renderImageOptionsSchema,
  renderImageVerticalFieldOfViewRange,
  renderImageZoomRange,
  type DrawingImageOptions,
  type DrawingImageSettings,
  type RenderImageCamera,
  type RenderImageOptions,
  type RenderImageSettings,
} from './plugins/picture-options.ts';
export type { PluginInstance } from './plugins/plugin-instance.ts';
export {
  defineRuntime,
  type ConfiguredRuntimeDefinition,
  type PlainRuntimeDefinition,
  type RuntimeCapabilities,
  type RuntimeDefinition,
} from './plugins/runtime-definition.ts';
export { slicerOptionsSchema, type SlicerOptions } from './plugins/slicer-options.ts';
