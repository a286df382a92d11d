export type { TopoDS_Shape } from 'replicad-opencascadejs';
export {
  builtInOcctBuild,
  detectMultiThreadSupport,
  resolveOcctModuleFactory,
  type OcctBuild,
} from './builds.ts';
export { activateOccParallelism, initOcct, type OcctStart } from './init-occt.ts';
export type {
  BindingsFactory,
  IndexedShapeMap,
  InstanceOptions,
  NativeExtensions,
  OpenCascadeInstance,
  ShapeIdentityData,
} from './instance.ts';
export { determinantOf, readLocationMatrix } from './location-matrix.ts';
export { extractShapeEdges, type ShapeEdges } from './shape-edges.ts';
export { extractShapeFaces, type ShapeFaces } from './shape-faces.ts';
export {
  occtExplicitTessellationDefaults,
  occtTessellationPresets,
  resolveOcctTessellation,
  toMeshTolerances,
  type MeshTolerances,
  type OcctTessellation,
  type OcctTessellationRequest,
} from './tessellation.ts';
export { formatOcRuntimeError, OcKernelError, type OcErrorContext } from './failures.ts';
export { adopt, NativeScope, release, type NativeObject } from './scope.ts';
export { flushOcTracingAfter, wrapOcWithTracing, type OcTracingSummary } from './tracing.ts';
export { unwrapNative, wrapOcForExceptions } from './wrappers.ts';
export { readBrep, withScratchFile, writeBrep } from './brep-bytes.ts';
