import { attachMethods } from '../values/attach-methods.ts';
import { scope } from '../kernel/handles.ts';
import { k } from '../kernel/module.ts';
import '../bodies/mass-properties.ts';
import { Plane } from '../values/plane.ts';
import type { Vector } from '../values/vector.ts';
import { Sketch } from '../bodies/sketch.ts';
import './solids.ts';

type Extent = readonly [minX: number, maxX: number, minY: number, maxY: number];

/** What a sketch is as the section of a beam. Moments are about the centroid, in mm⁴. */
export class SectionProperties {
  readonly area: number;
  /** The plane through the centroid, with the sketch's own axes. */
  readonly plane: Plane;
  /** The second moments about the x and the y axis. */
  readonly ixx: number;
  readonly iyy: number;
  /** The product of area. */
  readonly ixy: number;
  /** How far the sides of the region's box lie from the centroid, with their signs. */
  readonly extent: Extent;

  constructor(
    area: number,
    plane: Plane,
    ixx: number,
    iyy: number,
    ixy: number,
    ...extent: [minX: number, maxX: number, minY: number, maxY: number]
  ) {
    this.area = area;
    this.plane = plane;
    this.ixx = ixx;
    this.iyy = iyy;
    this.ixy = ixy;
    this.extent = extent;
  }

  get centroid(): Vector {
    return this.plane.origin;
  }

  /** The largest and the smallest second moment about any axis through the centroid. */
  get principalMoments(): readonly [largest: number, smallest: number] {
    const middle = (this.ixx + this.iyy) / 2;
    const reach = Math.hypot((this.ixx - this.iyy) / 2, this.ixy);
    return [middle + reach, middle - reach];
  }

  /** The axes that the principal moments are about. */
  get principalAxes(): readonly [Vector, Vector] {
    const angle = Math.atan2(-2 * this.ixy, this.ixx - this.iyy) / 2;
    const { xDir, yDir } = this.plane;
    const largest = xDir.mul(Math.cos(angle)).add(yDir.mul(Math.sin(angle)));
    return [largest, this.plane.zDir.cross(largest)];
  }

  get polarMoment(): number {
    return this.ixx + this.iyy;
  }

  /** The radii of gyration about the x and the y axis. */
  get radiiOfGyration(): readonly [x: number, y: number] {
    return [Math.sqrt(this.ixx / this.area), Math.sqrt(this.iyy / this.area)];
  }

  /** The elastic section moduli for bending about the x and the y axis. */
  get sectionModuli(): readonly [x: number, y: number] {
    const [minX, maxX, minY, maxY] = this.extent;
    return [this.ixx / Math.max(maxY, -minY), this.iyy / Math.max(maxX, -minX)];
  }
}

declare module '../bodies/sketch.ts' {
  interface Sketch {
    /** Area, centroid and second moments, as for the section of a beam. */
    sectionProperties(): SectionProperties;
  }
}

attachMethods(Sketch, {
  sectionProperties() {
    if (k.brep_face_count(this._brep) === 0) {
      throw new RangeError('sectionProperties: the sketch is empty');
    }
    return scope(() => {
      const { origin, xDir, zDir } = this.plane;
      const local = new Plane(origin, xDir, zDir);
      const flat = this.moved(local.location.inverse());
      const box = flat.bbox();
      // The moments of a thin slab are those of the region, but for what its thickness adds.
      const height = 0.1 * Math.max(box.diagonal, 1e-9);
      const { volume, center, inertia } = flat.extrude(height).massProperties();
      const area = volume / height;
      const own = (area * height ** 3) / 12;
      const [[xx, xy], [, yy]] = inertia as [[number, number], [number, number]];
      const { x, y } = center;
      return new SectionProperties(
        area,
        new Plane(local.fromLocal([x, y, 0]), xDir, zDir),
        (xx - own) / height,
        (yy - own) / height,
        0 - xy / height,
        box.min.x - x,
        box.max.x - x,
        box.min.y - y,
        box.max.y - y,
      );
    });
  },
});
