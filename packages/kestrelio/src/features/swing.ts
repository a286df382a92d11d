import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import '../booleans/booleans.ts';
import { Part } from '../bodies/part.ts';
import { _requireSolid } from '../bodies/require-solid.ts';
import { Shell } from '../bodies/shell.ts';
import { _freed } from '../topology/curves.ts';
import type { Edge } from '../topology/edge.ts';
import type { Wire } from '../topology/wire.ts';
import { _formatG } from '../values/text.ts';
import type { Vector } from '../values/vector.ts';
import { type ProfileShape, _asSketch, _openCurve } from './profiles.ts';

/**
 * Sweeps a profile, which is drawn in the XZ plane beside the Z axis, once around that axis. Its distance from the axis
 * follows the outline, a closed curve in the XY plane: where the two cross above the X axis, the profile stays as drawn.
 * A region makes a solid, an open curve a sheet.
 */
export function swing(profile: ProfileShape, outline: ProfileShape): Part | Shell {
  return scope(() => {
    const path = readOutline(outline);
    const curve = _openCurve(profile);
    if (curve) {
      const hint = 'the profile and outline curves must be B-splines (lines, arcs, splines)';
      const sheet = swungSheet(curve, path, hint);
      kernelCall('swing', () => k.stitch_into_solid(sheet._brep), hint);
      return sheet;
    }
    const hint =
      'the outline must go around the Z axis once and the profile lie beside it (x >= 0) in the XZ plane';
    const sketch = _asSketch(profile);
    const pieces = sketch.faces().map((face) => {
      const [outer, ...holes] = face.wires().map((loop) => _swungSolid(loop, path, hint));
      return holes.reduce((solid, hole) => solid.cut(hole), outer!);
    });
    const [first, ...others] = pieces;
    if (!first) throw new RangeError('swing: the sketch is empty');
    const whole = others.reduce((solid, piece) => solid.fuse(piece), first);
    const { name, color } = sketch;
    return _requireSolid(whole, 'swing', hint)._shared({ name, color });
  });
}

interface SwingPath {
  readonly loop: Wire;
  /** How far from the axis it crosses the XZ plane. */
  readonly reach: number;
}

/** The solid that one closed loop sweeps. */
function _swungSolid(loop: Wire, path: SwingPath, hint: string): Part {
  const sheet = swungSheet(loop, path, hint);
  const [, isSolid] = kernelCall('swing', () => k.stitch_into_solid(sheet._brep), hint);
  if (!isSolid) {
    throw new ModelingError(`swing: the swung faces do not close into a solid; ${hint}`);
  }
  return _requireSolid(Part._wrap(sheet._copyBrep()), 'swing', hint);
}

function swungSheet(profile: Wire, { loop, reach }: SwingPath, hint: string): Shell {
  const edges = _swingProfile(profile, 'swing');
  const curves = [...edges.map((edge) => edge._copyCurve()), ...loop._copyCurves()];
  return _freed(curves, (all) => {
    const [upward, around] = [all.slice(0, edges.length), all.slice(edges.length)];
    return Shell._wrap(kernelCall('swing', () => ext.swing_curves(upward, around, reach), hint));
  });
}

const SAMPLES = [0, 0.25, 0.5, 0.75, 1];

/** The edges of a profile beside the Z axis. Those that run on the axis sweep nothing, and are left out. */
function _swingProfile(loop: Wire, what: string): Edge[] {
  const { min, size, diagonal } = loop.bbox();
  const tolerance = 1e-7 * Math.max(1, diagonal);
  if (size.y > tolerance || Math.abs(min.y) > tolerance) {
    throw new RangeError(
      `${what}: the profile must lie in the XZ plane (draw it in XY, x the distance from the Z axis and y the height, and place it with .on(Plane.front))`,
    );
  }
  if (min.x < -tolerance) {
    throw new RangeError(
      `${what}: the profile must lie beside the Z axis (x >= 0), it reaches x = ${_formatG(min.x)}`,
    );
  }
  const edges = loop
    .edges()
    .filter((edge) => SAMPLES.some((share) => Math.abs(edge.pointAt(share).x) > tolerance));
  if (edges.length === 0) throw new RangeError(`${what}: the profile lies on the Z axis`);
  return edges;
}

const TURN = 2 * Math.PI;

/** The outline as a closed loop. Every ray from the Z axis must meet it once, or the swung faces would cross. */
function readOutline(outline: ProfileShape): SwingPath {
  const curve = _openCurve(outline);
  if (curve) throw new RangeError('swing: the outline must be closed');
  const loop = _asSketch(outline).faces().one().outerWire();
  const { size, diagonal } = loop.bbox();
  if (size.z > 1e-7 * Math.max(1, diagonal)) {
    throw new RangeError('swing: the outline must lie in the XY plane, or in one parallel to it');
  }
  const places = loop
    .edges()
    .flatMap((edge) => Array.from({ length: 33 }, (_, at) => ({ edge, at: at / 32 })));
  const angles = places.map(({ edge, at }) => angleOf(edge.pointAt(at)));
  const steps = angles.slice(1).map((angle, at) => nearestTurn(angle - angles[at]!));
  const total = steps.reduce((sum, step) => sum + step, 0);
  const goesOn = steps.every((step) => step * total >= -1e-9);
  if (!(Math.abs(Math.abs(total) - TURN) < 1e-3 && goesOn)) {
    throw new RangeError(
      'swing: the outline must go around the Z axis once, without turning back towards where it came from',
    );
  }
  return { loop, reach: reachAt(places, angles) };
}

const angleOf = ({ x, y }: Vector): number => Math.atan2(y, x);
const nearestTurn = (angle: number): number => angle - TURN * Math.round(angle / TURN);

/** Where the outline crosses the X axis: between the two neighbouring places on either side. */
function reachAt(
  places: readonly { readonly edge: Edge; readonly at: number }[],
  angles: readonly number[],
): number {
  const crossing = angles.findIndex((angle, at) => {
    const next = angles[at + 1] ?? angle;
    return places[at + 1]?.edge === places[at]!.edge && angle * next <= 0 && Math.abs(angle) < 2;
  });
  if (crossing < 0) {
    const nearest = Math.min(...angles.map(Math.abs)); // a corner lies there, on neither side for either edge
    const { edge, at } = places[angles.findIndex((angle) => Math.abs(angle) === nearest)]!;
    return edge.pointAt(at).x;
  }
  const { edge, at: start } = places[crossing]!;
  const isRising = angles[crossing + 1]! > angles[crossing]!;
  let [low, high] = [start, places[crossing + 1]!.at];
  for (let round = 0; round < 50; round += 1) {
    const middle = (low + high) / 2;
    if (angleOf(edge.pointAt(middle)) < 0 === isRising) low = middle;
    else high = middle;
  }
  return edge.pointAt((low + high) / 2).x;
}
