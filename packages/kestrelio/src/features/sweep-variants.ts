import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { ext, k } from '../kernel/module.ts';
import { Part } from '../bodies/part.ts';
import { _requireSolid } from '../bodies/require-solid.ts';
import { Shell } from '../bodies/shell.ts';
import type { Sketch } from '../bodies/sketch.ts';
import { _freed } from '../topology/curves.ts';
import type { Edge } from '../topology/edge.ts';
import { Wire } from '../topology/wire.ts';
import { Axis } from '../values/axis.ts';
import { _formatG } from '../values/text.ts';
import { Vector } from '../values/vector.ts';
import {
  type Axes,
  _across,
  _axesAround,
  _placement,
  _rotationMinimizing,
  _samplesOf,
  _turn,
} from './frames.ts';
import type { ScaleLaw, _Law } from './laws.ts';
import { _attempt, _reachOf, _soundPiece, _soundSolid } from './sweep-checks.ts';
import { _curvesOf, _swept } from './sweep-edge.ts';
import { _halves, _joinedRun, _spansOf, _split, _tangentRuns } from './sweep-path.ts';
import { type AnchorSetting, _profileFrame } from './sweep-profile.ts';

/*
 * Ways to sweep a region along a whole path. `axes` are those of the profile at the path's start, and `local` is the
 * profile in its own frame, its anchor at the origin and its normal along z.
 */

const _CORNER_HINT = "the profile may be too large for the path's corners";

const turned = (axes: Axes, turn: (vector: Vector) => Vector) => axes.map(turn) as unknown as Axes;

/**
 * Sweeps along one line or arc as an extrusion or a revolution, whose faces are planes, cylinders, cones, spheres and tori.
 * Null where it can't be one.
 */
export function _analyticSweep(
  sketch: Sketch,
  edge: Edge,
  turn: boolean,
  anchor: AnchorSetting = 'center',
): Part | null {
  const isLine = edge.geomType === 'line';
  if (!isLine && !(edge.geomType === 'circle' && turn)) return null;
  const t0 = edge.tangentAt(0);
  const [own, origin] = _profileFrame(sketch, t0, anchor);
  if (!turn && Math.abs(own[2].dot(t0)) <= 1e-9) return null;
  const axes = turn ? turned(own, _turn(own[2], t0)) : own;
  const placed = sketch
    .moved(_placement(own, origin).inverse())
    .moved(_placement(axes, edge.start));
  if (isLine) return plain(() => placed.extrude(edge.length, { direction: t0 }));

  const { radius, arcCenter } = edge;
  const axis = new Axis(arcCenter, edge.start.sub(arcCenter).cross(t0));
  try {
    placed._checkAxisBeside(axis, false);
  } catch (error) {
    if (!(error instanceof ModelingError)) throw error;
    throw new ModelingError(
      `sweep: the profile reaches across the axis of the arc (radius ${_formatG(radius)}), so it would sweep through itself; use a smaller profile or a larger radius`,
    );
  }
  const angle = edge.isClosed ? 360 : (edge.length / radius) * (180 / Math.PI);
  return plain(() => placed.revolve(axis, angle));
}

const plain = (make: () => Part) => _attempt(make)?._shared({ name: null, color: null }) ?? null;

/**
 * Each run without corners at once, or with `halved` each edge, with the frame handed on from one to the next. With
 * `tangentClosure` the edges are the pieces of a ring.
 */
export function _carriedSweep(
  local: Sketch,
  edges: readonly Edge[],
  axes: Axes,
  halved: boolean,
  tangentClosure: boolean,
  translational: boolean,
  hint: string,
  law: _Law | null = null,
  scale: ScaleLaw | null = null,
): Part {
  const chains = halved || tangentClosure ? edges : _tangentRuns(edges).map(_joinedRun);
  const spans = _spansOf(chains);
  const isAcross = !translational && axes[2].dot(chains[0]!.tangentAt(0)) > 1 - 1e-9;
  const walls: Shell[] = [];
  const solids: Part[] = [];
  let frame = axes;
  law?.restart();
  for (const [at, chain] of chains.entries()) {
    const [start, end] = spans[at]!;
    if (at > 0) frame = nextFrame(chains[at - 1]!, chain, frame, translational, law, start);
    const placement = _placement(frame, chain.start);
    if (tangentClosure) {
      walls.push(_swept(local, chain, placement, translational, false, law, spans[at], scale));
      continue;
    }
    const solid = _swept(local, chain, placement, translational, true, law, spans[at], scale);
    const sizeAt = (share: number) => scale?.(start + (end - start) * share) ?? 1;
    solids.push(_soundPiece(solid, local, chain, isAcross, sizeAt, hint));
  }
  if (!tangentClosure) return fused(solids, hint);
  const ring = _soundSolid(closedUp(walls, hint), hint, true);
  return _soundPiece(ring, local, _joinedRun(edges), isAcross, scale ?? (() => 1), hint);
}

/**
 * What a path that closes without a corner is swept in: a face that closes up both ways has no edge that anybody could
 * pick, and one that ends at a corner of its own start, as after a quarter turn, can't be meshed by OpenCascade.
 */
export function _ringPieces(
  local: Sketch,
  edges: readonly Edge[],
  law: _Law | null,
): readonly Edge[] {
  const isTurned = law !== null && Math.abs(Math.sin(law.closingTwist / 2)) > 1e-6;
  const whole = edges.length === 1 ? edges[0]! : _joinedRun(edges);
  return isTurned || (edges.length === 1 && _isRound(local)) ? _halves(whole) : [whole];
}

/** The solid within walls that run on into each other. */
function closedUp(walls: readonly Shell[], hint: string): Part {
  const sheet = Shell._wrap(
    kernelCall('sweep', () => ext.combine(walls.map((wall) => wall._brep))),
  );
  kernelCall('sweep', () => k.stitch_into_solid(sheet._brep), hint);
  return Part._wrap(sheet._h);
}

/** The profile's axes at the start of a chain, across the corner that lies before it. */
function nextFrame(
  before: Edge,
  chain: Edge,
  frame: Axes,
  translational: boolean,
  law: _Law | null,
  travelled: number,
): Axes {
  if (law && law.mode !== 'rmf') {
    const z = chain.tangentAt(0);
    const x = _freed([chain._copyCurve()], ([curve]) =>
      law.startAxis(_samplesOf(curve!), travelled),
    );
    return [x, z.cross(x), z];
  }
  if (translational) return frame;
  const end = before.tangentAt(1);
  const x = law?.endX;
  const arrived: Axes = x ? [x, end.cross(x), end] : carriedAlong(before, frame);
  return turned(arrived, _turn(end, chain.tangentAt(0)));
}

/** Axes that turned with the path from an edge's start to its end. They may stand askew to it. */
function carriedAlong(edge: Edge, axes: Axes): Axes {
  const { points, tangents } = _freed([edge._copyCurve()], ([curve]) => _samplesOf(curve!));
  const [start, end] = [tangents[0]!, tangents.at(-1)!];
  const aside = Math.abs(axes[0].dot(start)) < 0.9 ? axes[0] : axes[1];
  const x0 = _across(aside, start);
  const x1 = _rotationMinimizing(points, tangents, x0).at(-1)!;
  return turned(axes, (axis) =>
    x1
      .mul(axis.dot(x0))
      .add(end.cross(x1).mul(axis.dot(start.cross(x0))))
      .add(end.mul(axis.dot(start))),
  );
}

/** Whether the profile is a disc or a ring around its anchor, so that turning it changes nothing. */
export function _isRound(local: Sketch): boolean {
  return local
    .edges()
    .every(
      (edge) =>
        edge.geomType === 'circle' &&
        edge.isClosed &&
        edge.arcCenter.length <= 1e-9 * Math.max(1, edge.radius),
    );
}

function fused(pieces: readonly Part[], hint: string): Part {
  const [first, ...rest] = pieces;
  if (rest.length === 0) return first!;
  return _soundSolid(
    rest.reduce((whole, piece) => whole.fuse(piece), first!),
    hint,
    false,
  );
}

/** One long edge in 2, 4 or 8 pieces. Null where the path bends too tightly, or none of them works. */
export function _splitSweep(
  local: Sketch,
  edge: Edge,
  axes: Axes,
  translational: boolean,
  hint: string,
  scale: ScaleLaw | null,
): Part | null {
  const room = _attempt(() => edge._minRadius()[0] - _reachOf(local));
  if (room === null || !(room > 0) || room === Infinity) return null;
  for (const n of [2, 4, 8]) {
    const part = _attempt(() =>
      _carriedSweep(local, _split(edge, n), axes, true, false, translational, hint, null, scale),
    );
    if (part) return part;
  }
  return null;
}

/** Each piece turned on its own from the start: for profiles whose attitude doesn't matter where pieces meet. */
export function _afreshSweep(
  local: Sketch,
  pieces: readonly Edge[],
  axes: Axes,
  orient: boolean,
  translational: boolean,
  hint: string,
  scale: ScaleLaw | null = null,
): Part {
  const t0 = pieces[0]!.tangentAt(0);
  const spans = _spansOf(pieces);
  const swept = pieces.map((piece, at) => {
    const tangent = piece.tangentAt(0);
    const from = t0.dot(tangent) < 0 ? t0.neg() : t0;
    const frame = orient && !translational ? turned(axes, _turn(from, tangent)) : axes;
    const placement = _placement(frame, piece.start);
    const [start, end] = spans[at]!;
    const part = _swept(local, piece, placement, translational, true, null, spans[at], scale);
    const isAcross = !translational && frame[2].dot(tangent) > 1 - 1e-9;
    const sizeAt = (share: number) => scale?.(start + (end - start) * share) ?? 1;
    return _soundPiece(part, local, piece, isAcross, sizeAt, hint);
  });
  return fused(swept, hint);
}

/**
 * Each piece with the profile turned onto it, anchored by the kernel in the middle of its box. Null where that isn't the
 * profile's own anchor, for then it would run beside the path.
 */
export function _formerSweep(
  sketch: Sketch,
  anchor: Vector,
  pieces: readonly Edge[],
  orient: boolean,
  translational: boolean,
  hint: string,
): Part | null {
  type Placed = readonly [Sketch, Vector];
  const onto = ([profile, point]: Placed, piece: Edge): Placed => {
    if (!orient || translational) return [profile, point];
    const tangent = piece.tangentAt(0);
    const { zDir } = profile.plane;
    const turn = _turn(zDir.dot(tangent) < 0 ? zDir.neg() : zDir, tangent);
    const { center } = profile.bbox();
    const axes = turned([new Vector(1, 0, 0), new Vector(0, 1, 0), new Vector(0, 0, 1)], turn);
    const about = _placement(axes, center.sub(turn(center)));
    return [profile.moved(about), center.add(turn(point.sub(center)))];
  };
  const first = onto([sketch, anchor], pieces[0]!);
  const tolerance = 1e-6 * Math.max(1, sketch.bbox().diagonal);
  const local = sketch.moved(_placement(_axesAround(sketch.plane.zDir), anchor).inverse());
  const isAcross = orient && !translational;
  const swept: Part[] = [];
  for (const piece of pieces) {
    const [profile, point] = onto(first, piece);
    if (profile.bbox().center.distanceTo(point) > tolerance) return null;
    const body = _freed([piece._copyCurve()], ([path]) =>
      _freed(_curvesOf(profile), (curves) =>
        kernelCall(
          'sweep',
          () => ext.curve_sweep(curves, path!, true, true, false, translational, null, null, null),
          hint,
        ),
      ),
    );
    swept.push(_soundPiece(Part._wrap(body), local, piece, isAcross, () => 1, hint));
  }
  return fused(swept, hint);
}

/** Sweeps along a flat path, with a mitre at each corner. */
export function _mitredSweep(
  sketch: Sketch,
  edges: readonly Edge[],
  turn: boolean,
  anchor: AnchorSetting = 'center',
): Part {
  const [first] = edges;
  const t0 = first!.tangentAt(0);
  const normal = _planeNormal(edges)!;
  const path = _placement([t0, normal.cross(t0), normal], first!.start);
  const toPath = path.inverse();
  const [own, origin] = _profileFrame(sketch, t0, anchor);
  const attitude = turned(own, turn ? _turn(own[2], t0) : _kernelTurn(sketch.plane.zDir, t0));
  const placed = sketch.moved(_placement(own, origin).inverse()).moved(
    _placement(
      turned(attitude, (axis) => toPath.rotateVector(axis)),
      new Vector(),
    ),
  );
  const body = _freed(
    edges.map((edge) => edge.moved(toPath)._copyCurve()),
    (curves) =>
      _freed(_curvesOf(placed), (profile) =>
        kernelCall(
          'sweep',
          () => ext.planar_path_sweep(profile, curves, k.SweepAnchor.AT_ORIGIN),
          _CORNER_HINT,
        ),
      ),
  );
  return _requireSolid(Part._wrap(body), 'sweep', _CORNER_HINT).moved(path);
}

/** The normal of the plane that a path lies in, or null where there is none. */
export function _planeNormal(edges: readonly Edge[]): Vector | null {
  try {
    return Wire._raw(edges).plane().zDir;
  } catch (error) {
    if (error instanceof RangeError) return null;
    throw error;
  }
}

/** How a profile that isn't turned to face along a flat path stands on it all the same: upright, as far as it can. */
export function _kernelTurn(normal: Vector, t0: Vector): (vector: Vector) => Vector {
  const x = t0.normalized();
  const runsUp = Math.abs(x.z) > Math.abs(x.x) && Math.abs(x.z) > Math.abs(x.y);
  const y = _across(runsUp ? new Vector(0, 1, 0) : new Vector(0, 0, 1).cross(x), x);
  const z = x.cross(y);
  const toX = _turn(normal, [1, 0, 0]);
  return (vector) => {
    const turnedToX = toX(vector);
    return x.mul(turnedToX.x).add(y.mul(turnedToX.y)).add(z.mul(turnedToX.z));
  };
}
