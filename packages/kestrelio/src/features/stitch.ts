import { _held } from '../topology/body.ts';
import { type BodySelection, _bodies } from '../bodies/operands.ts';
import { kernelCall } from '../kernel/calls.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, _withOptions, declareOptions } from '../kernel/options.ts';
import { Part } from '../bodies/part.ts';
import { Shell } from '../bodies/shell.ts';
import { BoundBox } from '../values/box.ts';
import { _isPositive } from '../values/checks.ts';
import { _reprValue } from '../values/text.ts';

export interface StitchOptions {
  /** How far apart edges may lie to be joined. Without, it grows with the size of the pieces. */
  tolerance?: number | null;
  /** Whether to tell what was joined. */
  report?: boolean;
}
declareOptions<StitchOptions>('stitch', Infinity, ['tolerance', 'report']);

/** What stitching joined. */
export class StitchReport {
  /** Pairs of border edges that became one. */
  readonly sewnEdges: number;
  /** Edges that belong to one face alone: the outer border, and those without a partner. */
  readonly openEdges: number;
  /** The largest distance that was closed. */
  readonly maxGap: number;
  /** Faces of a sheet that were turned over to look to the same side as their neighbours. */
  readonly turnedFaces: number;
  /** How far apart edges could lie. */
  readonly tolerance: number;

  constructor(
    sewnEdges: number,
    openEdges: number,
    maxGap: number,
    turnedFaces: number,
    tolerance: number,
  ) {
    this.sewnEdges = sewnEdges;
    this.openEdges = openEdges;
    this.maxGap = maxGap;
    this.turnedFaces = turnedFaces;
    this.tolerance = tolerance;
  }
}

/**
 * Bodies and faces joined along the edges that they have in common: a sheet, or a part where they enclose a volume. The
 * options come last.
 */
export function stitch(
  ...items: [...items: BodySelection[], options: StitchOptions & { readonly report: true }]
): [body: Part | Shell, report: StitchReport];
export function stitch(...items: (BodySelection | StitchOptions)[]): Part | Shell;
export function stitch(
  ...items: (BodySelection | StitchOptions)[]
): Part | Shell | [Part | Shell, StitchReport] {
  const [selection, options] = _withOptions<BodySelection, StitchOptions>(items);
  _opts('stitch', options);
  return scope(() => {
    const pieces = _bodies(selection, 'stitch');
    if (pieces.length === 0) throw new RangeError('nothing to stitch');
    const { tolerance: given = null } = options;
    if (given !== null && !_isPositive(given)) {
      throw new RangeError(
        `stitch: the tolerance must be a positive distance, got ${_reprValue(given)}`,
      );
    }
    let result: ReturnType<typeof ext.stitch_faces>;
    const sewn = _held(ext.combine(pieces.map(({ _brep }) => _brep)), (handle) => {
      const tolerance = given ?? Math.max(1e-4 * diagonalOf(handle.brep), 1e-7);
      const hint = 'the pieces may not meet within the tolerance';
      result = kernelCall('stitch', () => ext.stitch_faces(handle.brep, tolerance), hint);
      handle.imported = pieces.some(({ _h }) => _h.imported);
    });
    const { sewn: edges, open, vertex_gap, edge_gap, turned, tolerance } = result!;
    const body = (open === 0 && asPart(sewn.brep)) || Shell._wrap(sewn);
    if (!options.report) return body;
    const gap = Math.max(vertex_gap, edge_gap);
    const turnedFaces = open === 0 ? 0 : turned; // what closes looks outward, however its faces lay
    return [body, new StitchReport(edges, open, gap, turnedFaces, tolerance)];
  });
}

function diagonalOf(brep: number): number {
  const box = k.brep_bounding_box(brep, true);
  return new BoundBox(box.slice(0, 3), box.slice(3)).diagonal;
}

/** A closed sheet as a part, unless that isn't sound. */
function asPart(brep: number): Part | null {
  const part = Part._wrap(k.copy_brep(brep));
  return part._solidProblem() === null ? part : null;
}
