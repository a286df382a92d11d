/*
 * Checks the sizes told for drawn edges against those of the exact solid they were drawn from. A
 * seeded solid takes two ways: OpenCascade gives a place and a size for its lines and arcs, and
 * the same solid, written out as BREP text, is loaded as a model. Each place is then looked up
 * among the drawn lines, and the edge found there is measured as a picked one would be. Places are
 * compared in metres, sizes in millimetres.
 */
import { LineSegments, Line3, Vector3 } from 'three';
import { expect, test } from 'vitest';
import {
  builtInOcctBuild,
  exploreShapes,
  initOcct,
  type OpenCascadeInstance,
  type TopoDS_Shape,
} from '../../../packages/opencascade/src/index.ts';
import { makeRandomSolid } from '../../../packages/plugins/brep/src/importing/fixtures/random-solids.ts';
import type { ShownModel } from '../geometry/shown-model.ts';
import { edgeAt } from './edges.ts';
import { describeEdge } from './features.ts';
import { measure } from './findings.ts';
import { showModel } from './fixtures/show-model.ts';
import { followRound } from './rounds.ts';

interface ExactEdge {
  /** A place on it, in metres. */
  readonly at: Vector3;
  readonly known: readonly [kind: 'length' | 'radius', millimetres: number];
}

/** The lines and arcs of a shape, as OpenCascade itself has them. */
function exactEdgesOf(oc: OpenCascadeInstance, shape: TopoDS_Shape): ExactEdge[] {
  return exploreShapes(oc, shape, 'TopAbs_EDGE').reduce<ExactEdge[]>((edges, found) => {
    const edge = oc.TopoDS.Edge(found);
    // A degenerated edge, as at the tip of a cone, has no curve in space to take a place from.
    if (oc.BRep_Tool.Degenerated(edge)) return edges;
    const curve = new oc.BRepAdaptor_Curve(edge);
    const [first, last] = [curve.FirstParameter(), curve.LastParameter()];
    const point = curve.Value(first + 0.43 * (last - first));
    const at = new Vector3(point.X(), point.Y(), point.Z()).divideScalar(1000);
    const { GeomAbs_Line, GeomAbs_Circle } = oc.GeomAbs_CurveType;
    const kind = curve.GetType();
    // A line's parameter runs in units of length: from 2 to 12, it is 10 mm long.
    if (kind === GeomAbs_Line) edges.push({ at, known: ['length', last - first] });
    // A circle's parameter is its angle in radians, so arcs of up to about 11 degrees are left
    // out.
    if (kind === GeomAbs_Circle && last - first > 0.2) {
      edges.push({ at, known: ['radius', curve.Circle().Radius()] });
    }
    return edges;
  }, []);
}

/** What a click there would tell. Gives nothing where no edge is drawn, as along the seam of a cylinder. */
function toldAt(model: ShownModel, place: Vector3) {
  // The first distance is also the limit, 0.1 mm: an exact place on an arc lies a little beside
  // the straight lines drawn for it. If none is nearer, `shape` stays undefined.
  const nearest = { distance: 1e-4, shape: undefined as LineSegments | undefined, line: 0 };
  model.pointable.traverse((shape) => {
    if (!(shape instanceof LineSegments)) return;
    const ends = shape.geometry.attributes['position']!;
    const [segment, foot] = [new Line3(), new Vector3()];
    for (let line = 0; line < ends.count / 2; line += 1) {
      segment.start.fromBufferAttribute(ends, 2 * line);
      segment.end.fromBufferAttribute(ends, 2 * line + 1);
      // This moves `segment` itself, which is why both ends are read anew for each line.
      segment.applyMatrix4(shape.matrixWorld).closestPointToPoint(place, true, foot);
      const distance = foot.distanceTo(place);
      if (distance < nearest.distance) Object.assign(nearest, { distance, shape, line });
    }
  });
  const { shape, line } = nearest;
  return shape && measure(describeEdge(followRound(shape, edgeAt(shape, line))))[0];
}

test.each([10, 18])('edges of random solid %i have their exact sizes', async (seed) => {
  const ignore = () => undefined;
  const oc = await initOcct({ ...builtInOcctBuild('single'), onOutput: ignore, onError: ignore });
  const solid = makeRandomSolid(oc, seed);
  const file = new TextEncoder().encode(oc.BRepToolsWrapper.Write(solid));
  const model = await showModel('solid.brep', file);
  const wrong: string[] = [];
  let count = 0;
  for (const { at, known } of exactEdgesOf(oc, solid)) {
    const told = toldAt(model, at);
    if (!told) continue;
    count += 1;
    // A whole circle tells its diameter, so 0.012 m becomes a radius of 6 mm.
    const value = 1000 * (told.kind === 'diameter' ? told.value / 2 : told.value);
    const kind = told.kind === 'diameter' ? 'radius' : told.kind;
    // A curve not recognised as an arc also tells a length, but marked as about, and counts as
    // wrong.
    const isRight = kind === known[0] && Math.abs(value - known[1]) < 0.02 && !told.isAbout;
    if (!isRight)
      wrong.push(`${kind} ${value}${told.isAbout ? ' about' : ''} in place of ${known.join(' ')}`);
  }
  expect(wrong).toEqual([]);
  // Without this, a model in which no edge is found would pass.
  expect(count).toBeGreaterThan(0);
});
