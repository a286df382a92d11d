/*
 * Cuts a sheet of the sketch's plane along the edges of the paths and gives back the faces that
 * they enclose, with the pieces of each segment. The sheet is larger than the sketch, so the part
 * outside reaches its rim and can be told apart and dropped. Faces are then rebuilt without the
 * lines that end inside them, while the lists of pieces still hold those lines.
 */
import { scaled } from '@zorlen/kinematics/vectors';
import type { PathEntity } from '../entities.ts';
import { OfflineEngineError } from '../errors.ts';
import { add, pointInPlane, type OfflineFrame } from '../frames.ts';
import type { Edge, Face, OpenCascadeInstance, Shape } from '../native-types.ts';
import { readCoordinates, takeShapes, toPlane, toShapeList } from '../native-values.ts';
import { exploredShapes, subShapes } from '../subshapes.ts';
import type { RegionArrangement } from './regions.ts';
import { isReversed } from './segments.ts';

/** Splits the plane along all segments. Gives the faces that they enclose, and what became of each segment. */
export function splitPlane(
  oc: OpenCascadeInstance,
  frame: OfflineFrame,
  paths: readonly PathEntity[],
): RegionArrangement {
  const segments = paths.flatMap((path) => path.segments);
  // Without edges there would be no box to size the sheet by.
  if (segments.length === 0) return { faces: [], pieces: new Map() };
  const edges = segments.map(({ edge }) => edge);
  const sheet = makeSheet(oc, frame, edges);

  const splitter = new oc.BRepAlgoAPI_Splitter();
  splitter.SetArguments(toShapeList(oc, [sheet.face]));
  splitter.SetTools(toShapeList(oc, edges));
  splitter.Build(new oc.Message_ProgressRange());
  if (splitter.HasErrors()) {
    throw new OfflineEngineError("The sketch's lines can't be taken apart", 'internal_engine');
  }
  const pieces = new Map(
    segments.map(({ id, edge }) => {
      // Modified lists nothing for an edge that the split left as it was, which then stands for
      // itself.
      const split = takeShapes(splitter.Modified(edge));
      return [id, split.length === 0 ? [edge] : inDirectionOf(oc, edge, split)];
    }),
  );
  const faces = subShapes(oc, splitter.Shape(), 'TopAbs_FACE')
    .filter((face) => !sheet.isAtRim(face))
    .map((face) => withoutLooseEnds(oc, frame, face));
  // Frees the native object, so this has to come after its lists and its shape have been read.
  splitter.delete();
  return { faces, pieces };
}

/** A part of the plane that reaches beyond the edges. */
function makeSheet(oc: OpenCascadeInstance, frame: OfflineFrame, edges: readonly Edge[]) {
  const plane = toPlane(oc, frame);
  const box = new oc.Bnd_Box();
  for (const edge of edges) oc.BRepBndLib.Add(edge, box, false);
  const diagonal = Math.sqrt(box.SquareExtent());
  const center = pointInPlane(
    frame,
    scaled(add(readCoordinates(box.CornerMin()), readCoordinates(box.CornerMax())), 0.5),
  );
  const [left, right] = [center.x - diagonal, center.x + diagonal];
  const [bottom, top] = [center.y - diagonal, center.y + diagonal];
  const face = new oc.BRepBuilderAPI_MakeFace(plane, left, right, bottom, top).Face();
  return {
    face,
    // The sheet goes about half a diagonal or more beyond the edges, so this limit falls in the
    // empty margin. For a sketch of 30 × 40 from the origin the diagonal is about 50, left is -35
    // and the limit -22.5, while enclosed faces start near 0 or later.
    isAtRim: (part: Face) => oc.BRepTools.UVBounds(part, 0, 0, 0, 0).UMin < left + diagonal / 4,
  };
}

function inDirectionOf(oc: OpenCascadeInstance, edge: Edge, pieces: readonly Shape[]): Edge[] {
  const inOrder = pieces
    .map((piece) => {
      const part = oc.TopoDS.Edge(piece);
      return { part, from: oc.BRep_Tool.Range(part, 0, 0).First };
    })
    .toSorted((a, b) => a.from - b.from)
    .map(({ part }) => part);
  // The sort follows the curve's parameter, but a reversed edge is walked against it, so its
  // pieces are turned round.
  return isReversed(edge) ? inOrder.toReversed() : inOrder;
}

/** A line that ends within a face stays in it as an edge on both of whose sides the face lies. */
function withoutLooseEnds(oc: OpenCascadeInstance, frame: OfflineFrame, face: Face): Face {
  const isLoose = (wire: Shape) =>
    exploredShapes(oc, wire, 'TopAbs_EDGE').some(
      (edge) => edge.Orientation() === 'TopAbs_INTERNAL',
    );
  const wires = exploredShapes(oc, face, 'TopAbs_WIRE');
  if (!wires.some(isLoose)) return face;
  const outline = oc.BRepTools.OuterWire(face);
  const maker = new oc.BRepBuilderAPI_MakeFace(toPlane(oc, frame), outline, true);
  // The outline is in the face already. Of the other wires only those without internal edges
  // return, so real holes stay open.
  for (const wire of wires) if (!wire.IsSame(outline) && !isLoose(wire)) maker.Add(wire);
  return maker.Face();
}
