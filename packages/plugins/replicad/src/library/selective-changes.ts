/*
 * Replaces `fillet`, `chamfer`, `shell` and `draft` of 3D shapes and `sweepSketch` of sketches.
 * Each first runs the callbacks of the model as model code and boils their answers down to places,
 * sizes and settings, or to a finished profile. These go to `answerStep` as `values`, beside a
 * `compute` that does the geometry, so the step can be told apart from others without running it.
 * Fillets and chamfers work on copies through `changeEdges`, which calls an `attempt` with a share
 * of the wanted sizes.
 */
import { hollowSolid, type OpenCascadeInstance } from '@zorlen/opencascade';
import type {
  AnyShape,
  ChamferRadius,
  Edge,
  EdgeFinder,
  Face,
  FaceFinder,
  FilletRadius,
  FinderFunction,
  GenericSweepConfig,
  Plane,
  PlaneName,
  Point,
  RadiusConfig,
  Shape3D,
  Sketch,
} from 'replicad';
import type { ChamferEdgeConfig } from 'replicad/shape-functions';
import { changeEdges } from './fitting-sizes.ts';
import type { ReplicadLibrary } from './replicad-library.ts';
import { answerStep, asModelCode } from './routing.ts';
import { addPlaneCurves, explore, ordinalsIn } from './subshapes.ts';
import { warnOfTightBends } from './tight-bends.ts';

type ShapeFunctions = typeof import('replicad/shape-functions');
type TopoDS_Shape = AnyShape['wrapped'];
type Find<Finder> = FinderFunction<Finder, AnyShape>;

/**
 * Lets the operations that ask a callback what to change ask it first. Then only its answer counts, whatever the
 * callback looked at. A radius of 0 leaves edges sharp, where the library takes 1 for it or fails.
 */
export function selectBeforeChange(
  library: ReplicadLibrary,
  { chamferShape, draftShape, filletShape, isFilletRadius, shellShape }: ShapeFunctions,
): void {
  const { _3DShape, cast, EdgeFinder, FaceFinder, isShape3D, Plane, Sketch, Transformation } =
    library;

  /** The places of the edges that get a radius. */
  function selectEdges<Radius>(
    shape: Shape3D,
    radii: RadiusConfig<Radius>,
    filter: Find<EdgeFinder> | undefined,
    isRadius: (value: unknown) => value is Radius,
  ) {
    // A separate filter counts only beside a plain radius: `fillet(2, f)` turns into `{ radius: 2,
    // filter: f(finder, shape) }`. Any other config is taken as it is.
    const config =
      isRadius(radii) && filter
        ? { radius: radii, filter: asModelCode(filter)(new EdgeFinder(), shape) }
        : radii;
    const radiusOf = createRadiusChoice(config, isRadius);
    // The ordinal is the place in `shape.edges`. It is looked up again in the edges of a copy, so
    // both have to list them in the same order.
    const selected = shape.edges.flatMap((edge, ordinal) => {
      const radius = radiusOf(edge);
      // A function leaves an edge out by giving anything falsy, 0 included. Otherwise only null
      // leaves it out, so a configured radius of 0 still selects the edge.
      const isSelected = typeof config === 'function' ? radius : radius !== null;
      return isSelected ? [{ ordinal, radius: radius as Radius }] : [];
    });
    // The finder may go only now, after each edge was checked against it. `keep` leaves it to its
    // owner.
    if (!isRadius(config) && isFilterConfig(config) && !config.keep) config.filter.delete();
    return selected;
  }

  function change(
    verb: string,
    receiver: Shape3D,
    { values, compute }: { values(): readonly unknown[] | undefined; compute(): TopoDS_Shape },
  ) {
    return answerStep({
      op: `Shape.${verb}`,
      receiver,
      values,
      // The inner `compute()` is the parameter, not this method. The check for a 3D shape sits
      // inside the step, so its error belongs to the step's outcome.
      compute() {
        const changed = cast(compute());
        if (!isShape3D(changed)) throw new Error(`Could not ${verb} as a 3d shape`);
        return changed;
      },
      deterministicErrors: true,
    }) as Shape3D;
  }

  /**
   * A copy to be rounded. Fillets let the tolerances of their solid grow, as boolean operations do, and nobody wants
   * that of a solid that is kept.
   */
  function copyToRound(solid: Shape3D): Shape3D {
    const copy = cast(new Transformation().transform(solid.wrapped)) as Shape3D;
    addPlaneCurves(library, copy);
    return copy;
  }

  /** Rounds all solids at once, or else one after the other: together, the two n of "Anna" fail by any radius. */
  function round(
    shape: Shape3D,
    selected: readonly { readonly ordinal: number; readonly radius: FilletRadius }[],
  ): TopoDS_Shape {
    const { edges, solids, wrapped } = shape;
    // Edges are looked up in the shape that is rounded, because those of the solid it was copied
    // from are different objects.
    const places = selected.map((each) => ({ ...each, edge: edges[each.ordinal]! }));
    try {
      return filletShape(wrapped, places);
    } catch (error) {
      // Faces outside of any solid would be lost in the compound built below, so the first error
      // stands if there are some, or if there are fewer than two solids to part.
      const [looseFace] = explore(library, wrapped, 'faces', 'solids');
      if (solids.length < 2 || looseFace) throw error;
      const rounded = solids.map((solid) => {
        const ordinals = ordinalsIn(library, shape, 'edges', solid.edges)!;
        // If a second solid holds edges 12 to 23, a selection of 3 and 14 gives it only 14. A
        // solid that gets none goes into the compound unchanged.
        const own = places.filter(({ ordinal }) => ordinals.includes(ordinal));
        return own.length === 0 ? solid : cast(filletShape(solid.wrapped, own));
      });
      return library.makeCompound(rounded).wrapped;
    }
  }

  /** Changes faces by the same settings. */
  function changeFaces(
    verb: string,
    receiver: Shape3D,
    faces: readonly Face[],
    settings: readonly unknown[],
    compute: () => TopoDS_Shape,
  ) {
    // Opening face 5 with a wall of 2 and the default tolerance gives `[5, 2, 0.001]`. If the
    // faces can't be placed, the result is undefined rather than a list that lacks them.
    const values = () => {
      const ordinals = ordinalsIn(library, receiver, 'faces', faces);
      return ordinals && [...ordinals, ...settings];
    };
    return change(verb, receiver, { values, compute });
  }

  // Solids are counted inside the shape, so a compound around a single solid qualifies too.
  const isSingleSolid = ({ wrapped }: Shape3D) =>
    Array.from(explore(library, wrapped, 'solids')).length === 1;

  /** As `shellShape` does where that is right. */
  function hollowOut(
    { wrapped }: Shape3D,
    wall: { faces: readonly Face[]; thickness: number; tolerance: number },
  ): TopoDS_Shape {
    // The result is freed on leaving this method, so its shape is read before that. No result
    // means that the wall doesn't fit.
    using hollow = hollowSolid(library.getOC() as OpenCascadeInstance, {
      solid: wrapped,
      openings: wall.faces.map((face) => face.wrapped),
      thickness: wall.thickness,
      tolerance: wall.tolerance,
      isQuick: true,
    });
    if (hollow) return hollow.shape;
    throw new Error(
      `A wall of ${wall.thickness} mm doesn't fit into this solid. Try another thickness, or hollow the solid out before you round its edges.`,
    );
  }

  Object.assign(_3DShape.prototype, {
    fillet(this: Shape3D, radii: RadiusConfig<FilletRadius>, filter?: Find<EdgeFinder>) {
      const selected = selectEdges(this, radii, filter, isFilletRadius);
      return change('fillet', this, {
        values: () => selected.flatMap(({ ordinal, radius }) => [ordinal, radius]),
        compute: () => {
          // `every` is true for an empty list, hence the check of the length. With all radii 0
          // there is nothing to round, and the caller still gets a shape of its own.
          if (selected.length > 0 && selected.every(({ radius }) => radius === 0)) {
            return copyToRound(this).wrapped;
          }
          return changeEdges(library, {
            verb: 'fillet',
            solid: this,
            sizes: selected.flatMap(({ radius }) => radius),
            // Each attempt starts from a new copy, so a failed one leaves no traces for the next.
            // At a share of 0.5 a radius of 4 becomes 2, and `[2, 4]` becomes `[1, 2]`.
            attempt: (share) =>
              round(
                copyToRound(this),
                selected.map(({ ordinal, radius }) => ({
                  ordinal,
                  radius: scaleSize(radius, share) as FilletRadius,
                })),
              ),
          });
        },
      });
    },

    chamfer(this: Shape3D, radii: RadiusConfig<ChamferRadius>, filter?: Find<EdgeFinder>) {
      const selected = selectEdges(this, radii, filter, isChamferRadius).map(
        ({ ordinal, radius }) => {
          if (typeof radius === 'number') return { ordinal, sizes: { radius } };
          // The callback is taken out, so that `sizes` holds only numbers that can be scaled and
          // compared. The face it selects is kept as a place, like the edge.
          const { selectedFace, ...sizes } = radius;
          const faces = asModelCode(selectedFace)(new FaceFinder(), this);
          const face = faces.find(this, { unique: true });
          return { ordinal, sizes, faceOrdinal: ordinalsIn(library, this, 'faces', [face])?.[0] };
        },
      );
      return change('chamfer', this, {
        values: () => selected,
        compute: () => {
          // Only plain radii can count as sharp here; sizes given by distances go on to
          // `changeEdges`.
          if (
            selected.length > 0 &&
            selected.every(({ sizes }) => 'radius' in sizes && sizes.radius === 0)
          ) {
            return copyToRound(this).wrapped;
          }
          // Angles are no lengths and are left out: `{ distance: 2, angle: 45 }` adds just 2,
          // while `{ distances: [1, 3] }` adds 1 and 3.
          return changeEdges(library, {
            verb: 'chamfer',
            solid: this,
            sizes: selected.flatMap(({ sizes }) =>
              Object.entries(sizes).flatMap(([name, size]) => (name === 'angle' ? [] : size)),
            ),
            attempt: (share) => {
              const { edges, faces, wrapped } = copyToRound(this);
              // Without a face the ordinal falls back to -1, which finds undefined in the list, so
              // a plain radius carries no face.
              const configs = selected.map(({ ordinal, sizes, faceOrdinal = -1 }) => ({
                ...scaleChamfer(sizes, share),
                edge: edges[ordinal],
                face: faces[faceOrdinal],
              }));
              return chamferShape(wrapped, configs as ChamferEdgeConfig[]);
            },
          });
        },
      });
    },

    shell(
      this: Shape3D,
      config: number | { readonly filter: FaceFinder; readonly thickness: number },
      toleranceOrFilter?: number | Find<FaceFinder> | null,
      lastTolerance = 1e-3,
    ) {
      // The second argument is the tolerance in `shell({ filter, thickness }, 0.01)` but the
      // filter in `shell(2, filter, 0.01)`, where the tolerance comes third.
      const tolerance = typeof toleranceOrFilter === 'number' ? toleranceOrFilter : lastTolerance;
      // Without a filter the finder stays open to all faces, which ends in the second error below.
      const select =
        typeof toleranceOrFilter === 'function'
          ? asModelCode(toleranceOrFilter)
          : (all: FaceFinder) => all;
      const { thickness, filter } =
        typeof config === 'number'
          ? { thickness: config, filter: select(new FaceFinder(), this) }
          : config;
      const faces = filter.find(this);
      // OpenCascade would give the hollow in place of what is around it.
      if (faces.length === 0) throw new Error('Could not shell, no face was selected');
      // It would stay solid.
      if (faces.length === this.faces.length) {
        throw new Error(
          "shell() needs to know which faces to open, as in .shell(2, (faces) => faces.inPlane('XY', 30)).",
        );
      }
      // A thickness of 0 or less, or a shape that isn't exactly one solid, takes the library's own
      // way.
      return changeFaces('shell', this, faces, [thickness, tolerance], () =>
        thickness > 0 && isSingleSolid(this)
          ? hollowOut(this, { faces, thickness, tolerance })
          : shellShape(this.wrapped, { faces, thickness, tolerance }),
      );
    },

    draft(
      this: Shape3D,
      angle: number,
      select: Find<FaceFinder>,
      neutralPlane: Plane | PlaneName = 'XY',
    ) {
      // The faces are found before the step, since their places are part of what identifies it.
      const faces = asModelCode(select)(new FaceFinder(), this).find(this);
      return changeFaces('draft', this, faces, [angle, neutralPlane], () =>
        draftShape(this.wrapped, { faces, angle, neutralPlane: neutralPlane as PlaneName }),
      );
    },
  });

  // The original is kept before it is replaced, because the replacement calls it.
  const { sweepSketch } = Sketch.prototype;
  Object.assign(Sketch.prototype, {
    sweepSketch(
      this: Sketch,
      sketchOnPlane: (plane: Plane, origin: Point) => Sketch,
      config?: GenericSweepConfig,
    ) {
      const start = this.wire.startPoint;
      // The normal points back along the path. For a path that starts towards +X with a default
      // direction of +Z, it is (-1, 0, 0) and the x direction is (0, -1, 0).
      const normal = this.wire.tangentAt(1e-9).multiply(-1).normalize();
      const xDirection = normal.cross(this.defaultDirection).multiply(-1);
      const profile = asModelCode(sketchOnPlane)(new Plane(start, xDirection, normal), start);
      if (profile instanceof Sketch) warnOfTightBends(this, profile);
      // OpenCascade turns a profile until it is across the path. On a round path or a helix it also turns one that is, by 180°,
      // if it is deeper than wide: a thread then gets its teeth the wrong way round.
      const isAcross =
        profile instanceof Sketch && Math.abs(profile.defaultDirection.dot(normal)) > 1 - 1e-9;
      // The config is spread last, so a setting that the model gives itself wins.
      const settings = isAcross ? { forceProfileSpineOthogonality: false, ...config } : config;
      const swept = answerStep({
        op: 'Sketch.sweepSketch',
        receiver: this,
        values: () => [profile, settings],
        // The callback has been asked already, so the original gets one that hands over the
        // finished profile.
        compute: () => sweepSketch.call(this, () => profile, settings),
        deterministicErrors: true,
      });
      // The path is used up only after the step, which still reads it.
      this.delete();
      return swept;
    },
  });
}

interface FilterConfig<Radius> {
  readonly filter: EdgeFinder;
  readonly radius: Radius;
  readonly keep?: boolean;
}

function isFilterConfig<Radius>(config: RadiusConfig<Radius>): config is FilterConfig<Radius> {
  return typeof config === 'object' && config !== null && 'filter' in config;
}

function createRadiusChoice<Radius>(
  config: RadiusConfig<Radius>,
  isRadius: (value: unknown) => value is Radius,
): (edge: Edge) => Radius | null {
  // This check comes first because a chamfer radius can be an object too, which would otherwise be
  // read as a filter config.
  if (isRadius(config)) return () => config;
  if (typeof config === 'function') return asModelCode(config as (edge: Edge) => Radius | null);
  const { filter, radius } = config as FilterConfig<Radius>;
  // `??` fills in 1 only for a missing radius and lets 0 through, where `||` would turn 0 into 1.
  return (edge) => (filter.shouldKeep(edge) ? (radius ?? (1 as Radius)) : null);
}

function scaleSize(size: number | readonly number[], share: number): number | readonly number[] {
  return typeof size === 'object' ? size.map((each) => each * share) : size * share;
}

/** Its angle stays. */
function scaleChamfer<Sizes extends object>(sizes: Sizes, share: number): Sizes {
  // At a share of 0.5, `{ distance: 4, angle: 30 }` becomes `{ distance: 2, angle: 30 }`, so the
  // slope of the chamfer is kept while it shrinks.
  const scaled = Object.entries(sizes).map(([name, size]) => [
    name,
    name === 'angle' ? size : scaleSize(size, share),
  ]);
  return Object.fromEntries(scaled) as Sizes;
}

function isChamferRadius(value: unknown): value is ChamferRadius {
  if (typeof value === 'number') return true;
  // An object without `selectedFace` is no radius, which leaves filter configs to the other
  // branches. A single `distance` also needs its `angle`.
  if (typeof value !== 'object' || value === null || !('selectedFace' in value)) return false;
  return 'distances' in value || ('distance' in value && 'angle' in value);
}
