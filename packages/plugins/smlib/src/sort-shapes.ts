import { isPlainRecord } from '@zorlen/core';
import type { Edge, ShapeList } from '@zorlen/kestrelio';
import type { Point } from './edges/nurbs-curve.ts';
import { sampleCurve, sampleNurbs } from './edges/sample-curve.ts';
import type {
  DrawingEntry,
  DrawnShape,
  MeshableShape,
  ShapeConfig,
  SmlibHandle,
} from './handle.ts';
import type { SmlibKernelContext } from './context.ts';
import { isMeshableShape, normalizeRenderShapes, type NamingOptions } from './shapes.ts';

/** What a model returned: bodies, faces and meshes for the model's view, edges and wires as drawings. */
export function sortShapes(
  context: SmlibKernelContext,
  output: unknown,
  naming: NamingOptions,
): Pick<SmlibHandle, 'shapes' | 'drawings'> {
  const { library } = context;
  const configs = normalizeRenderShapes(library, joinOutlines(context, output), naming);
  const isModel = (config: ShapeConfig): config is ShapeConfig<MeshableShape> =>
    isMeshableShape(library, config.shape);
  const isDrawing = (config: ShapeConfig): config is ShapeConfig<DrawnShape> => !isModel(config);
  const shapes = configs.filter(isModel);
  for (const config of shapes) refuseDisposed(config);
  return { shapes, drawings: configs.filter(isDrawing).map((config) => draw(context, config)) };
}

/**
 * Outlines and silhouettes are lists of edges. Each is one drawing, with its loops one after the other. So is a list that a
 * model has put together, as `[...view.visible, ...view.hidden]`, if it is one of several.
 */
function joinOutlines(context: SmlibKernelContext, output: unknown, isInner = false): unknown {
  const { Edge, ShapeList, Wire } = context.library;
  if (isPlainRecord(output) && output['shape'] instanceof ShapeList) {
    const shape = joinOutlines(context, output['shape']);
    return Array.isArray(shape) ? output : { ...output, shape };
  }
  if (!Array.isArray(output)) return output;
  const isList = isInner || output instanceof ShapeList;
  if (!isList || output.length === 0 || !output.every((item) => item instanceof Edge)) {
    return Array.from(output, (item) => joinOutlines(context, item, true));
  }
  const loops = context.host._joinedWires(ShapeList.from(output) as ShapeList<Edge>);
  return Wire._raw(loops.flatMap((loop) => loop._edges));
}

function refuseDisposed({ shape, name }: ShapeConfig): void {
  const owner = '_owner' in shape ? shape._owner : shape;
  if (owner && '_h' in owner && owner._h?.alive === false) {
    throw new TypeError(`The model disposed the shape "${name}" and then returned it.`);
  }
}

const DETAIL = 5000; // how many times longer a drawing is than it may be off its curves
const MAX_TURN = 10;

function draw(
  { host: { k } }: SmlibKernelContext,
  { shape, name, color, opacity, strokeType }: ShapeConfig<DrawnShape>,
): DrawingEntry {
  const linearTolerance = Math.max(shape.bbox().diagonal, 1e-3) / DETAIL;
  const tolerances = { linearTolerance, angularTolerance: MAX_TURN };

  function sample(edge: Edge): Point[] {
    const curve = edge._curve();
    const record = k.curve_data(curve);
    const evaluate = (parameter: number) => k.curve_evaluate(curve, parameter);
    const range = edge._range();
    if (record.kind === 'line') return range.map(evaluate);
    return record.kind === 'bspline'
      ? sampleNurbs(record, range, tolerances)
      : sampleCurve(evaluate, range, tolerances);
  }

  const polylines = shape.edges().map((edge) => {
    const points = sample(edge);
    return edge._rev ? points.toReversed() : points;
  });
  return {
    name,
    polylines: joinPolylines(polylines, linearTolerance),
    ...(color !== undefined && { color }),
    ...(opacity !== undefined && { opacity }),
    ...(strokeType !== undefined && { strokeType }),
  };
}

/** Lets the dashes of a wire run on from one edge to the next. */
function joinPolylines(polylines: readonly Point[][], tolerance: number): Point[][] {
  const joined: Point[][] = [];
  for (const points of polylines) {
    const end = joined.at(-1)?.at(-1);
    const [x, y, z] = points[0]!;
    const goesOn = end && Math.hypot(end[0] - x, end[1] - y, end[2] - z) <= tolerance;
    if (goesOn) joined.at(-1)!.push(...points.slice(1));
    else joined.push([...points]);
  }
  return joined;
}
