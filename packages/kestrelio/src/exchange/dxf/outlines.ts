/*
 * Reads a drawing either as wires or as the region its outlines enclose. Both ways begin with the
 * same preparation, which yields curves and the chains that refer to them by index. Wires are made
 * of every chain, open or closed, whereas a region uses only closed ones that enclose an area. For
 * a region, points along the loops decide how they nest, while edges are made on demand, after the
 * curves have been brought into a plane. If the kernel refuses the outlines, they are split where
 * they cross themselves and built once more.
 */
import { ThreePointArc } from '../../curves/arcs.ts';
import { Line } from '../../curves/lines.ts';
import { kernelCall } from '../../kernel/calls.ts';
import { KernelError, ModelingError } from '../../kernel/errors.ts';
import { _orElse } from '../../kernel/fallback.ts';
import { scope } from '../../kernel/handles.ts';
import { ext } from '../../kernel/module.ts';
import { _isCrash } from '../../kernel/native-failures.ts';
import { _opts, declareOptions } from '../../kernel/options.ts';
import { build, plan } from '../../sketches/loop-plan.ts';
import type { Point2 } from '../../sketches/polygons.ts';
import type { Sketch } from '../../bodies/sketch.ts';
import { _canonicalCurve, _freed } from '../../topology/curves.ts';
import { Edge } from '../../topology/edge.ts';
import { _mergedLines } from '../../topology/merged-lines.ts';
import { type ShapeList, _list } from '../../topology/shape-list.ts';
import { Wire, _pointsAlong } from '../../topology/wire.ts';
import { _readFile } from '../../values/files.ts';
import type { Matrix } from '../../values/matrices.ts';
import { Plane } from '../../values/plane.ts';
import type { PointLike, Vector } from '../../values/vector.ts';
import type { Chain } from '../../topology/chains.ts';
import { _edge } from './curve-edges.ts';
import { type _Curve, transformed } from './curve-record.ts';
import { type Loop, areaOf, loopsOf } from './loops.ts';
import { tellOfOpenChains } from './open-outlines.ts';
import { READ_DXF_OPTIONS, type ReadDxfOptions, _prepared } from './prepare.ts';
import { _withoutCrossings } from './self-crossings.ts';

export type { ReadDxfOptions };

// The 1 is the place of the options among the arguments, counted from 0.
for (const name of ['fromDxf', 'importDxf', 'fromDxfWires', 'importDxfWires']) {
  declareOptions<ReadDxfOptions>(name, 1, READ_DXF_OPTIONS);
}

/** The region within the outlines of a DXF drawing. Outlines in others are holes. */
export function fromDxf(data: unknown, options?: ReadDxfOptions | null): Sketch {
  _opts('fromDxf', options, arguments.length);
  return sketchOf(data, options, 'fromDxf');
}

/** The region within the outlines of the DXF drawing at a path. */
export function importDxf(path: string, options?: ReadDxfOptions | null): Sketch {
  _opts('importDxf', options, arguments.length);
  return sketchOf(_readFile(path, 'importDxf'), options, 'importDxf');
}

/** The curves of a DXF drawing, joined where they meet. Closed wires come first. */
export function fromDxfWires(data: unknown, options?: ReadDxfOptions | null): ShapeList<Wire> {
  _opts('fromDxfWires', options, arguments.length);
  return _wires(data, options ?? {}, 'fromDxfWires');
}

/** The curves of the DXF drawing at a path, joined where they meet. Closed wires come first. */
export function importDxfWires(path: string, options?: ReadDxfOptions | null): ShapeList<Wire> {
  _opts('importDxfWires', options, arguments.length);
  return _wires(_readFile(path, 'importDxfWires'), options ?? {}, 'importDxfWires');
}

export function _wires(data: unknown, options: ReadDxfOptions, what: string): ShapeList<Wire> {
  const [curves, chains] = _prepared(data, options, what);
  return scope(() => {
    // Two passes rather than a sort: within the closed and the open ones, chains keep their order.
    const inOrder = [true, false].flatMap((closed) =>
      chains.filter((chain) => chain.closed === closed),
    );
    return _list(inOrder.map((chain) => Wire._raw(edgesOf(chain, curves, what))));
  });
}

function edgesOf(chain: Chain, curves: readonly _Curve[], what: string): Edge[] {
  return chain.curves.map(([at, reversed]) => {
    const edge = _edge(curves[at]!, what);
    // Edges have to follow the chain, whichever way their curves were drawn.
    return reversed ? edge.reversed() : edge;
  });
}

function sketchOf(data: unknown, options: ReadDxfOptions | null | undefined, what: string): Sketch {
  const prepared = _prepared(data, options ?? {}, what);
  // Comes before the region is built, so the warning is given even if building then fails.
  tellOfOpenChains(prepared, what);
  return scope(() => {
    const [drawn, chains, , , tolerance] = prepared;
    const loops = loopsOf(chains, drawn);
    const [curves, plane] = flattened(drawn, loops, tolerance, what);
    // Used by both attempts below; each call makes the edges afresh.
    const edgesOfLoop = ({ chain }: Loop) => joinedUp(edgesOf(chain, curves, what), what);
    const outlines = loops.map((loop): Outline => {
      return { points: loop.points, edges: () => edgesOfLoop(loop) };
    });
    try {
      return regionWithin(outlines, plane, what);
    } catch (error) {
      // Only a refusal by the kernel is worth a second attempt. Crashes and other errors go
      // straight to the caller, as does a failure of that second attempt.
      if (_isCrash(error) || !(error instanceof KernelError)) throw error;
      // Outlines that cross themselves bound no faces, but their loops do.
      const simple = loops.flatMap((loop) => _withoutCrossings(edgesOfLoop(loop), tolerance));
      const simpleOutlines = simple.map((edges): Outline => {
        // The points taken before belong to whole loops, so the split ones need their own, from
        // their edges.
        const points = edges.flatMap((edge) => _pointsAlong(edge));
        return { points, edges: () => joinedUp(edges, what) };
      });
      return regionWithin(simpleOutlines, plane, what);
    }
  });
}

interface Outline {
  readonly points: readonly PointLike[];
  /** The outline's edges, made anew each time: drawings may have a hundred thousand. */
  edges(): readonly Edge[];
}

function regionWithin(outlines: readonly Outline[], plane: Plane, what: string): Sketch {
  const polygons = outlines.map(({ points }) =>
    points.map((point): Point2 => {
      // Nesting is worked out in the plane's own x and y, whatever way the plane is tilted.
      const { x, y } = plane.toLocal(point);
      return [x, y];
    }),
  );
  // Looks an outline up by number, so polygons and outlines must stay in the same order.
  const curvesOf = (outline: number) =>
    scope(() => _mergedLines(Wire._raw(outlines[outline]!.edges()))._copyCurves());
  // The areas carry a sign, positive for a counterclockwise polygon, and so also tell which way
  // each outline runs.
  return build(plan(polygons, 'evenodd', polygons.map(areaOf)), curvesOf, plane, what);
}

/** Where the outlines lie, and the curves brought exactly there if they are level but for the tolerance. */
function flattened(
  curves: readonly _Curve[],
  loops: readonly Loop[],
  tolerance: number,
  what: string,
): [readonly _Curve[], Plane] {
  const [first] = loops;
  // Without loops there is nothing to bring into line, and any plane will do.
  if (!first) return [curves, Plane.XY];
  // Every height is measured against that of the first point, not against a mean, so the order of
  // the loops can matter.
  const height = first.points[0]![2];
  const isLevel = loops.every(({ points }) =>
    points.every(([, , z]) => Math.abs(z - height) <= tolerance),
  );
  if (!isLevel) {
    // Tilted drawings take the plane of their first loop and keep their curves as they are. Where
    // that loop has no plane, the drawing is refused.
    const plane = _orElse(null, () => Wire._raw(edgesOf(first.chain, curves, what)).plane());
    if (plane) return [curves, plane];
    throw new ModelingError(
      `${what}: the outlines do not lie in one plane; read them as wires, with fromDxfWires`,
    );
  }
  // Keeps x and y and replaces z by the height: a point at 5.00001 comes to lie at 5 if the first
  // one does. All curves are moved, even those in no loop, so that the indices in the chains stay
  // valid.
  const level: Matrix = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, height, 0, 0, 0, 1];
  return [
    curves.map((curve) => transformed(curve, level)),
    height === 0 ? Plane.XY : Plane.XY.offset(height),
  ];
}

/** Edges of a loop, each from exactly where the last one ends: arcs that were drawn apart don't meet by themselves. */
function joinedUp(edges: readonly Edge[], what: string): Edge[] {
  // A lone edge would come before itself below.
  if (edges.length === 1) return [...edges];
  return edges.map((edge, at) => {
    // For the first edge, `at(-1)` gives the last one, which closes the loop. Only starts are
    // moved and ends stay put, so an edge can rely on the end of the one before, even if that one
    // is changed too.
    const start = edges.at(at - 1)!.end;
    return edge.start.distanceTo(start) <= 1e-9 ? edge : startedAt(edge, start, what);
  });
}

function startedAt(edge: Edge, start: Vector, what: string): Edge {
  if (edge.geomType === 'line') return Line(start, edge.end);
  // Through the new start and the old middle and end, the edge stays a circle, if with a slightly
  // different centre and radius.
  if (edge.geomType === 'circle') return ThreePointArc(start, edge.pointAt(0.5), edge.end);
  return _freed([edge._copyCurve()], ([copy]) => {
    const { poles, knots, degree, weights } = ext.curve_data(copy!, true);
    // The curve starts at its first pole, so moving that one shifts the start and leaves the end
    // where the next edge expects it. The knots and weights stay as they were.
    const moved = [start.toArray(), ...poles.slice(1)];
    return Edge._fromCurve(kernelCall(what, () => _canonicalCurve(moved, knots, degree, weights)));
  });
}
