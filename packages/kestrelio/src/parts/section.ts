/*
 * Adds plane cuts to `Part`: a single section as a `Sketch`, or a stack of them across an axis.
 * The interface merge supplies the types and `attachMethods` the bodies, so the module has to be
 * loaded for its effect. `slices` calls `section` at each level and takes a RangeError from it to
 * mean an empty level. `section` in turn asks `_onOneSide` whether a kernel failure came from a
 * plane that merely touches the part.
 */
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { KernelError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { _crashOf, _isCrash } from '../kernel/native-failures.ts';
import { ext, k } from '../kernel/module.ts';
import { Sketch } from '../bodies/sketch.ts';
import { _asPlane } from '../topology/as-plane.ts';
import type { Shape } from '../topology/shape.ts';
import { type Axis, Z } from '../values/axis.ts';
import type { Location } from '../values/location.ts';
import { _levels } from '../values/levels.ts';
import { Plane } from '../values/plane.ts';
import { type PointLike, Vector, _direction, _vec } from '../values/vector.ts';
import { Part } from '../bodies/part.ts';

declare module '../bodies/part.ts' {
  interface Part {
    /** Where a plane cuts the part. */
    section(plane: Plane | Location | Shape): Sketch;
    /** The sections across an axis in the middles of layers, from the lowest point up: what a printer draws. */
    slices(step: number, axis?: Axis | PointLike): Sketch[];
    /** Whether a flat face lies in the plane. */
    _liesOnFace(plane: Plane): boolean;
    /** Whether the part lies on one side of a plane that touches it. */
    _onOneSide(plane: Plane): boolean;
  }
}

attachMethods(Part, {
  section(target) {
    return scope(() => {
      const plane = _asPlane(target);
      const { origin, zDir } = plane;
      try {
        const body = kernelCall('section', () =>
          ext.section_brep(this._brep, origin.toArray(), zDir.toArray()),
        );
        const sketch = Sketch._wrap(body, { name: this.name, color: this.color, plane });
        // A body without faces falls through to the RangeError at the end, the same outcome as a
        // touch that makes the kernel fail.
        if (k.brep_face_count(body) > 0) return sketch;
      } catch (error) {
        // A plane that touches a round face may be too much for the kernel.
        if (_isCrash(error)) throw _crashOf(error);
        // Other failures go on unchanged, so `slices` can't mistake them for an empty level.
        if (!(error instanceof KernelError) || !this._onOneSide(plane)) throw error;
      }
      throw new RangeError('section: the plane misses the part, or only touches it');
    });
  },

  slices(step, axis = Z) {
    const direction = _direction(axis, 'slices');
    // Written as a negation so that NaN is refused too.
    if (!(step > 0)) throw new RangeError('slices: the step must be positive');
    // With the frame at the world origin, z in it measures height along the direction, which is
    // what `direction.mul(level)` turns back into a point.
    const frame = new Plane(new Vector(), null, direction);
    const { min, max } = scope(() => this.moved(frame.location.inverse()).bbox());
    return scope(() =>
      _levels(min.z, max.z, step).flatMap((level) => {
        const plane = new Plane(direction.mul(level), frame.xDir, direction);
        try {
          return [this.section(plane)];
        } catch (error) {
          if (error instanceof RangeError) return []; // between two pieces of the part
          throw error;
        }
      }),
    );
  },

  _liesOnFace(plane) {
    const tolerance = 1e-6 * Math.max(1, this._extent());
    return k.brep_faces(this._brep).some((face) => {
      const surface = ext.surface_data(k.face_surface(face));
      if (surface.kind !== 'plane') return false;
      const { origin, z_dir } = surface.placement;
      // The inner `Math.abs` accepts normals that point opposite ways.
      const isParallel = Math.abs(Math.abs(_vec(z_dir).dot(plane.zDir)) - 1) <= 1e-9;
      // Once the planes are parallel, one point of the surface settles the distance.
      return isParallel && Math.abs(plane.distanceTo(origin)) <= tolerance;
    });
  },

  _onOneSide(plane) {
    // The shift grows with the part: an extent of 200 gives 0.002, and anything up to 1 gives
    // 0.00001.
    const step = 1e-5 * Math.max(1, this._extent());
    return [step, -step].some((offset) => {
      const { origin, zDir } = plane.offset(offset);
      const curves = kernelCall('section', () =>
        ext.intersect_brep_with_plane(this._brep, origin.toArray(), zDir.toArray()),
      );
      for (const curve of curves) ext.delete_curve(curve);
      return curves.length === 0;
    });
  },
});
