// What models import as `kestrelio`. Files that attach methods to classes are loaded here too.
export { Align, type AlignSetting } from './values/align.ts';
export { Axis, X, Y, Z } from './values/axis.ts';
export { BoundBox } from './values/box.ts';
export { toRgb } from './values/colours.ts';
export { Location, Pos, Rot } from './values/location.ts';
export { Plane } from './values/plane.ts';
export {
  ACCURACY,
  Continuity,
  Curvature,
  Nurbs,
  NurbsSurface,
  TOLERANCE,
} from './values/records.ts';
export { type PointLike, Vector } from './values/vector.ts';

export { setWarningHandler } from './kernel/warnings.ts';
export { KernelError, ModelingError } from './kernel/errors.ts';
export { memoryUsage, scope } from './kernel/handles.ts';

import './topology/bends.ts';
import './topology/edge-edits.ts';
import './topology/joints.ts';
import './topology/meetings.ts';
import './topology/neighbours.ts';
import './topology/projection.ts';
import './topology/selections.ts';
export type { Convexity } from './topology/convexity.ts';
export { Edge } from './topology/edge.ts';
export { Face } from './topology/face.ts';
export { Hit } from './topology/hit.ts';
export { GridLocations, HexLocations, Locations, PolarLocations } from './topology/locations.ts';
export { Shape } from './topology/shape.ts';
export { ShapeList } from './topology/shape-list.ts';
export { Vertex } from './topology/vertex.ts';
export { Wire } from './topology/wire.ts';

export { GUARD_BOOLEANS, GUARD_SECONDS, setGuardBooleans, setGuardSeconds } from './guard/guard.ts';

export {
  CenterArc,
  EllipticalArc,
  PolarLine,
  RadiusArc,
  SagittaArc,
  TangentArc,
  ThreePointArc,
} from './curves/arcs.ts';
export { ConicArc, HyperbolicArc, ParabolicArc } from './curves/conics.ts';
export { FilletPolyline } from './curves/fillet-polyline.ts';
import './curves/edge-arcs.ts';
export { fitCurve } from './curves/fit.ts';
export { Helix, Spiral } from './curves/helix.ts';
export { Line, Polyline } from './curves/lines.ts';
export { Bezier, makeCompatible, Spline } from './curves/splines.ts';

export { Mesh } from './meshes/mesh.ts';
import './meshes/booleans.ts';
import './meshes/decimate.ts';
import './meshes/rays.ts';
import './meshes/repair.ts';
import './meshes/section.ts';
export { faceMeshes, tessellate } from './meshes/tessellation.ts';

export { ClosestPoints } from './bodies/distances.ts';
import './bodies/face-attributes.ts';
export { Problem } from './bodies/problems.ts';
import './bodies/projection.ts';
import './bodies/rays.ts';
import './bodies/classify.ts';
import './bodies/selection.ts';
export { MassProperties } from './bodies/mass-properties.ts';
export { Part } from './bodies/part.ts';
export { nurbsSurface, Shell } from './bodies/shell.ts';
export { Sketch } from './bodies/sketch.ts';

import './booleans/booleans.ts';

export type { ExtrudeOptions } from './sketches/solids.ts';
export {
  ArcSlot,
  Circle,
  Ellipse,
  Polygon,
  Rectangle,
  RegularPolygon,
  RoundedRectangle,
  Slot,
  Trapezoid,
  Triangle,
} from './sketches/primitives.ts';
export { makeFace } from './sketches/regions.ts';
import './sketches/booleans.ts';
import './sketches/corners.ts';
export { Hull } from './sketches/hull.ts';
import './sketches/offset.ts';
export { Profile } from './sketches/profile.ts';
export { SectionProperties } from './sketches/section-properties.ts';
import './sketches/solids.ts';
export { Stroke } from './sketches/stroke.ts';
import './sketches/tapers.ts';
import './sketches/wire-offset.ts';

import './drawings/outlines.ts';
export { DrawingView } from './drawings/view.ts';
export { drawingViews, VIEWS } from './drawings/views.ts';

import './sheets/edits.ts';
import './sheets/thickening.ts';

import './parts/cells.ts';
import './parts/from-mesh.ts';
import './parts/heal.ts';
import './parts/meeting-selections.ts';
import './parts/imprint.ts';
import './parts/merge.ts';
import './parts/rounds.ts';
import './parts/section.ts';
import './parts/shelling.ts';
import './parts/shells.ts';
import './parts/split.ts';
import './parts/tangent-edges.ts';
export { Box, Cone, Cylinder, Pyramid, Sphere, Torus } from './parts/primitives.ts';
export { AnnularSector, Wedge } from './parts/wedges.ts';

export { Bend } from './sheet-metal/bend.ts';
import './sheet-metal/bends.ts';
export { flange, type FlangeOptions } from './sheet-metal/flange.ts';
export { FlatPattern, flatPattern } from './sheet-metal/flat-pattern.ts';
export { fold, type FoldOptions } from './sheet-metal/fold.ts';
export type { BendShape, KFactorRule } from './sheet-metal/k-factors.ts';
export {
  bendAllowance,
  bendDeduction,
  type BendValues,
  developedLength,
  K_FACTOR,
} from './sheet-metal/lengths.ts';
export { unfold, type UnfoldOptions } from './sheet-metal/unfold.ts';

import './features/defeature-blends.ts';
export { removeFaces, removeFillets } from './features/defeature.ts';
export { type DeformOptions, taper, twist } from './features/deform.ts';
export { bend, type BendOptions, unroll, type UnrollOptions } from './features/deform-bend.ts';
export type { Deformable, Deformed } from './features/deform-shapes.ts';
export { draft } from './features/draft.ts';
export { DraftAnalysis, FaceDraft } from './features/draft-analysis.ts';
import './features/draft-parting.ts';
export { extrude } from './features/extrude.ts';
export { moveFaces, offsetFaces } from './features/face-edits.ts';
export {
  deform,
  Lattice,
  type LatticeDeformOptions,
  type LatticeIndex,
  type LatticeOptions,
  type LatticeSelector,
} from './features/lattice.ts';
export { loft, type LoftOptions } from './features/loft.ts';
import './features/face-offset.ts';
import './features/face-walls.ts';
export { FitReport, surface, type SurfaceOptions } from './features/fit-surface.ts';
export { chamfer, fillet, merge, offset, thicken } from './features/free-forms.ts';
export { network } from './features/network.ts';
import './features/push-warp-flatten.ts';
export { revolve } from './features/revolve.ts';
export { ruled } from './features/ruled.ts';
export { matchEdge, type MatchEdgeOptions, mergeFaces } from './features/sheet-edits.ts';
export { blend, surfaceFillet, type SurfaceFilletOptions } from './features/sheet-fillet.ts';
export { stitch, type StitchOptions, StitchReport } from './features/stitch.ts';
export { swing } from './features/swing.ts';
export { sweep, type SweepOptions } from './features/sweep.ts';

export { DEFAULT_FONT, Font, type FontSource, loadFont } from './text/font.ts';
export { FontError } from './text/font-error.ts';
export { PairAdjustment } from './text/kerning.ts';
export { Text, type TextOptions } from './text/text.ts';

export { fromSmb, fromSmp, type NativeOptions, toSmb, toSmp } from './exchange/native.ts';
export { exportBrep, fromBrep, importBrep, type ReadBrepOptions, toBrep } from './exchange/brep.ts';
export { type DxfOptions, exportDxf, toDxf } from './exchange/dxf/file-writer.ts';
export {
  fromDxf,
  fromDxfWires,
  importDxf,
  importDxfWires,
  type ReadDxfOptions,
} from './exchange/dxf/outlines.ts';
export { exportFile, fromFile, load, toFile } from './exchange/dispatch.ts';
export { exportGlb, exportGltf, type GltfOptions, toGlb, toGltf } from './exchange/gltf.ts';
export { fromIges, importIges } from './exchange/iges/file-reader.ts';
export { exportObj, toObj } from './exchange/obj.ts';
export { save } from './exchange/save.ts';
export { exportStl, fromStl, importStl, type StlOptions, toStl } from './exchange/stl.ts';
export {
  fromStep,
  fromStepModel,
  importStep,
  type ReadStepOptions,
  readStep,
} from './exchange/step/file-reader.ts';
export { exportStep, type StepWritable, toStep } from './exchange/step/file-writer.ts';
export { StepCurve, StepFrame, StepModel, StepPoint } from './exchange/step/model.ts';
export type { Writable } from './exchange/items.ts';
export { exportSvg, toSvg } from './exchange/svg.ts';
export {
  exportUsd,
  fromUsd,
  type FromUsdOptions,
  importUsd,
  type ReadUsdOptions,
  toUsd,
  type UsdOptions,
} from './exchange/usd.ts';

export { diffImages, ImageDiff, type ImageLike } from './pictures/compare.ts';
export type { PictureView } from './pictures/camera.ts';
export { type Frame, Picture } from './pictures/picture.ts';
export { render, type RenderOptions } from './pictures/render.ts';
export { show, type ShowOptions } from './pictures/show.ts';
export { htmlPage, type HtmlPageOptions } from './pictures/viewer-page.ts';

export { version } from './version.ts';
