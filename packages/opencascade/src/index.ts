export type {
  BRepCheck_Analyzer,
  BRepExtrema_DistShapeShape,
  Geom2d_TrimmedCurve,
  gp_Ax2,
  gp_Trsf,
  NCollection_List_TopoDS_Shape,
  gp_Vec,
  TDF_Label,
  TDocStd_Document,
  TopLoc_Location,
  TopoDS_Face,
  TopoDS_Shape,
  XCAFDoc_ShapeTool,
} from 'replicad-opencascadejs';
export { readBrep, withScratchFile, writeBrep } from './brep-bytes.ts';
export {
  builtInOcctBuild,
  detectMultiThreadSupport,
  resolveOcctModuleFactory,
  type OcctBuild,
} from './builds.ts';
export {
  chooseOcctBuild,
  type ChosenOcctBuild,
  type OcctBuildChoice,
  type OcctBuildRequest,
} from './choose-build.ts';
export { describeOcctModel, type DescribingKernel } from './describe-model.ts';
export { exactBoundsOf, roughBoundsOf, trueBoundsOf } from './exact-bounds.ts';
export { listDistinctFaces } from './distinct-faces.ts';
export { exploreShapes } from './explore-shapes.ts';
export { describeOcException } from './failure-messages.ts';
export {
  errorContextOf,
  formatOcRuntimeError,
  OcKernelError,
  type OcErrorContext,
} from './failures.ts';
export { hashCodeOf } from './extensions/hash-code.ts';
export { guardNativeCalls } from './guard-native-calls.ts';
export { convertIgesToBrep, readIgesSolids } from './iges/iges-to-brep.ts';
export { nameRoundSurfaces } from './iges/round-surfaces.ts';
export { activateOccParallelism, initOcct } from './init-occt.ts';
export type { IndexedShapeMap, OpenCascadeInstance, ShapeIdentityData } from './instance.ts';
export { readLocationMatrix } from './location-matrix.ts';
export { makeCompound } from './make-compound.ts';
export { placementMatrix } from './placement-matrix.ts';
export { countOpenEdges } from './open-edges.ts';
export { readStl } from './read-stl.ts';
export { remakeSeams } from './remake-seams.ts';
export { adopt, isAdopted, NativeScope, release, type NativeObject } from './scope.ts';
export { secondOcctWasmUrl, startSecondOcctBuild, type SecondOcctBuild } from './second-build.ts';
export { extractPlacedEdges, extractShapeEdges } from './shape-edges.ts';
export {
  extractPlacedFaces,
  extractShapeFaces,
  meshEachFace,
  type ShapeFaces,
} from './shape-faces.ts';
export {
  combineSolids,
  type CombinationSettings,
  type CombinedSolids,
} from './booleans/combine-solids.ts';
export type { BooleanKind } from './booleans/contradictions.ts';
export { hollowSolid, type HollowRequest, type HollowSolid } from './hollows/hollow-solid.ts';
export {
  createBrokenShapeIssue,
  createEmptyShapeIssue,
  createModelWarning,
  findShapeIssue,
  isSound,
} from './shape-issues.ts';
export { startOcctForKernel, type KernelOcctBuild } from './start-for-kernel.ts';
export { readStep, type StepShapes } from './step/read-step.ts';
export { circleOppositeToSeam } from './step/split-pipes.ts';
export type { ResolvedInterface, StepSolid } from './step/step-solid.ts';
export { writeStep } from './step/write-step.ts';
export {
  occtExplicitTessellationDefaults,
  occtTessellationPresets,
  resolveOcctTessellation,
  toMeshTolerances,
  type MeshTolerances,
  type OcctTessellation,
  type OcctTessellationRequest,
} from './tessellation.ts';
export { wrapOcWithTracing, type OcTracingSummary } from './tracing.ts';
