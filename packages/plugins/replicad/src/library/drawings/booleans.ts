import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Drawing, Shape2D } from 'replicad';
import { outlinesOf } from '../drawing-state.ts';
import type { ReplicadLibrary } from '../replicad-library.ts';
import { refuseHolders, warnOfFurtherShapes } from '../shape-arguments.ts';
import { explore } from '../subshapes.ts';
import { areasOf, toGroup, toPart, toShape } from './areas.ts';
import { fillOutlines, haveContacts } from './filling.ts';
import { addHoles, areApart, factsOf, isWithin, type Area } from './outlines.ts';
import { PlaneFaces } from './plane-faces.ts';

const algorithms = {
  fuse: 'BRepAlgoAPI_Fuse',
  cut: 'BRepAlgoAPI_Cut',
  intersect: 'BRepAlgoAPI_Common',
} as const;

type Operation = keyof typeof algorithms;

/**
 * Lets OpenCascade combine drawings. The library itself draws a plate once for each of several notches, forgets all holes
 * but one, and leaves bars that cross others as they are.
 */
export function combineByFaces(library: ReplicadLibrary): void {
  const { Blueprint, Blueprints, Drawing } = library;
  const originals = {
    cut: library.cut2D,
    fuse: library.fuse2D,
    intersect: library.intersect2D,
  };
  for (const operation of ['cut', 'fuse', 'intersect'] as const) {
    Object.assign(Drawing.prototype, {
      [operation](this: Drawing, other: Drawing, ...further: readonly unknown[]) {
        refuseHolders(other, 'fuse');
        warnOfFurtherShapes(operation, further);
        return new Drawing(combineShapes(operation, outlinesOf(this), outlinesOf(other)));
      },
    });
  }

  function combineShapes(operation: Operation, one: Shape2D, other: Shape2D): Shape2D {
    const [areas, others] = [areasOf(library, one), areasOf(library, other)];
    const areGroups = one instanceof Blueprints || other instanceof Blueprints;
    if (!one || !other || isProjection(areas) || isProjection(others)) {
      const all = [...areas, ...others];
      // The library fails at some corners of open lines, even if nothing crosses them.
      const areBeside = areGroups && hasOpenLines(all) && !doMeet(areas, others);
      return operation === 'fuse' && areBeside
        ? toGroup(library, all)
        : originals[operation](one, other);
    }
    // Models know edges by their numbers, so areas stand in the order that the library gives them.
    const isAddedFirst =
      operation === 'fuse' && !(one instanceof Blueprint || other instanceof Blueprints);
    const pair = [fillCrossings(library, areas), fillCrossings(library, others)] as const;
    const combined = combineAreas(library, operation, isAddedFirst ? [pair[1], pair[0]] : pair);
    if (operation === 'fuse') {
      const areSingle = one instanceof Blueprint && other instanceof Blueprint;
      return areSingle ? toShape(library, combined) : toGroup(library, combined);
    }
    if (!areGroups) return toShape(library, combined);
    return combined.length === 1 ? toPart(library, combined[0]!) : toGroup(library, combined);
  }
}

/**
 * Projections of solids have open lines, and the outlines of holes as parts of their own. The library's own functions
 * keep these, where joining areas would swallow them.
 */
function isProjection(areas: readonly Area[]): boolean {
  if (hasOpenLines(areas)) return true;
  return areas.some(([outline]) =>
    areas.some(
      ([outer, ...holes]) =>
        isWithin(outline, outer) && !holes.some((hole) => isWithin(outline, hole)),
    ),
  );
}

function hasOpenLines(areas: readonly Area[]): boolean {
  return areas.flat().some((outline) => !factsOf(outline).isClosed);
}

function doMeet(areas: readonly Area[], others: readonly Area[]): boolean {
  const otherOutlines = others.flat();
  return areas.flat().some((outline) => otherOutlines.some((other) => outline.intersects(other)));
}

/** Outlines that cross themselves, such as stars of five lines, would have a wrong area. */
function fillCrossings(library: ReplicadLibrary, areas: readonly Area[]): readonly Area[] {
  return areas.flatMap((area) =>
    area.length === 1 && haveContacts(library, area) ? fillOutlines(library, area) : [area],
  );
}

/** Combines only what lies close together. */
function combineAreas(
  library: ReplicadLibrary,
  operation: Operation,
  [areas, others]: readonly [readonly Area[], readonly Area[]],
): readonly Area[] {
  const isNear = ([outline]: Area, all: readonly Area[]) =>
    all.some(([other]) => !areApart(outline, other));
  if (operation === 'fuse') {
    const near = areas.filter((area) => isNear(area, others));
    const otherNear = others.filter((area) => isNear(area, areas));
    return [
      ...(near.length > 0 ? combineNearby(library, operation, near, otherNear) : []),
      ...areas.filter((area) => !near.includes(area)),
      ...others.filter((area) => !otherNear.includes(area)),
    ];
  }
  return areas.flatMap((area) => {
    const near = others.filter((other) => isNear(other, [area]));
    if (near.length > 0) return combineNearby(library, operation, [area], near);
    return operation === 'cut' ? [area] : [];
  });
}

/** Leaves out the holes that the others don't reach: OpenCascade would take its time for each of them. */
function combineNearby(
  library: ReplicadLibrary,
  operation: Operation,
  areas: readonly Area[],
  others: readonly Area[],
): readonly Area[] {
  const [near, untouched] = setHolesAside(areas, others);
  const [otherNear, otherUntouched] = setHolesAside(others, areas);
  const combined = combineFaces(library, operation, near, otherNear);
  if (operation === 'intersect') return combined;
  return addHoles(combined, operation === 'fuse' ? [...untouched, ...otherUntouched] : untouched);
}

function setHolesAside(areas: readonly Area[], others: readonly Area[]) {
  const holes = areas.flatMap(([, ...held]) => held);
  const untouched = new Set(
    holes.filter((hole) => others.every(([other]) => areApart(hole, other))),
  );
  const near = areas.map(([outer, ...held]): Area => [
    outer,
    ...held.filter((hole) => !untouched.has(hole)),
  ]);
  return [near, [...untouched]] as const;
}

function combineFaces(
  library: ReplicadLibrary,
  operation: Operation,
  areas: readonly Area[],
  others: readonly Area[],
): readonly Area[] {
  const oc = library.getOC() as OpenCascadeInstance;
  using faces = new PlaneFaces(library);
  using drawn = faces.draw(areas);
  using otherDrawn = faces.draw(others);
  using builder = new oc[algorithms[operation]]();
  builder.SetArguments(drawn);
  builder.SetTools(otherDrawn);
  builder.Build();
  if (builder.HasErrors()) throw new Error("These drawings can't be combined.");
  faces.follow(builder);
  if (operation === 'fuse') builder.SimplifyResult(false, true); // a circle of one edge would have no offset
  using result = builder.Shape();
  return explore(library, result, 'faces')
    .flatMap((face) => faces.read(face))
    .toArray();
}
