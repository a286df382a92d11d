/*
 * Sorts a point by two distances: first to the face, then to its wires.
 */
import type { Vector } from '@zorlen/kinematics/vectors';
import { makeCompound } from '@zorlen/opencascade';
import { helpersFor } from '../native-helpers.ts';
import type { Face, OpenCascadeInstance } from '../native-types.ts';
import { toPoint } from '../native-values.ts';
import { exploredShapes } from '../subshapes.ts';

export type PointPlace = 'inside' | 'boundary' | 'outside';

const TOLERANCE = 1e-6;

/** Tells where a point lies of a face. */
export function classifyPoint(oc: OpenCascadeInstance, face: Face, point: Vector): PointPlace {
  const { distance } = helpersFor(oc);
  const vertex = new oc.BRepBuilderAPI_MakeVertex(toPoint(oc, point)).Vertex();
  if (distance(vertex, face) > TOLERANCE) return 'outside';
  // Includes the wires around holes: a point on a hole's rim is on the boundary, while one in the
  // middle of the hole is already outside, being away from the face.
  const boundary = makeCompound(oc, exploredShapes(oc, face, 'TopAbs_WIRE'));
  return distance(vertex, boundary) > TOLERANCE ? 'inside' : 'boundary';
}
