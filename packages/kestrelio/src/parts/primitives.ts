import { kernelCall } from '../kernel/calls.ts';
import { scope } from '../kernel/handles.ts';
import { k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { _isPositive } from '../values/checks.ts';
import { Align, type AlignSetting, alignmentOffset } from '../values/align.ts';
import { _formatG } from '../values/text.ts';
import { Part } from '../bodies/part.ts';
import { _partialTorus, _zone } from './section-primitives.ts';

export interface AlignOptions {
  /** Which place of its box comes to the origin: one for all axes, or one for each. */
  align?: AlignSetting;
}
export interface ArcOptions extends AlignOptions {
  /** Degrees from +X, counterclockwise. */
  arcSize?: number;
}
declareOptions<AlignOptions>('Box', 3, ['align']);
declareOptions<ArcOptions>('Cylinder', 2, ['arcSize', 'align']);
declareOptions<ArcOptions>('Cone', 3, ['arcSize', 'align']);
declareOptions<AlignOptions>('Pyramid', 3, ['align']);

/** A box, centred unless `align` tells otherwise. */
export function Box(
  length: number,
  width: number,
  height: number,
  options?: AlignOptions | null,
): Part {
  _opts('Box', options, arguments.length);
  if (![length, width, height].every(_isPositive)) {
    throw new RangeError('box dimensions must be positive');
  }
  return scope(() => {
    const corner = [-length / 2, -width / 2, -height / 2] as const;
    const body = kernelCall('Box', () => k.create_box(corner, length, width, height));
    return _aligned(Part._wrap(body), options?.align ?? Align.CENTER);
  });
}

/** An upright cylinder, or a sector of one. */
export function Cylinder(radius: number, height: number, options?: ArcOptions | null): Part {
  _opts('Cylinder', options, arguments.length);
  if (!_isPositive(radius) || !_isPositive(height)) {
    throw new RangeError('radius and height must be positive');
  }
  const arc = _arc(options?.arcSize, 'Cylinder');
  return scope(() => {
    const base = [0, 0, -height / 2] as const;
    const body = kernelCall('Cylinder', () =>
      arc === null
        ? k.create_cylinder(base, radius, height)
        : k.create_partial_cylinder(base, radius, height, 0, arc),
    );
    return _aligned(Part._wrap(body), _align(options), arc !== null);
  });
}

/** An upright cone, or the stump of one. */
export function Cone(
  bottomRadius: number,
  topRadius: number,
  height: number,
  options?: ArcOptions | null,
): Part {
  _opts('Cone', options, arguments.length);
  const radii = [bottomRadius, topRadius];
  if (
    !_isPositive(height) ||
    !radii.every((one) => _isPositive(one) || one === 0) ||
    !radii.some(_isPositive)
  ) {
    throw new RangeError('invalid cone dimensions');
  }
  const arc = _arc(options?.arcSize, 'Cone');
  return scope(() => {
    const base = [0, 0, -height / 2] as const;
    const body = kernelCall('Cone', () =>
      arc === null
        ? k.create_cone(base, bottomRadius, topRadius, height)
        : k.create_partial_cone(base, bottomRadius, topRadius, height, 0, arc),
    );
    return _aligned(Part._wrap(body), _align(options), arc !== null);
  });
}

export interface SphereOptions extends AlignOptions {
  /** The latitude in degrees that it starts from: −90 at the bottom. */
  arcSize1?: number;
  /** The latitude that it ends at: 90 at the top. */
  arcSize2?: number;
  /** The longitude from +X, counterclockwise. */
  arcSize3?: number;
}
declareOptions<SphereOptions>('Sphere', 1, ['arcSize1', 'arcSize2', 'arcSize3', 'align']);

/** A ball, or a sector of one. */
export function Sphere(radius: number, options?: SphereOptions | null): Part {
  _opts('Sphere', options, arguments.length);
  if (!_isPositive(radius)) throw new RangeError('radius must be positive');
  const from = options?.arcSize1 ?? -90;
  const to = options?.arcSize2 ?? 90;
  if (!(from >= -90 && from < to && to <= 90)) {
    throw new RangeError(
      `Sphere: need -90 <= arcSize1 < arcSize2 <= 90 (latitudes in degrees), got ${from} and ${to}`,
    );
  }
  const arc = _arc(options?.arcSize3, 'Sphere', 'arcSize3');
  return scope(() => {
    if (from > -90 || to < 90) {
      return _aligned(_zone(radius, from, to, arc), _align(options), true);
    }
    const body = kernelCall('Sphere', () =>
      arc === null
        ? k.create_sphere([0, 0, 0], radius)
        : k.create_partial_sphere([0, 0, 0], radius, 0, arc),
    );
    return _aligned(Part._wrap(body), _align(options), arc !== null);
  });
}

export interface TorusOptions extends AlignOptions {
  /** Degrees about Z from +X, counterclockwise. */
  majorAngle?: number;
  /** Where the tube's section starts, in degrees from its outermost point towards +Z. */
  minorStartAngle?: number;
  minorEndAngle?: number;
}
declareOptions<TorusOptions>('Torus', 2, [
  'majorAngle',
  'minorStartAngle',
  'minorEndAngle',
  'align',
]);

// Degrees by which a turn may fall short and still count as whole.
const WHOLE_TURN = 1e-9;

/** A ring around Z. */
export function Torus(
  majorRadius: number,
  minorRadius: number,
  options?: TorusOptions | null,
): Part {
  _opts('Torus', options, arguments.length);
  if (!(_isPositive(minorRadius) && _isPositive(majorRadius) && minorRadius < majorRadius)) {
    throw new RangeError('need 0 < minorRadius < majorRadius');
  }
  const arc = _arc(options?.majorAngle, 'Torus', 'majorAngle');
  const start = options?.minorStartAngle ?? 0;
  const end = options?.minorEndAngle ?? 360;
  const span = end - start;
  if (!(Number.isFinite(span) && span > 0 && span <= 360 + WHOLE_TURN)) {
    throw new RangeError(
      `Torus: minorEndAngle must lie more than 0 and at most 360 degrees past minorStartAngle, got ${start} and ${end}`,
    );
  }
  const section = span <= 360 - WHOLE_TURN ? ([start, end] as const) : null;
  return scope(() => {
    if (arc !== null || section) {
      const ring = _partialTorus(majorRadius, minorRadius, section, arc);
      return _aligned(ring, _align(options), true);
    }
    const body = kernelCall('Torus', () => k.create_torus([0, 0, 0], majorRadius, minorRadius));
    return _aligned(Part._wrap(body), _align(options));
  });
}

/** A pyramid on a rectangular base, with its tip above the middle. */
export function Pyramid(
  length: number,
  width: number,
  height: number,
  options?: AlignOptions | null,
): Part {
  _opts('Pyramid', options, arguments.length);
  if (![length, width, height].every(_isPositive)) {
    throw new RangeError('pyramid length, width and height must be positive');
  }
  return scope(() => {
    const base = [0, 0, -height / 2] as const;
    const square = Part._wrap(kernelCall('Pyramid', () => k.create_pyramid(base, length, height)));
    const part = width === length ? square : square.scale([1, width / length, 1]);
    return _aligned(part, options?.align ?? Align.CENTER);
  });
}

/** An angle of a turn in degrees, or null for the whole turn. */
export function _arc(angle: number | undefined, name: string, option = 'arcSize'): number | null {
  const given = angle ?? 360;
  if (!(_isPositive(given) && given <= 360)) {
    const text = typeof given === 'number' ? _formatG(given) : String(given);
    throw new RangeError(`${name}: ${option} must be above 0 and at most 360 degrees, got ${text}`);
  }
  return given > 360 - WHOLE_TURN ? null : given;
}

/** The alignment of round shapes: centred by default, but where the kernel made them for an explicit null. */
export function _align(options: AlignOptions | null | undefined): AlignSetting {
  return options?.align === undefined ? Align.CENTER : options.align;
}

/**
 * Moves a part so that the wanted place of its box comes to the origin. Whole shapes are made around
 * it, so a centred one needs no look at its box; a partial one does.
 */
export function _aligned(part: Part, align: AlignSetting, isPartial = false): Part {
  if (align === null || (align === Align.CENTER && !isPartial)) return part;
  const box = part.bbox();
  const offset = alignmentOffset(box, align);
  return offset.length <= 1e-12 * box.diagonal ? part : part.translate(offset);
}
