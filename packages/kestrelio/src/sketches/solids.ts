import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { _warn } from '../kernel/warnings.ts';
import { Part } from '../bodies/part.ts';
import '../booleans/booleans.ts';
import { _requireSolid } from '../bodies/require-solid.ts';
import { _freed } from '../topology/curves.ts';
import type { Wire } from '../topology/wire.ts';
import { Axis, _asAxis } from '../values/axis.ts';
import { _finite } from '../values/checks.ts';
import { _fmtPoint, _formatG } from '../values/text.ts';
import { type PointLike, type Vector, _direction } from '../values/vector.ts';
import { _requireRegion } from './regions.ts';
import { Sketch } from '../bodies/sketch.ts';

export interface ExtrudeOptions {
  /** Whether it runs to both sides, by the whole amount each. */
  both?: boolean;
  /** Degrees by which the walls lean inward, or outward where it is negative. */
  taper?: number;
  /** Where it runs to, instead of square to the sketch. The amount is measured along it. */
  direction?: PointLike | Axis | null;
  /** What a taper makes of corners that it pulls apart. */
  corners?: 'sharp' | 'round';
}
declareOptions<ExtrudeOptions>('Sketch.extrude', 1, ['both', 'taper', 'direction', 'corners']);

declare module '../bodies/sketch.ts' {
  interface Sketch {
    /** The solid that the region sweeps along the sketch's normal, against it for a negative amount. */
    extrude(amount: number, options?: ExtrudeOptions | null): Part;
    /** The solid that the region sweeps around an axis in its plane: by default the sketch's own y axis. */
    revolve(axis?: Axis | null, angle?: number): Part;
    /** Refuses an axis that runs through the region. */
    _checkAxisBeside(axis: Axis, isDefault: boolean): void;
    _checkDirection(direction: Vector, thickness: number, used: boolean): void;
  }
}

// Sines of the angle between a direction and the sketch's plane.
const IN_PLANE = 1e-5; // less steep ones sweep solids that are too thin to have faces
const NEAR_PLANE = 1e-2;

attachMethods(Sketch, {
  extrude(amount, options) {
    _opts('Sketch.extrude', options, arguments.length);
    _requireRegion(this, 'extrude');
    const { both = false, taper = 0, direction = null, corners = 'sharp' } = options ?? {};
    _finite('extrude', { amount });
    if (amount === 0) throw new RangeError('extrude: the amount must not be zero');
    if (!['sharp', 'round'].includes(corners)) {
      throw new RangeError(`extrude: corners is 'sharp' or 'round', not '${String(corners)}'`);
    }
    const { zDir } = this.plane;
    const along = direction === null ? zDir : _direction(direction, 'extrude');
    const isTapered = taper !== 0;
    if (direction !== null) this._checkDirection(along, Math.abs(amount), !isTapered);
    return scope(() => {
      if (isTapered) return this._extrudeTaper(amount, taper, both, corners === 'round');
      const section = both ? this.translate(along.mul(-amount)) : this;
      return sweptAlong(section, along.mul(both ? 2 * amount : amount));
    });
  },

  revolve(axis = null, angle = 360) {
    _requireRegion(this, 'revolve');
    const { origin, yDir, zDir } = this.plane;
    const [ax, turn] = _revolveAxisAngle(axis ?? new Axis(origin, yDir), angle);
    if (!ax.direction.isPerpendicular(zDir)) {
      throw new RangeError(
        'revolve: the axis must lie in the sketch plane (it is not parallel to it)',
      );
    }
    return scope(() => {
      this._checkAxisBeside(ax, axis === null);
      const which = axis
        ? ''
        : ` (the default axis is the sketch's Y axis through ${_fmtPoint(origin)}; pass an axis)`;
      const hint = `the axis must not cross the region${which}`;
      const revolved = (loop: Wire) =>
        Part._wrap(
          _freed(loop._copyCurves(), (curves) =>
            k.rotational_sweep(curves, ax.origin.toArray(), ax.direction.toArray(), turn, {
              cap_ends: true,
            }),
          ),
        );
      const solids = this.faces().map((face) => {
        const [outer, ...holes] = face.wires();
        const solid = kernelCall('revolve', () => revolved(outer!), hint);
        if (holes.length === 0) return solid;
        return solid.cut(kernelCall('revolve', () => holes.map(revolved), hint));
      });
      const [first, ...rest] = solids;
      const solid = rest.length > 0 ? first!.fuse(rest) : first!;
      return finished(this, solid, 'revolve', hint);
    });
  },

  _checkDirection(direction, thickness, used) {
    const { zDir } = this.plane;
    const sine = Math.abs(direction.dot(zDir));
    if (!(sine > IN_PLANE)) {
      throw new RangeError(
        `extrude: the direction lies in the sketch plane; it must cross the plane (its normal is ${_fmtPoint(zDir)})`,
      );
    }
    if (!used || sine >= NEAR_PLANE) return;
    const angle = _formatG((Math.asin(sine) * 180) / Math.PI, 3);
    _warn(
      `extrude: the direction is ${angle} degrees off the sketch plane, so the solid is only ${_formatG(thickness * sine, 3)} thick (amount is measured along the direction)`,
    );
  },

  _checkAxisBeside({ origin, direction }, isDefault) {
    const side = direction.cross(this.plane.zDir);
    let [least, most] = [Infinity, -Infinity];
    for (const edge of this.faces().flatMap((face) => face.outerWire()._edges)) {
      const steps = edge.geomType === 'line' ? 1 : 32;
      for (let step = 0; step <= steps; step += 1) {
        const aside = edge
          .pointAt(step / steps)
          .sub(origin)
          .dot(side);
        [least, most] = [Math.min(least, aside), Math.max(most, aside)];
      }
    }
    const tolerance = 1e-7 * Math.max(1, this.bbox().diagonal);
    if (!(least < -tolerance && most > tolerance)) return;
    const which = isDefault
      ? `; the default axis is the sketch's local Y axis through its plane origin ${_fmtPoint(this.plane.origin)}, pass an axis (for example new Axis([0, 0, 0], [0, 1, 0]))`
      : '';
    throw new ModelingError(`revolve: the axis crosses the region${which}`);
  },
});

function sweptAlong(sketch: Sketch, vector: Vector): Part {
  const hint = 'the outline must not touch itself';
  const body = kernelCall('extrude', () => ext.extrude_faces(sketch._brep, vector.toArray()), hint);
  return finished(sketch, Part._wrap(body), 'extrude', hint);
}

/** A sound solid with the sketch's name and colour. */
export function finished(sketch: Sketch, solid: Part, what: string, hint: string): Part {
  const { name, color } = sketch;
  _requireSolid(solid, what, hint);
  return name === null && color === null ? solid : solid._shared({ name, color });
}

/** The axis and the positive angle of a revolution, at most 360. */
export function _revolveAxisAngle(given: Axis, angle: number): readonly [Axis, number] {
  const axis = _asAxis(given, 'revolve');
  const degrees = Number(angle);
  if (!Number.isFinite(degrees) || degrees === 0) {
    throw new RangeError('revolve: the angle must not be zero');
  }
  if (Math.abs(degrees) > 360.000000001) {
    throw new RangeError('revolve: the angle is at most 360 degrees');
  }
  const turn = Math.abs(degrees);
  const turned = degrees < 0 ? new Axis(axis.origin, axis.direction.neg()) : axis;
  return [turned, turn > 359.99 ? 360 : turn]; // almost whole turns come out open
}
