import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Body } from '../bodies/body.ts';
import { boxOfBody } from '../bodies/boxes.ts';
import { placeEdges } from '../bodies/loose-edges.ts';
import type { BrepId, CurveId, Point } from '../records.ts';
import type { Curve } from '../curves/data.ts';
import type { Kernel } from '../objects.ts';
import { composed, movedCurve, placementInverse, placementOf, type Matrix } from '../placements.ts';
import { cross, distance, perpendicular, scaled, unit, type Vector } from '../vectors.ts';
import { contourEdgesOf } from './contour.ts';
import { faceContoursOf } from './face-contours.ts';
import { type View, type ViewLine, viewLinesOf } from './view-lines.ts';
import { partVisible } from './visibility.ts';

/** How bodies look from a direction. Views come as new curves in their plane, seen from the tip of its normal. */
export interface DrawingCalls {
  /** Sharp edges and contours, and with the last argument the edges between faces that continue each other. */
  hidden_lines(
    brep: BrepId,
    origin: Point,
    normal: Point,
    unused: false,
    tangentEdges: boolean,
  ): readonly [seen: readonly CurveId[], behind: readonly CurveId[]];
  /** The lines of `hidden_lines`, whatever stands before them. */
  project_brep_onto_plane(brep: BrepId, origin: Point, normal: Point): readonly CurveId[];
  /**
   * A new body without faces: the edges where faces turn away from somebody who looks along the direction. Edges that
   * end in one place share a vertex.
   */
  contour_brep(brep: BrepId, direction: Point): BrepId;
}

export function drawingCalls({ oc, bodies, curves }: Kernel): DrawingCalls {
  return {
    hidden_lines(id, origin, normal, _unused, withTangentEdges) {
      const body = bodies.get(id);
      const { view, lines, place } = viewOf(oc, body, origin, normal, withTangentEdges);
      const { seen, behind } = partVisible(body.data, lines, view);
      const enter = (found: readonly Curve[]) => found.map((curve) => curves.add(place(curve)));
      return [enter(seen), enter(behind)];
    },
    project_brep_onto_plane(id, origin, normal) {
      const { lines, place } = viewOf(oc, bodies.get(id), origin, normal, false);
      return lines.map(({ image }) => curves.add(place(image)));
    },
    contour_brep(id, direction) {
      const body = bodies.get(id);
      const towardsViewer = scaled(unit(direction), -1);
      const edges = [
        ...faceContoursOf(oc, body, towardsViewer),
        ...contourEdgesOf(body.data, towardsViewer),
      ];
      return bodies.add(placeEdges(oc, edges, 1e-6 * sizeOf(body)));
    },
  };
}

const sizeOf = ({ data }: Body) => Math.max(1, distance(...boxOfBody(data)));

const DROP_HEIGHT: Matrix = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1];

/** The lines of a body as seen on a plane from the tip of its normal, and what places their images there. */
function viewOf(
  oc: OpenCascadeInstance,
  body: Body,
  origin: Vector,
  normal: Vector,
  withTangentEdges: boolean,
): { view: View; lines: ViewLine[]; place: (image: Curve) => Curve } {
  const z = unit(normal);
  const x = perpendicular(z);
  const frame = { origin, x, y: cross(z, x), z };
  const flatten = composed(DROP_HEIGHT, placementInverse(frame));
  const view = { towardsViewer: z, flatten, size: sizeOf(body) };
  const toPlane = placementOf(frame);
  return {
    view,
    lines: viewLinesOf(oc, body, view, withTangentEdges),
    place: (image) => movedCurve(image, toPlane),
  };
}
