export {
  edgeGroupUnit,
  faceGroupUnit,
  type CadComponentCapabilities,
  type CadPrimitiveRef,
  type CadTopologyComponent,
  type CadTopologyPayload,
  type CircleExtras,
  type ComponentNodeExtras,
  type EdgeGroup,
  type EdgePrimitiveExtras,
  type FaceGroup,
  type FacePrimitiveExtras,
  type OutlineExtras,
  type SurfacePrimitiveExtras,
} from './cad-topology.ts';
export { isClosedTriangleMesh, signedVolumeOf } from './closed-mesh.ts';
export { linearToSrgb, normalizeColor, srgbHexToLinearTuple, srgbToLinear } from './colors.ts';
export { compactTriangleIndices } from './compact-triangles.ts';
export {
  formatComponentId,
  formatNamedComponentId,
  formatNodeSelector,
  formatPrimitiveSelector,
  uniqueComponentId,
} from './component-ids.ts';
export { transformGltfExportBytes, type GltfExportOptions } from './export-transform.ts';
export { groupEdges } from './edge-groups.ts';
export { drawFeatureEdges } from './edge-overlay.ts';
export { detectEdges } from './feature-edges.ts';
export { createGroups } from './groups.ts';
export {
  axisVector,
  gltfFrame,
  modelingFrame,
  resolveBasis,
  resolveCoordinateTransform,
  type CoordinateTransform,
  type Frame,
  type Quaternion,
  type SignedAxis,
} from './frames.ts';
export {
  normalizeGltfGeometryNames,
  type GeometryNameOptions,
  type NamePolicy,
} from './geometry-names.ts';
export { isGlb, readGlbChunks, readGlbJson, writeGlbJson, type GlbChunks } from './glb-chunks.ts';
export {
  LINES,
  TRIANGLES,
  type GlbExtraBufferView,
  type GlbScene,
  type GlbSceneImage,
  type GlbSceneNode,
  type GlbScenePrimitive,
} from './glb-scene.ts';
export { isFlatMesh } from './flat-mesh.ts';
export { collectGltfExtensions } from './gltf-extension-names.ts';
export { embedGltfResources, fileNameOfUri } from './gltf-resources.ts';
export {
  needsSurfaceCoordinates,
  validateGlbMaterial,
  validateGlbResources,
} from './material-checks.ts';
export {
  cadEdgeOverlayMaterialDefaults,
  cadMaterialDefaults,
  createLineMaterial,
  createSurfaceMaterial,
  type LinearColor,
} from './material-defaults.ts';
export { materialInUnit } from './material-lengths.ts';
export { exactBoundsExtras } from './exact-bounds-extras.ts';
export {
  bodiesOf,
  doBodiesMeet,
  doBoxesMeet,
  findHollows,
  surfaceOf,
  withoutTwins,
  type SurfaceBody,
} from './mending/bodies.ts';
export { areaOf, type FillRim } from './mending/fill-holes.ts';
export { mendSurface } from './mending/mend-surface.ts';
export { mendTriangles, weldCorners } from './mending/mend-triangles.ts';
export { openCornersOf } from './mending/open-edges.ts';
export { withoutBacks } from './mending/repeated-faces.ts';
export {
  boxOf,
  joinSurfaces,
  measureSurface,
  separateCorners,
  sizeOf,
  type ExactSurface,
  type Surface,
} from './mending/surface.ts';
export { findOpposites, turnFacesAlike } from './mending/turned-faces.ts';
export { partBodies } from './mending/written-bodies.ts';
export { measureMeshTopology, type MeshTopology } from './mesh-topology.ts';
export { isPlainStl, isStlText, plainStl, readStlCorners, writeStlCorners } from './plain-stl.ts';
export { computeMinMax, type Bounds } from './primitive-checks.ts';
export { openBordersOf } from './open-borders.ts';
export { joinLines, type JoinedLine } from './join-lines.ts';
export { resolveMaterialName, resolveSceneName } from './resolved-names.ts';
export {
  formatShapeName,
  resolveShapeName,
  uniqueShapeName,
  type NameSource,
} from './shape-names.ts';
export {
  markClosedGlbMeshesSingleSided,
  markClosedMeshesSingleSided,
} from './single-sided-materials.ts';
export { smoothSurface, type SmoothSurface } from './smooth-surface.ts';
export { projectSurfaceCoordinates, type ProjectedMesh } from './surface-coordinates.ts';
export { escapeSvgAttribute, formatSvgNumber, strokeDashArray } from './svg-text.ts';
export { addCadTopology, readCadTopology, withCadTopology } from './topology-extension.ts';
export type { UsedNames } from './used-names.ts';
export { computeNormal, cross, dot, subtract, vectorAt, type Vector } from './vectors.ts';
export {
  createVertexTransform,
  lengthScaleFromMillimeters,
  normalizeSignedZero,
  transformNormalArray,
  transformVectorArrayChecked,
  transformVertexArray,
  type VertexTransformOptions,
} from './vertex-transforms.ts';
export { weld, weldTriangles, type MeshPart } from './weld.ts';
export { createEmptyGlb, createEmptyGltf, writeGlb, writeGltfJson } from './write-glb.ts';
