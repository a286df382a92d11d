import { attachMethods } from '../values/attach-methods.ts';
import type { Vector } from '../values/vector.ts';
import { _vec } from '../values/vector.ts';
import { Part } from './part.ts';

/**
 * The mass of a part of one density, its centre and its moments. Lengths are millimetres, the density is a mass for each
 * cube of them.
 */
export class MassProperties {
  readonly mass: number;
  readonly volume: number;
  readonly area: number;
  /** The centre of mass. */
  readonly center: Vector;
  /** The moments of inertia about the centre of mass, in the model's axes: three rows of three. */
  readonly inertia: readonly (readonly number[])[];
  readonly density: number;

  constructor(
    mass: number,
    volume: number,
    area: number,
    center: Vector,
    inertia: readonly (readonly number[])[],
    density: number,
  ) {
    this.mass = mass;
    this.volume = volume;
    this.area = area;
    this.center = center;
    this.inertia = inertia;
    this.density = density;
  }
}

declare module './part.ts' {
  interface Part {
    /** Mass, centre and inertia, each to a relative accuracy from 1e-10 to 1e-2. */
    massProperties(density?: number, accuracy?: number | null): MassProperties;
  }
}

attachMethods(Part, {
  massProperties(density = 1, accuracy = null) {
    if (!(density > 0)) throw new RangeError('massProperties: the density must be positive');
    if (accuracy !== null && !(accuracy >= 1e-10 && accuracy <= 1e-2)) {
      throw new RangeError('massProperties: accuracy must be between 1e-10 and 1e-2');
    }
    const { volume, area, origin, first_moments, second_moments } = this._measured(accuracy);
    if (volume === 0) throw new RangeError('massProperties: the part has no volume');
    const offset = _vec(first_moments).div(volume);
    const d = offset.toArray();
    const [xx, yy, zz, yz, zx, xy] = second_moments;
    const aboutOrigin = [
      [yy + zz, -xy, -zx],
      [-xy, xx + zz, -yz],
      [-zx, -yz, xx + yy],
    ];
    const inertia = aboutOrigin.map((row, i) =>
      row.map((entry, j) => {
        const shift = (i === j ? offset.dot(offset) : 0) - d[i]! * d[j]!;
        return density * (entry - volume * shift);
      }),
    );
    const center = _vec(origin).add(offset);
    return new MassProperties(density * volume, volume, area, center, inertia, density);
  },
});
