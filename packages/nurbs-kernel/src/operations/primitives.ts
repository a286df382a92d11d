/*
 * Makes the basic solids and hands out ids for them. Each call gives its position, its sizes and a
 * function that builds the shape to one shared step, which checks the numbers, looks for an equal
 * solid among the recent ones and builds only if there is none. Every call adds a new body, though
 * equal ones share a prototype. Most shapes come straight from OpenCascade's makers; cones are
 * revolved from a flat section, and pyramids are read from a written polyhedron.
 */
import type { gp_Ax2, OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import { radians } from '../angles.ts';
import { Body } from '../bodies/body.ts';
import type { BodyData } from '../bodies/data.ts';
import { Prototype } from '../bodies/prototype.ts';
import { planPolyhedron } from '../bodies/text/polyhedron.ts';
import { writeShape } from '../bodies/text/write-shape.ts';
import type { BrepId, Point } from '../records.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput } from '../runtime/failures.ts';
import { cylinderData } from './cylinder-data.ts';
import { RecentSolids } from './recent-solids.ts';

interface Measures {
  readonly place: Point;
  /**
   * Lengths, and for a part of a round solid also its arc in degrees. None may be negative; zero
   * passes the check for the least size.
   */
  readonly sizes: readonly number[];
  /** Degrees from the x axis at which a part of a round solid begins. */
  readonly start?: number;
}

/** The axis of primitives is z; `corner` is the lowest one, `base` the centre of the bottom. */
export interface PrimitiveCalls {
  create_box(corner: Point, length: number, width: number, height: number): BrepId;
  create_cylinder(base: Point, radius: number, height: number): BrepId;
  /**
   * The part reaches from `start` to `start + arc`, both in degrees and counterclockwise as seen
   * from above: 30 and 90 cover 30° to 120°.
   */
  create_partial_cylinder(
    base: Point,
    radius: number,
    height: number,
    start: number,
    arc: number,
  ): BrepId;
  create_cone(base: Point, bottomRadius: number, topRadius: number, height: number): BrepId;
  create_partial_cone(
    base: Point,
    bottomRadius: number,
    topRadius: number,
    height: number,
    start: number,
    arc: number,
  ): BrepId;
  create_sphere(centre: Point, radius: number): BrepId;
  create_partial_sphere(centre: Point, radius: number, start: number, arc: number): BrepId;
  create_torus(centre: Point, majorRadius: number, minorRadius: number): BrepId;
  /** A pyramid on a square base. */
  create_pyramid(base: Point, length: number, height: number): BrepId;
}

export function primitiveCalls({ oc, bodies }: Kernel): PrimitiveCalls {
  // Lives as long as these calls do, so equal solids are shared within one kernel only.
  const recent = new RecentSolids();
  /** OpenCascade makes something of sizes that aren't any, such as a box without volume of a side that is NaN. */
  const make = (
    name: string,
    { place, sizes, start = 0 }: Measures,
    build: () => TopoDS_Shape,
    describe?: () => BodyData,
  ): BrepId => {
    if (![...place, ...sizes].every(Number.isFinite) || sizes.some((size) => size < 0)) {
      throw invalidInput(`a ${name} can't have the sizes ${sizes.join(', ')}`);
    }
    // Zeros are left out, since a cone with a tip has a radius of 0: sizes 0, 3 and 4 give 3 here.
    const smallest = Math.min(...sizes.filter((size) => size > 0));
    if (smallest < SMALLEST_SIZE) {
      throw invalidInput(
        `a ${name} needs sizes of ${SMALLEST_SIZE} at least, not ${smallest}; model it in larger units`,
      );
    }
    // Everything that shapes the solid must be in the key, or a call would get another one's
    // solid. Whole and partial solids share a name but not a count of numbers: a cylinder has six,
    // a part of one seven, because of its arc.
    const key = [name, ...place, ...sizes, start].join(' ');
    // `build` and `describe` run only if the key isn't among the recent solids. `take` hands over
    // one use of the prototype, which the new body then holds.
    return bodies.add(new Body(recent.take(key, () => new Prototype(oc, build(), describe?.()))));
  };
  // Disposes of the maker once its shape is taken; the shape itself goes on to the prototype.
  const solidOf = (maker: { Shape(): TopoDS_Shape } & Disposable): TopoDS_Shape => {
    using made = maker;
    return made.Shape();
  };

  return {
    create_box: (corner, length, width, height) =>
      make('box', { place: corner, sizes: [length, width, height] }, () => {
        using point = new oc.gp_Pnt(...corner);
        return solidOf(new oc.BRepPrimAPI_MakeBox(point, length, width, height));
      }),
    // The whole cylinder is the one solid here that also brings a description of its data; the
    // others leave that argument out.
    create_cylinder: (base, radius, height) =>
      make(
        'cylinder',
        { place: base, sizes: [radius, height] },
        () => {
          using axes = upright(oc, base);
          return solidOf(new oc.BRepPrimAPI_MakeCylinder(axes, radius, height));
        },
        () => cylinderData(base, radius, height),
      ),
    // The arc counts as a size, so a negative one is refused, whereas `start` is kept apart and
    // may well be negative.
    create_partial_cylinder: (base, radius, height, start, arc) =>
      make('cylinder', { place: base, sizes: [radius, height, arc], start }, () => {
        // The maker measures its arc from the x axis of these axes, so turning them by `start` is
        // what puts the part in its place.
        using axes = upright(oc, base, start);
        return solidOf(new oc.BRepPrimAPI_MakeCylinder(axes, radius, height, radians(arc)));
      }),
    create_cone: (base, bottomRadius, topRadius, height) =>
      make('cone', { place: base, sizes: [bottomRadius, topRadius, height] }, () =>
        revolveCone(oc, base, { bottomRadius, topRadius, height, start: 0, arc: 360 }),
      ),
    create_partial_cone: (base, bottomRadius, topRadius, height, start, arc) =>
      make('cone', { place: base, sizes: [bottomRadius, topRadius, height, arc], start }, () =>
        revolveCone(oc, base, { bottomRadius, topRadius, height, start, arc }),
      ),
    create_sphere: (centre, radius) =>
      make('sphere', { place: centre, sizes: [radius] }, () => {
        using axes = upright(oc, centre);
        return solidOf(new oc.BRepPrimAPI_MakeSphere(axes, radius));
      }),
    // The arc runs around z, so this is a wedge from pole to pole and not a cap.
    create_partial_sphere: (centre, radius, start, arc) =>
      make('sphere', { place: centre, sizes: [radius, arc], start }, () => {
        using axes = upright(oc, centre, start);
        return solidOf(new oc.BRepPrimAPI_MakeSphere(axes, radius, radians(arc)));
      }),
    create_torus: (centre, majorRadius, minorRadius) =>
      make('torus', { place: centre, sizes: [majorRadius, minorRadius] }, () => {
        using axes = upright(oc, centre);
        return solidOf(new oc.BRepPrimAPI_MakeTorus(axes, majorRadius, minorRadius));
      }),
    create_pyramid: ([x, y, z], length, height) =>
      make('pyramid', { place: [x, y, z], sizes: [length, height] }, () => {
        const half = length / 2;
        const points: Point[] = [
          [x - half, y - half, z],
          [x + half, y - half, z],
          [x + half, y + half, z],
          [x - half, y + half, z],
          [x, y, z + height],
        ];
        // Corners run counterclockwise as seen from outside: side 3 is 3, 0, 4, while the base
        // runs 3, 2, 1, 0 because it is seen from below. So each edge is used once in either
        // direction by its two faces.
        const sides = [0, 1, 2, 3].map((corner) => [[corner, (corner + 1) % 4, 4]] as const);
        return oc.BRepToolsWrapper.Read(
          writeShape(planPolyhedron(points, [[[3, 2, 1, 0]], ...sides])),
        );
      }),
  };
}

/** What is smaller falls into the tolerance of its own corners, and comes out without some of its faces. */
const SMALLEST_SIZE = 1e-6;

/** Axes along z whose x points `start` degrees past the world's. */
function upright(oc: OpenCascadeInstance, origin: Point, start = 0): gp_Ax2 {
  // The three parts are disposed of on return, but the axes are the caller's to dispose of.
  using point = new oc.gp_Pnt(...origin);
  using z = new oc.gp_Dir(0, 0, 1);
  using x = new oc.gp_Dir(Math.cos(radians(start)), Math.sin(radians(start)), 0);
  // The main direction comes before the x direction.
  return new oc.gp_Ax2(point, z, x);
}

interface ConeSizes {
  readonly bottomRadius: number;
  readonly topRadius: number;
  readonly height: number;
  readonly start: number;
  readonly arc: number;
}

/** The build has no class for cones: this turns half of a cone's section around its axis. */
function revolveCone(
  oc: OpenCascadeInstance,
  [x, y, z]: Point,
  { bottomRadius, topRadius, height, start, arc }: ConeSizes,
): TopoDS_Shape {
  const [cos, sin] = [Math.cos(radians(start)), Math.sin(radians(start))];
  const at = (radius: number, up: number): Point => [x + radius * cos, y + radius * sin, z + up];
  // Half of the section, from the axis outwards and back to it. A radius of 0 adds no corner, as
  // it would repeat the one on the axis and leave an edge without length. Radii 2 and 1 give four
  // corners, 3 and 0 a triangle.
  const corners = [
    at(0, 0),
    ...(bottomRadius > 0 ? [at(bottomRadius, 0)] : []),
    ...(topRadius > 0 ? [at(topRadius, height)] : []),
    at(0, height),
  ];
  using wire = new oc.BRepBuilderAPI_MakeWire();
  for (const [index, corner] of corners.entries()) {
    using from = new oc.gp_Pnt(...corner);
    // The remainder leads from the last corner back to the first, which closes the outline along
    // the axis. That edge sweeps no face, so a triangle turned fully gives two faces.
    using to = new oc.gp_Pnt(...corners[(index + 1) % corners.length]!);
    using maker = new oc.BRepBuilderAPI_MakeEdge(from, to);
    using edge = maker.Edge();
    wire.Add(edge);
  }
  using outline = wire.Wire();
  // `true` accepts flat outlines only.
  using face = new oc.BRepBuilderAPI_MakeFace(outline, true);
  using section = face.Face();
  using origin = new oc.gp_Pnt(x, y, z);
  using up = new oc.gp_Dir(0, 0, 1);
  using axis = new oc.gp_Ax1(origin, up);
  // The section already stands at `start`, so only the arc is turned here. `false` lets the solid
  // use the section itself instead of a copy.
  using maker = new oc.BRepPrimAPI_MakeRevol(section, axis, radians(arc), false);
  return maker.Shape();
}
