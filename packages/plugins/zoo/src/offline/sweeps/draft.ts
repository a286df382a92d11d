/*
 * Tapers an extrusion and fuses two opposite ones, while faces and edges keep their ids. Both
 * operations take finished sweeps, build a new shape, and carry the id tables over to it through
 * the operation's history and an index of the new shape. Sweep data such as the direction must
 * therefore already be set when a sweep arrives here.
 */
import { dot } from '@zorlen/kinematics/vectors';
import { combineSolids } from '@zorlen/opencascade';
import type { SweepResult } from '../entities.ts';
import { badRequest } from '../errors.ts';
import { subtract, type OfflineFrame } from '../frames.ts';
import { remapIds } from '../history.ts';
import { helpersFor } from '../native-helpers.ts';
import type { Face, OpenCascadeInstance, Shape } from '../native-types.ts';
import { readCoordinates, toDirection, toPlane } from '../native-values.ts';
import { bodyOf } from '../pieces.ts';
import { ShapeIndex } from '../subshapes.ts';

/** Lets an extrusion get narrower on its way from the sketch by so many radians on each side. */
export function leanSides(
  oc: OpenCascadeInstance,
  swept: SweepResult,
  sketch: OfflineFrame,
  angle: number,
): SweepResult {
  const draft = new oc.BRepOffsetAPI_DraftAngle(swept.shape);
  // The sides pivot where they meet the sketch plane, so the outline keeps its size there, even if
  // the sweep starts at an offset from it.
  const [direction, plane] = [toDirection(oc, swept.sweep.direction!), toPlane(oc, sketch)];
  // Curves that continue each other can share a side face, and the set drafts such a face once.
  for (const faceId of new Set(swept.sweep.sideFaceByCurve.values())) {
    draft.Add(swept.faces.get(faceId)!, direction, angle, plane, true);
    if (!draft.AddDone()) throw badRequest("This extrusion can't have a draft angle.");
  }
  draft.Build(new oc.Message_ProgressRange());
  if (!draft.IsDone()) throw badRequest(tooLarge);
  const shape = draft.Shape();
  const history = { modified: (part: Shape) => [draft.ModifiedShape(part)] };
  const index = new ShapeIndex(oc, shape, ['TopAbs_FACE', 'TopAbs_EDGE']);
  const faces = remapIds(oc, swept.faces, history, index);
  const edges = remapIds(oc, swept.edges, history, index);
  if (!helpersFor(oc).isValid(shape) || faces.values().some((face) => hasTip(oc, face))) {
    throw badRequest(tooLarge);
  }
  return { ...swept, shape, faces, edges };
}

/** Joins two extrusions that leave the sketch in opposite directions into one. */
export function joinHalves(
  oc: OpenCascadeInstance,
  ahead: SweepResult,
  behind: SweepResult,
): SweepResult {
  // The result is disposed of on return, so its history has to be used up within this function.
  using combined = combineSolids(oc, 'fuse', ahead.shape, [behind.shape]);
  const shape = bodyOf(oc, combined.shape);
  const history = { modified: combined.imagesOf };
  const index = new ShapeIndex(oc, shape, ['TopAbs_FACE', 'TopAbs_EDGE']);
  const [faces, backFaces] = [ahead, behind].map((half) =>
    remapIds(oc, half.faces, history, index),
  );
  const [edges, backEdges] = [ahead, behind].map((half) =>
    remapIds(oc, half.edges, history, index),
  );
  const { startCapId } = behind.sweep;
  const startCap = startCapId === undefined ? undefined : backFaces!.get(startCapId);
  // Where both halves use an id, the later entry wins: ahead's face replaces behind's, except for
  // the start cap, which behind supplies as the far end of the joined body.
  return {
    shape,
    faces: new Map([
      ...backFaces!,
      ...faces!,
      ...(startCap ? [[startCapId!, startCap] as const] : []),
    ]),
    edges: new Map([...backEdges!, ...edges!]),
    sweep: { ...ahead.sweep, startCapId },
  };
}

const tooLarge = 'The draft angle is too large: the sides would meet before the end.';

/** Round sides that have met go on behind their tip, where what was left is right. */
function hasTip(oc: OpenCascadeInstance, face: Face): boolean {
  const surface = new oc.BRepAdaptor_Surface(face, true);
  const [first, last] = [surface.FirstUParameter(), surface.LastUParameter()];
  const across = (height: number) => {
    const [left, right] = [first, (first + last) / 2].map((turn) =>
      readCoordinates(surface.Value(turn, height)),
    );
    return subtract(right!, left!);
  };
  // Opposite points swap sides beyond a tip. On a full cone with radius 5 at one end and 2 past
  // the tip, the spans are -10 and 4, and their product -40 reveals it. Flat faces have equal
  // spans and pass.
  return dot(across(surface.FirstVParameter()), across(surface.LastVParameter())) < 0;
}
