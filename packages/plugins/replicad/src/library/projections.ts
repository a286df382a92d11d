import { circleOppositeToSeam, type OpenCascadeInstance } from '@zorlen/opencascade';
import type { AnyShape, Drawing, Edge, Face, ProjectionCamera } from 'replicad';
import { drawCurves, drawLinesOnce } from './drawings/repeated-lines.ts';
import type { ReplicadLibrary } from './replicad-library.ts';
import { refuseHolders } from './shape-arguments.ts';
import { boxAround, type Box } from './shape-boxes.ts';
import { explore } from './subshapes.ts';
import { warnOfModel } from './warnings.ts';

/**
 * Warns of projections that the library draws from the opposite side. A plate that is cut by such a drawing comes out
 * mirrored. Published models may rely on these drawings, so they stay as they are.
 */
export function warnOfOppositeSides(library: ReplicadLibrary): ReplicadLibrary {
  return {
    ...library,
    drawProjection(shape, side) {
      const opposite = typeof side === 'string' && oppositeSides.get(side);
      if (opposite) {
        const [shown, meant, instead] = opposite;
        warnOfModel(
          `drawProjection(…, "${side}") shows the part from ${shown}. To see it from ${meant}, write ${instead}.`,
        );
      }
      return library.drawProjection(shape, side);
    },
  };
}

const oppositeSides: ReadonlyMap<string, readonly [shown: string, meant: string, instead: string]> =
  new Map([
    ['top', ['below', 'above', '"XY" in place of "top"']],
    ['bottom', ['above', 'below', 'lookFromPlane("top") in place of "bottom"']],
    ['right', ['the left', 'the right', '"YZ" in place of "right"']],
    ['left', ['the right', 'the left', 'lookFromPlane("right") in place of "left"']],
  ]);

/** Draws parts without what a laser would follow for nothing: the seams of their round faces, and lines that lie on others. */
export function drawWithoutSeams(library: ReplicadLibrary): ReplicadLibrary {
  return {
    ...library,
    drawProjection(shape, side = 'front') {
      refuseHolders(shape);
      const camera = side instanceof library.ProjectionCamera ? side : library.lookFromPlane(side);
      const copy = copyWithSmoothSeams(library, shape, camera);
      const { visible, hidden } = drawSides(library, copy, camera);
      const frame = frameOf(library, copy, camera);
      copy.delete();
      return {
        visible: drawLinesOnce(library, visible, frame),
        hidden: drawLinesOnce(library, hidden, frame),
      };
    },
  };
}

function drawSides(library: ReplicadLibrary, shape: AnyShape, camera: ProjectionCamera) {
  try {
    return library.drawProjection(shape, camera);
  } catch (error) {
    const { visible, hidden } = library.makeProjectedEdges(shape, camera);
    if (visible.length > 0 && hidden.length > 0) throw error;
    // The library can't draw nothing, such as the hidden lines of a sphere.
    return { visible: drawEdges(library, visible), hidden: drawEdges(library, hidden) };
  }
}

/** Where a shape lies in its drawing, with much around it: its box is a rough one, and no line of it may be lost. */
function frameOf(library: ReplicadLibrary, shape: AnyShape, camera: ProjectionCamera): Box {
  const box = boxAround(library, [shape.wrapped]);
  const margin = Math.max(0, ...box.map(([low, high]) => high - low)) / 4;
  const position = camera.position.toTuple();
  return [camera.xAxis.toTuple(), camera.yAxis.toTuple()].map((direction) => {
    const ways = box.map((ends, axis) =>
      ends.map((end) => (end - position[axis]!) * direction[axis]!),
    );
    return [
      ways.reduce((sum, way) => sum + Math.min(...way), -margin),
      ways.reduce((sum, way) => sum + Math.max(...way), margin),
    ];
  });
}

function drawEdges(library: ReplicadLibrary, edges: readonly Edge[]): Drawing {
  const oc = library.getOC() as OpenCascadeInstance;
  using plane = new oc.gp_Pln();
  using maker = new oc.BRepBuilderAPI_MakeFace(plane, -1, 1, -1, 1);
  using face = maker.Face();
  const curves = edges.map(({ wrapped: edge }) => {
    oc.BRepLib.BuildPCurveForEdgeOnPlane(edge, face);
    using adaptor = new oc.BRepAdaptor_Curve2d(edge, face);
    const range = [adaptor.FirstParameter(), adaptor.LastParameter()] as const;
    return new library.Curve2D(new oc.Geom2d_TrimmedCurve(adaptor.Curve(), ...range, true, true));
  });
  return drawCurves(library, curves);
}

/** OpenCascade draws no seam that it knows to be smooth, and forgets that of those that an operation has shortened. */
function copyWithSmoothSeams(
  library: ReplicadLibrary,
  { wrapped }: AnyShape,
  camera: ProjectionCamera,
): AnyShape {
  const oc = library.getOC() as OpenCascadeInstance;
  using place = new oc.gp_Trsf();
  using copying = new oc.BRepBuilderAPI_Transform(wrapped, place, true, false);
  const copy = divideRings(library, copying.Shape(), camera);
  for (const part of explore(library, copy, 'faces')) {
    using face = oc.TopoDS.Face(part);
    for (const side of explore(library, part, 'edges')) {
      using edge = oc.TopoDS.Edge(side);
      if (oc.BRep_Tool.IsClosed(edge, face)) {
        oc.BRepLib.EncodeRegularity(edge, face, face, SMOOTHNESS);
      }
    }
  }
  return library.cast(copy);
}

/**
 * OpenCascade loses a quarter of a ring's outline that runs along the seam and meets the ring's top there. Between two
 * halves, it doesn't.
 */
function divideRings(
  library: ReplicadLibrary,
  shape: AnyShape['wrapped'],
  { direction }: ProjectionCamera,
): AnyShape['wrapped'] {
  const oc = library.getOC() as OpenCascadeInstance;
  const circles = explore(library, shape, 'faces')
    .map((part) => oc.TopoDS.Face(part))
    .filter((face) => isRingOverTop(oc, face))
    .map((face) => circleOppositeToSeam(oc, face))
    .filter((circle) => {
      const edge = new library.Edge(circle);
      const depths = [0, 0.25, 0.5].map((part) => edge.pointAt(part).dot(direction));
      return Math.max(...depths) - Math.min(...depths) < SMOOTHNESS;
    })
    .toArray();
  if (circles.length === 0) return shape;
  using shapes = new oc.NCollection_List_TopoDS_Shape();
  shapes.Append(shape);
  using tools = new oc.NCollection_List_TopoDS_Shape();
  for (const circle of circles) tools.Append(circle);
  using splitter = new oc.BRepAlgoAPI_Splitter();
  splitter.SetArguments(shapes);
  splitter.SetTools(tools);
  splitter.Build();
  const divided = splitter.Shape();
  oc.BRepLib.EncodeRegularity(divided, SMOOTHNESS);
  return divided;
}

/** Whether a face goes all the way along a ring, and on both sides of its top or its bottom. */
function isRingOverTop(oc: OpenCascadeInstance, face: Face['wrapped']): boolean {
  using quick = new oc.BRepAdaptor_Surface(face, false);
  if (quick.GetType() !== 'GeomAbs_Torus') return false;
  using surface = new oc.BRepAdaptor_Surface(face, true);
  if (surface.LastUParameter() - surface.FirstUParameter() < 2 * Math.PI - SMOOTHNESS) return false;
  // The top lies a quarter turn from the ring's outer side, and the bottom half a turn from there.
  const [start, end] = [surface.FirstVParameter(), surface.LastVParameter()].map(
    (angle) => angle / Math.PI + 0.5,
  ) as [number, number];
  return Math.floor(start + SMOOTHNESS) + 1 < end - SMOOTHNESS;
}

const SMOOTHNESS = 1e-4; // in radians
