import { attachMethods } from '../values/attach-methods.ts';
import { _crashOf, _isCrash } from '../kernel/native-failures.ts';
import { scope } from '../kernel/handles.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import type { Part } from '../bodies/part.ts';
import '../booleans/booleans.ts';
import type { Shell } from '../bodies/shell.ts';
import { _requireRegion } from '../sketches/regions.ts';
import { Sketch } from '../bodies/sketch.ts';
import '../sketches/solids.ts';
import type { Edge } from '../topology/edge.ts';
import type { Wire } from '../topology/wire.ts';
import type { Axis } from '../values/axis.ts';
import { _fmtPoint, _formatG } from '../values/text.ts';
import { type PointLike, Vector } from '../values/vector.ts';
import { type Axes, _closingGain, _placement, _rotation, _turn } from './frames.ts';
import {
  type ScaleLaw,
  type ScaleSetting,
  type TwistSetting,
  _Law,
  _frameLaw,
  _scaleLaw,
} from './laws.ts';
import { type ProfileShape, _asSketch, _openCurve } from './profiles.ts';
import { _attempt, _bendError, _requireApart } from './sweep-checks.ts';
import { _CURVATURE_HINT, _framedSurface, _swept } from './sweep-edge.ts';
import { type SweepPath, _closureOf, _joinedRun, _pathEdges, _tangentRuns } from './sweep-path.ts';
import { type AnchorSetting, _openFrame, _profileFrame } from './sweep-profile.ts';
import {
  _afreshSweep,
  _analyticSweep,
  _carriedSweep,
  _formerSweep,
  _isRound,
  _mitredSweep,
  _planeNormal,
  _ringPieces,
  _splitSweep,
} from './sweep-variants.ts';

export interface SweepOptions {
  /** Whether the profile is turned to face along the path, and turns with it. Else it is swept as it lies. */
  orient?: boolean;
  /** Whether it only moves, without turning. */
  translational?: boolean;
  /**
   * Whether corners of the path are mitred, which a flat path allows whose profile keeps its form. By default they are
   * where that is possible; else each piece ends square at the corner.
   */
  sharpCorners?: boolean | null;
  /** What the profile keeps its attitude to: a direction, or with "frenet" the side to which the path bends. */
  up?: PointLike | Axis | 'frenet' | null;
  /** Degrees by which it turns about the path on the way, or at each fraction of the path's length. */
  twist?: TwistSetting;
  /** Its size from start to end, by points [t, s], or at each fraction of the path's length. */
  scale?: ScaleSetting | null;
  /** Its point that goes on the path. */
  anchor?: AnchorSetting;
}
const optionNames = [
  'orient',
  'translational',
  'sharpCorners',
  'up',
  'twist',
  'scale',
  'anchor',
] as const;
declareOptions<SweepOptions>('sweep', 2, optionNames);
declareOptions<SweepOptions>('Sketch.sweep', 1, optionNames);

declare module '../bodies/sketch.ts' {
  interface Sketch {
    /** The solid that the region sweeps along a path. */
    sweep(path: SweepPath, options?: SweepOptions | null): Part;
  }
}

attachMethods(Sketch, {
  sweep(path, options) {
    _opts('Sketch.sweep', options, arguments.length);
    return sweep(this, path, options);
  },
});

/** Moves a profile along a path: a region sweeps a solid, an open curve a sheet. */
export function sweep(profile: Sketch, path: SweepPath, options?: SweepOptions | null): Part;
export function sweep(
  profile: ProfileShape,
  path: SweepPath,
  options?: SweepOptions | null,
): Part | Shell;
export function sweep(
  profile: ProfileShape,
  path: SweepPath,
  options?: SweepOptions | null,
): Part | Shell {
  _opts('sweep', options, arguments.length);
  const { orient = true, translational = false, sharpCorners = null } = options ?? {};
  const { up = null, twist = 0, anchor = 'center' } = options ?? {};
  return scope(() => {
    const plan: Plan = {
      turn: orient && !translational,
      orient,
      translational,
      sharpCorners,
      law: _frameLaw(up, twist, orient, translational),
      scale: _scaleLaw(options?.scale),
      anchor,
    };
    const edges = _pathEdges(path);
    const curve = _openCurve(profile);
    return curve ? sweepSheet(curve, edges, plan) : sweepRegion(_asSketch(profile), edges, plan);
  });
}

interface Plan {
  readonly orient: boolean;
  readonly translational: boolean;
  /** Whether the profile is turned to face along the path's start. */
  readonly turn: boolean;
  readonly sharpCorners: boolean | null;
  readonly law: _Law | null;
  readonly scale: ScaleLaw | null;
  readonly anchor: AnchorSetting;
}

function checkClosingScale(scale: ScaleLaw): void {
  const [start, end] = [scale(0), scale(1)];
  if (Math.abs(start - end) <= 1e-9 * start) return;
  throw new RangeError(
    `sweep: the path is closed, so the scale must end as it starts; it goes from ${_formatG(start)} to ${_formatG(end)}`,
  );
}

function sweepSheet(wire: Wire, edges: readonly Edge[], plan: Plan): Shell {
  const runs = _tangentRuns(edges);
  if (runs.length > 1) {
    throw new RangeError(
      `sweep: an open profile makes a sheet along a path without corners; round the one at ${_fmtPoint(runs[1]![0]!.start)}`,
    );
  }
  const edge = _joinedRun(edges);
  const { law, scale, anchor, turn, translational } = plan;
  if (turn) return _framedSurface(wire, edge, law, scale, anchor);
  const [axes, origin] = _openFrame(wire, edge.tangentAt(0), anchor);
  const local = wire.moved(_placement(axes, origin).inverse());
  const placement = _placement(axes, edge.start);
  return _swept(local, edge, placement, translational, false, null, [0, 1], scale);
}

function sweepRegion(sketch: Sketch, edges: readonly Edge[], plan: Plan): Part {
  _requireRegion(sketch, 'sweep');
  const { law, scale, anchor, turn, translational, sharpCorners } = plan;
  const isPlain = !law && !scale;
  if (isPlain && edges.length === 1) {
    const solid = _analyticSweep(sketch, edges[0]!, turn, anchor);
    if (solid) return solid;
  }
  const closure = _closureOf(edges);
  const hasCorners = _tangentRuns(edges).length > 1 || closure === 'corner';
  if (hasCorners && sharpCorners !== false) {
    const canMitre = isPlain && !translational && _planeNormal(edges) !== null;
    if (sharpCorners) {
      if (canMitre) return _mitredSweep(sketch, edges, turn, anchor);
      throw new RangeError(
        'sweep: sharpCorners needs a path that lies in a plane, and no up, twist, scale or translational',
      );
    }
    const mitred = canMitre ? _attempt(() => _mitredSweep(sketch, edges, turn, anchor)) : null;
    if (mitred) return mitred;
  }
  return sweepOnward(sketch, edges, plan, closure === 'tangent' && !hasCorners);
}

/** Sweeps with the profile carried along the path, or where the kernel can't do that, piece by piece. */
function sweepOnward(
  sketch: Sketch,
  edges: readonly Edge[],
  { law, scale, anchor, orient, turn, translational }: Plan,
  tangentClosure: boolean,
): Part {
  const hint = _CURVATURE_HINT;
  const t0 = edges[0]!.tangentAt(0);
  const [own, origin] = _profileFrame(sketch, t0, anchor);
  const local = sketch.moved(_placement(own, origin).inverse());
  if (!turn) checkLeavesPlane(own[2], translational ? edges : edges.slice(0, 1));
  const axes = turn ? (own.map(_turn(own[2], t0)) as unknown as Axes) : own;
  if (tangentClosure && scale) checkClosingScale(scale);
  if (tangentClosure && law) checkClosingTwist(local, law);
  if (!translational && axes[2].dot(t0) > 1 - 1e-9) _requireApart(local, edges, scale);
  const ring = tangentClosure ? _ringPieces(local, edges, law) : edges;
  const closing = tangentClosure && turn ? closingLaw(law, ring, axes) : law;
  const carried = (halved: boolean) => {
    const closes = tangentClosure && !halved;
    const pieces = closes ? ring : edges;
    return _carriedSweep(local, pieces, axes, halved, closes, translational, hint, closing, scale);
  };
  try {
    return carried(false);
  } catch (error) {
    if (_isCrash(error)) throw _crashOf(error);
    const others = [
      () => (edges.length > 1 ? carried(true) : null),
      () =>
        edges.length === 1 && !law
          ? _splitSweep(local, edges[0]!, axes, translational, hint, scale)
          : null,
      // Where pieces meet, these two only keep the attitude of a round profile, or along a flat path.
      () =>
        !law && _isRound(local)
          ? _afreshSweep(local, edges, axes, orient, translational, hint, scale)
          : null,
      () =>
        !law && !scale && _planeNormal(edges)
          ? _formerSweep(sketch, origin, edges, orient, translational, hint)
          : null,
    ];
    for (const other of others) {
      const part = _attempt(other);
      if (part) return part;
    }
    throw _bendError(error, local, edges, hint);
  }
}

/** Along a line in its own plane, a profile that isn't turned sweeps nothing. */
function checkLeavesPlane(normal: Vector, edges: readonly Edge[]): void {
  const flat = edges.find(
    (edge) => edge.geomType === 'line' && Math.abs(normal.dot(edge.direction)) <= 1e-9,
  );
  if (!flat) return;
  throw new RangeError(
    `sweep: ${flat.toString()} of the path lies in the profile's plane, so that nothing is swept there; let the profile turn with the path, or draw it in another plane`,
  );
}

/** The law with which the profile comes back as it left, for it may come back turned around a path through space. */
function closingLaw(law: _Law | null, edges: readonly Edge[], axes: Axes): _Law | null {
  if (law && law.mode !== 'rmf') return law;
  const gain = _closingGain([edges], axes);
  if (!law && Math.abs(gain) < 1e-7) return null;
  return (law ?? new _Law('rmf', null, null)).withTurn(gain);
}

/** A closed path needs a profile that lies on its own start after the twist. */
function checkClosingTwist(local: Sketch, law: _Law): void {
  const turn = _rotation(new Vector(0, 0, 1), law.closingTwist);
  const edges = local.edges();
  const tolerance = 1e-6 * Math.max(1, local.bbox().diagonal);
  const fits = edges.every((edge) =>
    [0, 0.3, 0.5].every((at) => {
      const point = turn(edge.pointAt(at));
      return edges.some((other) => other.distanceTo(point) <= tolerance);
    }),
  );
  if (fits) return;
  const degrees = _formatG((law.closingTwist * 180) / Math.PI);
  throw new RangeError(
    `sweep: the path is closed, and the profile doesn't fit its own start after a twist of ${degrees} degrees; choose one that turns it onto itself`,
  );
}
