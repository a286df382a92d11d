import type { KernelFace, RadiusLaw, RoundRequest } from '@zorlen/nurbs-kernel';
import { isPlainRecord } from '@zorlen/core';
import { _bodyBytes, _carried } from '../guard/bundle.ts';
import { _isolatedValue } from '../guard/guard.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { KernelError } from '../kernel/errors.ts';
import { _orElse } from '../kernel/fallback.ts';
import { BrepHandle, scope } from '../kernel/handles.ts';
import { _isCrash } from '../kernel/native-failures.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { _convexities, _outerAnglesAlong } from '../topology/convexity.ts';
import type { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import { type ShapeList, _list } from '../topology/shape-list.ts';
import { Shell } from '../bodies/shell.ts';
import { _isPositive } from '../values/checks.ts';
import { _fmtPoint, _formatG, _reprValue } from '../values/text.ts';
import { _appliedBevels, _orNull, _prismBevel } from './bevels.ts';
import { _conicalBevel } from './conical-bevels.ts';
import { _rimBevels } from './rim-bevels.ts';
import { Part } from '../bodies/part.ts';
import { _mitredRounds } from './mitred-rounds.ts';
import { type RadiiByPlace, _checkRadiusLaw, _radiusLaw } from './radius-laws.ts';
import {
  type RoundOperation,
  _roundCall,
  _roundEdges,
  _roundVolumeBound,
  _withHint,
} from './round-executive.ts';
import { type RoomTaken, type SetBack, _NEAR_LIMIT, _checkRoundSizes } from './round-room.ts';
import { type EdgeSelection, _sharpEdges } from '../bodies/selection.ts';
import { _lawChains, _runOnHint, _tangentChains } from './tangent-edges.ts';

export interface RunOptions {
  /** Whether edges that continue the selected ones tangentially are treated too. They are by default. */
  propagate?: boolean;
}

declareOptions<RunOptions>('Part.filletPreview', 2, ['propagate']);

export interface FilletOptions extends RunOptions {
  /** The radius at the end of each run of edges, `radius` being the one at its start. */
  radius2?: number | null;
  /**
   * 1 for rounds that leave the faces tangentially, as arcs do; 2 for those that also begin with the faces' curvature. This
   * option, `fullness` and `setback` are for rounds of one radius along lines and arcs.
   */
  continuity?: number | null;
  /** How close the rounds come to the edge: 1 as close as arcs, more for fuller rounds, and less for flatter ones. */
  fullness?: number;
  /** Whether rounds run on into corners until they cut each other, instead of being blended there. */
  mitre?: boolean;
  /** How much farther from flat corners the rounds end than they have to, which makes these larger and softer. */
  setback?: number;
}
declareOptions<FilletOptions>('Part.fillet', 2, [
  'radius2',
  'propagate',
  'continuity',
  'fullness',
  'mitre',
  'setback',
]);

export interface ChamferOptions extends RunOptions {
  /** The length on the other face, `length` being the one on `face`. */
  length2?: number | null;
  /** Degrees between the bevel and `face`, instead of `length2`. */
  angle?: number | null;
  /** The face that `length` is measured on: by default the first one that all selected edges have in common. */
  face?: Face | null;
}
declareOptions<ChamferOptions>('Part.chamfer', 2, ['length2', 'angle', 'face', 'propagate']);

declare module '../bodies/part.ts' {
  interface Part {
    /**
     * The part with rounded edges. The radius is one for all edges, one for each, or one that changes along each run of
     * edges, told by places from 0 at its start to 1 at its end: `{ 0: 1, 0.5: 3, 1: 1 }`.
     */
    fillet(
      edges: EdgeSelection,
      radius: number | readonly number[] | RadiiByPlace,
      options?: FilletOptions | null,
    ): Part;
    /** The part with bevelled edges, by one length for all edges or one for each, measured on their faces. */
    chamfer(
      edges: EdgeSelection,
      length: number | readonly number[],
      options?: ChamferOptions | null,
    ): Part;
    /** A sheet for each edge, of the round that `fillet` would give it. The part stays as it is. */
    filletPreview(
      edges: EdgeSelection,
      radius: number,
      options?: RunOptions | null,
    ): ShapeList<Shell>;
    /** One run of the kernel on a copy, with the tests of its result. */
    _rounded(attempt: RoundAttempt): Part;
  }
}

interface RoundAttempt {
  readonly operation: Exclude<RoundOperation, 'fillet_preview'>;
  readonly edges: readonly Edge[];
  /** The largest radius or length of each edge. */
  readonly sizes: readonly number[];
  readonly request: RoundRequest;
  readonly hint: string;
  readonly propagate: boolean;
  /** Whether rounds all but touch each other. */
  readonly isTight: boolean;
}

attachMethods(Part, {
  fillet(selection, radius, options) {
    _opts('Part.fillet', options, arguments.length);
    const { radius2 = null, propagate = true, mitre = false } = options ?? {};
    const form = readForm(options ?? {});
    const isLaw = radius instanceof Map || isPlainRecord(radius);
    if (isLaw) _radiusLaw(radius);
    if (isLaw && radius2 !== null) {
      throw new TypeError(
        'fillet: give radius2 with one radius, or a {position: radius} law alone',
      );
    }
    this._requireValid('fillet');
    return scope(() => {
      const given = isLaw ? 1 : (radius as number | readonly number[]);
      const { edges, sizes } = select(this, selection, given, 'fillet', 'radius', propagate);
      const law = isLaw || radius2 !== null ? lawFor(edges, radius, radius2) : undefined;
      const largest = law ? edges.map(() => Math.max(...law.radii)) : sizes;
      const angles = normalAngles(edges);
      const setbacks = largest.map((size, at) => size * Math.tan(angles[at]! / 2));
      const taken = _checkRoundSizes(edges, setbacks, 'fillet', 'radius');
      if (mitre) {
        return _mitredRounds(this, edges, (places) => {
          const own = places.map((place) => edges[place]!);
          const radii = law ? radius : places.map((place) => sizes[place]!);
          return this.fillet(own, radii, { ...options, mitre: false });
        });
      }
      const attempt: RoundAttempt = {
        operation: 'fillet',
        edges,
        sizes: largest,
        request: {
          section: k.RoundSection.CIRCULAR,
          radii: law ? [law.radii[0]!] : oneOrAll(sizes),
          ...(law && { law }),
          ...form,
        },
        hint: isUsual(form)
          ? `the radius may be too large for the selected edges (it is up to ${_formatG(Math.max(...largest), 4)})`
          : 'these edges may take usual rounds alone: leave continuity, fullness and setback out, or round fewer edges at once',
        propagate,
        isTight: taken.share > _NEAR_LIMIT,
      };
      try {
        return roundedWithin(this, attempt, taken);
      } catch (error) {
        return orSmaller(this, attempt, taken, error);
      }
    });
  },

  chamfer(selection, length, options) {
    _opts('Part.chamfer', options, arguments.length);
    const { length2 = null, angle = null, face = null, propagate = true } = options ?? {};
    if (length2 !== null && angle !== null) {
      throw new TypeError('chamfer: give length2 or angle, not both');
    }
    if (length2 !== null && !_isPositive(length2)) throw notPositive('chamfer', 'length2');
    if (angle !== null && !_isPositive(angle)) throw notPositive('chamfer', 'angle');
    this._requireValid('chamfer');
    return scope(() => {
      const { edges, sizes } = select(this, selection, length, 'chamfer', 'length', propagate);
      const isSymmetric = length2 === null && angle === null;
      const angles = isSymmetric ? [] : normalAngles(edges);
      const references = isSymmetric ? [] : referenceFaces(this, edges, face);
      const seconds = isSymmetric
        ? []
        : edges.map(
            (edge, at) => _chamferSetbacks(edge, angles[at]!, sizes[at]!, length2, angle)[1],
          );
      const setbacks = sizes.map((size, at): SetBack => {
        const reference = references[at];
        if (!reference) return size;
        const other = edges[at]!.faces().find((one) => one._f !== reference);
        const first = new Face(this, reference)._identity();
        return new Map([
          [first, size],
          ...(other ? [[other._identity(), seconds[at]!] as const] : []),
        ]);
      });
      const largest = sizes.map((size, at) => Math.max(size, seconds[at] ?? 0));
      const taken = _checkRoundSizes(edges, setbacks, 'chamfer', 'length');
      const attempt: RoundAttempt = {
        operation: 'chamfer',
        edges,
        sizes: largest,
        request: {
          section: k.RoundSection.CHAMFER,
          radii: oneOrAll(sizes),
          ...(!isSymmetric && {
            radii2: oneOrAll(seconds),
            faces: ext.face_indices(this._brep, references),
          }),
        },
        hint: 'the length may be too large for the selected edges',
        propagate,
        isTight: taken.share > _NEAR_LIMIT,
      };
      try {
        return roundedWithin(this, attempt, taken);
      } catch (error) {
        if (!(error instanceof KernelError) || _isCrash(error)) throw error;
        // Bevels that can be cut off one by one don't need the kernel's own way.
        const tools = edges.map(
          (edge, at) => _prismBevel(edges, at, setbacks[at]!) ?? _conicalBevel(edge, setbacks[at]!),
        );
        const isLeft = (_: unknown, at: number) => tools[at] === null;
        const rims = _rimBevels(edges.filter(isLeft), setbacks.filter(isLeft));
        const bevelled =
          rims && _appliedBevels(this, [...tools.filter((tool) => tool !== null), ...rims]);
        return bevelled || orSmaller(this, attempt, taken, error);
      }
    });
  },

  filletPreview(selection, radius, options) {
    _opts('Part.filletPreview', options, arguments.length);
    this._requireValid('fillet_preview');
    requireEdgesFirst(selection, 'fillet_preview', 'radius');
    if (!_isPositive(radius)) throw notPositive('fillet_preview', 'radius');
    return scope(() => {
      const { propagate = true } = options ?? {};
      const { edges } = select(this, selection, radius, 'fillet_preview', 'radius', propagate);
      const items = edges.map((edge) => edge._e!);
      const here = () => ext.fillet_preview(this._brep, items, radius);
      const preview = () =>
        this._h.imported
          ? _isolatedValue('fillet_preview', here, () => ({
              op: 'fillet_preview',
              bodies: [_bodyBytes(this._brep)],
              tags: [_carried(this._brep)],
              edges: ext.edge_indices(this._brep, items),
              distance: radius,
            }))
          : here();
      const hint = 'the radius may be too large for the selected edges';
      const { name, color } = this;
      return _list(
        _roundCall('fillet_preview', preview, hint).map((sheet) =>
          Shell._wrap(sheet, { name, color }),
        ),
      );
    });
  },

  _rounded(attempt) {
    const { operation, edges, request, hint, propagate } = attempt;
    const [copy, , items] = ext.copy_with_map(
      this._brep,
      [],
      edges.map((edge) => edge._e!),
      [],
    );
    using handle = new BrepHandle(copy);
    const body = rounding(attempt.operation, edges, propagate, hint, () =>
      _roundEdges(operation, hint, copy, items, edges, request, this._h.imported),
    );
    const result = this._like(body === copy ? handle.release() : body);
    result._h.imported = this._h.imported;
    const problem = findProblem(this, result, attempt);
    if (problem === null) return result;
    throw new KernelError(operation, `kernel result is ${problem}`, null, hint);
  },
});

type RoundForm = Required<Pick<RoundRequest, 'continuity' | 'thumbweight' | 'setback'>>;

const isUsual = ({ continuity = 1, thumbweight = 1, setback = 0 }: Partial<RoundForm>) =>
  continuity === 1 && thumbweight === 1 && setback === 0;

function readForm({
  continuity,
  fullness = 1,
  mitre = false,
  setback = 0,
}: FilletOptions): RoundForm {
  const level = continuity ?? 1;
  if (level !== 1 && level !== 2) {
    throw new RangeError(`fillet: continuity is 1 or 2, got ${_reprValue(level)}`);
  }
  if (!_isPositive(fullness)) throw notPositive('fillet', 'fullness');
  if (setback !== 0 && !_isPositive(setback)) throw notPositive('fillet', 'setback');
  if (mitre && (level === 2 || setback > 0)) {
    throw new RangeError(
      'fillet: corners are not mitred with continuity 2 or a setback; leave mitre out to have them blended',
    );
  }
  return { continuity: level, thumbweight: fullness, setback };
}

/**
 * The share by which rounds are made smaller that take all the room there is. The kernel can't let a face vanish between
 * them, and so keeps a strip that is far too narrow to be seen or made.
 */
const STRIP = 1e-6;
const MESHABLE = 8e-6; // mm that such a strip is wide at least: the mesh of narrower ones has holes

/** The attempt as it is or, where it would leave a strip that can't be meshed, a trace smaller. */
function roundedWithin(part: Part, attempt: RoundAttempt, { left }: RoomTaken): Part {
  const isNarrow = left > 1e-9 && left < MESHABLE;
  const smaller = isNarrow && _orNull(() => part._rounded(smallerThan(attempt)));
  return smaller || part._rounded(attempt);
}

/** The attempt again, a trace smaller, where the failed one left nothing of a face. */
function orSmaller(part: Part, attempt: RoundAttempt, taken: RoomTaken, failure: unknown): Part {
  const isFull = taken.share > 1 - STRIP || taken.left < 2 * MESHABLE;
  if (!(failure instanceof KernelError) || _isCrash(failure)) throw failure;
  if (!isFull) {
    const hint = SHORT_SIDES[attempt.operation];
    throw haveSlightCorners(attempt.edges) ? _withHint(failure, hint) : failure;
  }
  const result = _orNull(() => part._rounded(smallerThan(attempt)));
  if (!result) throw failure;
  return result;
}

function smallerThan(attempt: RoundAttempt): RoundAttempt {
  const smaller = (sizes: readonly number[]) =>
    sizes.map((size) => size - Math.max(size * STRIP, MESHABLE));
  const { radii, radii2, law } = attempt.request;
  const request: RoundRequest = {
    ...attempt.request,
    radii: smaller(radii),
    ...(radii2 && { radii2: smaller(radii2) }),
    ...(law && { law: { ...law, radii: smaller(law.radii) } }),
  };
  return { ...attempt, request };
}

const SHORT_SIDES = {
  fillet:
    'the outline has short sides that meet at small angles, which the kernel cannot round at any size; draw it with arcs or as a spline',
  chamfer:
    'the outline has short sides that meet at small angles, which can only be bevelled together: select the whole rim of a flat face whose walls stand square to it, with one length',
};

const SLIGHT = 10; // degrees; the kernel fails at 4.5 and manages 15

/** Whether selected edges run on into each other all but straight. */
function haveSlightCorners(edges: readonly Edge[]): boolean {
  const ways = edges.flatMap((edge) => [
    { point: edge.start, way: edge.tangentAt(0) },
    { point: edge.end, way: edge.tangentAt(1).neg() },
  ]);
  const meetings = Map.groupBy(ways, ({ point }) =>
    point
      .toArray()
      .map((at) => at.toFixed(6))
      .join(),
  );
  return meetings.values().some(([one, other]) => {
    const turn = one && other ? 180 - one.way.angleTo(other.way) : 0;
    return turn > 0.01 && turn < SLIGHT;
  });
}

/** The sharp edges among the selected ones, with those that continue them, and a size for each. */
function select(
  part: Part,
  selection: EdgeSelection,
  given: number | readonly number[],
  what: string,
  sizeName: string,
  propagate: boolean,
): { edges: Edge[]; sizes: number[] } {
  requireEdgesFirst(selection, what, sizeName);
  const all = Array.isArray(given) ? (given as readonly number[]) : [given as number];
  if (all.length === 0 || !all.every(_isPositive)) throw notPositive(what, sizeName);
  const [found, resolved] = part._resolved(selection, given);
  const isOneEach = Array.isArray(resolved);
  if (isOneEach && resolved.length !== found.length) {
    throw new RangeError(
      `${what}: got ${resolved.length} sizes for ${found.length} edges; give one for all edges or one for each`,
    );
  }
  const sizes = new Map<string, number>();
  const once = found.filter((edge, at) => {
    const id = edge._identity();
    if (sizes.has(id)) return false;
    sizes.set(id, isOneEach ? (resolved as readonly number[])[at]! : (given as number));
    return true;
  });
  if (once.length === 0) throw new RangeError('no edges selected');
  const sharp = [..._sharpEdges(once, what)];
  const [edges, sources] = propagate ? _tangentChains(sharp) : [sharp, sharp.map((_, at) => at)];
  return { edges, sizes: sources.map((at) => sizes.get(sharp[at]!._identity())!) };
}

/** In other libraries, the size comes first or alone. */
function requireEdgesFirst(selection: unknown, what: string, sizeName: string): void {
  if (typeof selection !== 'number') return;
  throw new TypeError(
    `${what}: the edges come first and the ${sizeName} second, as in (part.edges(), ${_formatG(selection)})`,
  );
}

const notPositive = (what: string, sizeName: string) =>
  new RangeError(`${what}: the ${sizeName} must be positive`);

const oneOrAll = (sizes: readonly number[]) =>
  sizes.every((size) => size === sizes[0]) ? [sizes[0]!] : sizes;

function lawFor(edges: readonly Edge[], radius: unknown, radius2: number | null): RadiusLaw {
  if (radius2 !== null && !_isPositive(radius2)) throw notPositive('fillet', 'radius');
  if (radius2 !== null && typeof radius !== 'number') {
    throw new TypeError('fillet: give radius2 with one radius, not with one for each edge');
  }
  const chains = _lawChains(edges);
  const isClosed = edges.length === 1 && edges[0]!.isClosed;
  const law =
    radius2 !== null
      ? _radiusLaw(
          new Map([
            [0, radius as number],
            [1, radius2],
          ]),
        )
      : _radiusLaw(radius, isClosed);
  _checkRadiusLaw(edges, chains, new Set(law.radii).size > 1);
  return { chains, ...law };
}

/** Radians between the normals of each edge's faces, where they differ most. */
function normalAngles(edges: readonly Edge[]): number[] {
  return _outerAnglesAlong(edges, 9).map(
    (along) => (Math.max(0, ...along.map((angle) => Math.abs(angle - 180))) * Math.PI) / 180,
  );
}

function referenceFaces(part: Part, edges: readonly Edge[], face: Face | null): KernelFace[] {
  const [wanted] = face ? part._ownFaces(face) : [];
  const common = edges.reduce<readonly KernelFace[]>(
    (left, edge) => left.filter((one) => edge.faces().some(({ _f }) => _f === one)),
    edges[0]!.faces().map(({ _f }) => _f),
  )[0];
  const reference = wanted ?? common;
  const isOnAll = edges.every((edge) => edge.faces().some(({ _f }) => _f === reference));
  if (reference && isOnAll) return edges.map(() => reference);
  throw new RangeError(
    'chamfer: two sizes need a face that all selected edges lie on; bevel the edges of one face at a time',
  );
}

/** How far a bevel leaves the edge on the reference face and on the other one. `theta` lies between the normals. */
export function _chamferSetbacks(
  edge: Edge,
  theta: number,
  length: number,
  length2: number | null,
  angle: number | null,
): readonly [number, number] {
  if (angle === null) return [length, length2 ?? length];
  const wedge = Math.PI - theta;
  const tilt = (angle * Math.PI) / 180;
  if (wedge + tilt >= Math.PI - 1e-9) {
    const degrees = (wedge * 180) / Math.PI;
    throw new RangeError(
      `chamfer: a bevel at ${_formatG(angle, 4)} degrees to the reference face does not meet the other face of the edge from ${_fmtPoint(edge.start)} to ${_fmtPoint(edge.end)}, which meets it at ${_formatG(degrees, 4)} degrees; use an angle below ${_formatG(180 - degrees, 4)}`,
    );
  }
  return [length, (length * Math.sin(tilt)) / Math.sin(wedge + tilt)];
}

/** Tells more where the kernel refused an edge because it runs on into one that isn't selected. */
function rounding<Result>(
  operation: RoundOperation,
  edges: readonly Edge[],
  propagate: boolean,
  hint: string,
  step: () => Result,
): Result {
  try {
    return _roundCall(operation, step, hint);
  } catch (error) {
    if (propagate || !(error instanceof KernelError) || _isCrash(error)) throw error;
    const better = _runOnHint(edges, operation);
    throw better === null ? error : _withHint(error, better);
  }
}

// Rough measurements do: what they may be off by is known with them.
const ACCURACY = 1e-3;

/** The kernel's own test of so many faces would take a good part of the time that the rounds took. */
const MANY_FACES = 200;

/**
 * What is wrong with a rounded part, in words that follow "a body that is", or null. The kernel may give a wrong body
 * without a word, such as a box larger than before.
 */
function findProblem(before: Part, after: Part, attempt: RoundAttempt): string | null {
  const { operation, edges, sizes, request, isTight } = attempt;
  const flaw = after._shapeProblem();
  if (flaw !== null) return flaw;
  const old = before._props(ACCURACY);
  const now = _orElse(null, () => after._props(ACCURACY));
  if (!now) return 'broken';
  const problem = after._solidProblem(null, request.law !== undefined);
  if (problem !== null) return problem;
  const uncertain = (record: typeof old) =>
    Math.abs(record.volume) * Math.max(record.relative_error, 1e-9);
  const slack = uncertain(old) + uncertain(now);
  const removed = old.volume - now.volume;
  const kinds = new Set(_convexities(edges));
  const change = `of volume ${_formatG(now.volume)}, before ${_formatG(old.volume)}`;
  if (!kinds.has('concave') && !(removed > -slack)) return `larger than before (${change})`;
  if (!kinds.has('convex') && !(removed < slack)) return `smaller than before (${change})`;
  const shape = operation === 'chamfer' ? 'chamfer' : isUsual(request) ? 'circular' : 'blend';
  const bound = request.setback ? null : _roundVolumeBound(edges, sizes, shape);
  if (bound !== null && Math.abs(removed) > bound + slack) {
    return `changed by more than the rounds can take (${change})`;
  }
  // Faces that don't meet along a short edge make the volume uncertain by little, but by much of what the rounds took.
  const gap = now.gaps * now.volume - 2 * old.gaps * old.volume;
  if (gap > 0.01 * Math.abs(removed) + slack) return 'open between its faces';
  if (bound !== null && !isTight && k.brep_face_count(after._brep) > MANY_FACES) return null;
  const [report] = ext.check_brep(after._brep, 1);
  if (!report || ext.check_brep(before._brep, 1).length > 0) return null; // it was no better before
  return `broken (${report.message})`;
}
