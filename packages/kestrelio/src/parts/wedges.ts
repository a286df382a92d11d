/*
 * Builds two solids from a polygon drawn in the XZ plane, one by extruding it and one by turning
 * it around Z. Arguments are checked before any shape is made. Each body is first built centred on
 * its height and then handed on for alignment, inside a scope that covers the shapes made on the
 * way.
 */
import { scope } from '../kernel/handles.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { Polygon } from '../sketches/primitives.ts';
import '../sketches/solids.ts';
import { Align } from '../values/align.ts';
import { Z } from '../values/axis.ts';
import { _finite, _isPositive } from '../values/checks.ts';
import { Plane } from '../values/plane.ts';
import type { Part } from '../bodies/part.ts';
import { type AlignOptions, Cylinder, _align, _aligned, _arc } from './primitives.ts';

// The names must match those that the functions pass to _opts.
declareOptions<AlignOptions>('Wedge', 4, ['align']);
declareOptions<AlignOptions>('AnnularSector', 4, ['align']);

/** A ramp that falls towards +X, from a flat top of `topLength` where one is given. */
export function Wedge(
  length: number,
  width: number,
  height: number,
  topLength = 0,
  options?: AlignOptions | null,
): Part {
  _opts('Wedge', options, arguments.length);
  if (![length, width, height].every(_isPositive)) {
    throw new RangeError('wedge length, width and height must be positive');
  }
  // Written as a negation so that NaN is refused too.
  if (!(topLength >= 0 && topLength < length)) {
    throw new RangeError('wedge topLength must be at least 0 and less than the length');
  }
  const x = length / 2;
  // With a length of 10 and a topLength of 4, the top runs from -5 to -1. At 0 the point would
  // coincide with the last corner, so it is left out and the section is a triangle.
  const slope = topLength > 0 ? [[topLength - x, height]] : [];
  return scope(() => {
    const section = Polygon([[-x, 0], [x, 0], ...slope, [-x, height]]).on(Plane.XZ);
    // Half the width to both sides centres the ramp on the plane; the section starts at Z = 0 and
    // has to be lowered by half its height.
    const ramp = section.extrude(width / 2, { both: true }).translate([0, 0, -height / 2]);
    return _aligned(ramp, options?.align ?? Align.CENTER);
  });
}

/** A tube, or a sector of one: `arcSize` degrees from +X, counterclockwise. */
export function AnnularSector(
  innerRadius: number,
  outerRadius: number,
  height: number,
  arcSize = 360,
  options?: AlignOptions | null,
): Part {
  _opts('AnnularSector', options, arguments.length);
  _finite('AnnularSector', { innerRadius, outerRadius });
  if (!(innerRadius >= 0 && innerRadius < outerRadius && _isPositive(height))) {
    throw new RangeError(
      'AnnularSector: need 0 <= innerRadius < outerRadius and a positive height',
    );
  }
  const arc = _arc(arcSize, 'AnnularSector');
  const align = _align(options);
  // Without a hole the section would have a side on the axis of revolution, and the body is a
  // plain cylinder or a sector of one.
  if (innerRadius === 0) return Cylinder(outerRadius, height, { arcSize, align });
  const z = height / 2;
  return scope(() => {
    const corners = [
      [innerRadius, -z],
      [outerRadius, -z],
      [outerRadius, z],
      [innerRadius, z],
    ];
    // A null arc stands for the full turn.
    const tube = Polygon(corners)
      .on(Plane.XZ)
      .revolve(Z, arc ?? 360);
    return _aligned(tube, align, arc !== null);
  });
}
