import { planeThroughTurns, TURN_SAMPLE_COUNT } from '@zorlen/opencascade/turns';
import type { BrepId } from '@zorlen/nurbs-kernel';
import { Part } from '../bodies/part.ts';
import { Polyline } from '../curves/lines.ts';
import { Shell } from '../bodies/shell.ts';
import { kernelCall } from '../kernel/calls.ts';
import { k } from '../kernel/module.ts';
import type { Edge } from '../topology/edge.ts';
import { Plane } from '../values/plane.ts';
import { _combinedBrep, _slicedBrep } from './steps.ts';

/*
 * The kernel loses faces that wind about an axis several times, and none of half a turn. So threads are cut into half
 * turns by a plane that goes lengthwise through them.
 */

const { DIFFERENCE, MERGE, UNION } = k.BooleanOp;

/** Angles of the plane, in radians. One may lead it along an edge. */
const ANGLES = [0, 0.7];

/** Ways to combine two parts of which one has a thread. There are none where neither has one. */
export function* _dividedWays(
  part: Part,
  tool: Part,
  op: number,
  name: string,
): Generator<() => BrepId> {
  for (const angle of ANGLES) {
    for (const thread of [tool, part]) {
      const plane = planeThrough(thread, angle);
      if (!plane) continue;
      const staysWhole = op === UNION || (op === DIFFERENCE && thread === tool);
      yield () => {
        const sheet = sheetIn(plane, thread);
        if (staysWhole) {
          const halfTurns = Part._wrap(_combinedBrep(thread, [sheet], MERGE, name, HINT));
          return (thread === tool ? part : tool)._runBoolean([halfTurns], op, name);
        }
        const [front, back] = [false, true].map((behind) => {
          const half = Part._wrap(_slicedBrep(thread, sheet, behind, name));
          return Part._wrap(half._runBoolean([thread === tool ? part : tool], op, name));
        }) as [Part, Part];
        return front._runBoolean([back], UNION, name);
      };
    }
  }
}

const HINT = 'the thread cannot be divided';

function planeThrough(thread: Part, angle: number): Plane | undefined {
  let longest: Edge | undefined;
  for (const edge of thread.edges()) {
    if (edge.geomType !== 'bspline' || (longest && edge.length <= longest.length)) continue;
    longest = edge;
  }
  if (!longest) return undefined;
  const places = Array.from({ length: TURN_SAMPLE_COUNT }, (_, at) =>
    longest.pointAt(at / (TURN_SAMPLE_COUNT - 1)).toArray(),
  );
  const found = planeThroughTurns(places, angle);
  return found && new Plane([...found.origin], null, [...found.normal]);
}

/** A square in the plane that reaches past the part on every side. */
function sheetIn({ origin, xDir, yDir, zDir }: Plane, part: Part): Shell {
  const reach = 2 * part._extent();
  const corners = [
    [-reach, -reach],
    [reach, -reach],
    [reach, reach],
    [-reach, reach],
  ].map(([x, y]) => origin.add(xDir.mul(x!)).add(yDir.mul(y!)));
  const curves = Polyline(corners, { close: true })._copyCurves();
  return Shell._wrap(
    kernelCall('divide', () => k.create_planar_faces(curves, zDir.toArray()), HINT),
  );
}
