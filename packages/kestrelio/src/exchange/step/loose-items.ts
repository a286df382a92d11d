/*
 * Turns the named placements, free curves and points of a STEP file into model items. The outer
 * loop goes through the representations, sets the units of each one's owner, and asks for all
 * placements of each item. The inner function then maps one instance under one placement matrix,
 * and calls itself for the members of geometric sets. A type that isn't handled gives an empty
 * list, so the results of all calls simply join into one flat list.
 */
import { _isCrash } from '../../kernel/native-failures.ts';
import { ModelingError } from '../../kernel/errors.ts';
import { Location } from '../../values/location.ts';
import { type Matrix, mapDirection, mapPoint } from '../../values/matrices.ts';
import { Plane } from '../../values/plane.ts';
import { _vec } from '../../values/vector.ts';
import type { Assembly } from './assembly.ts';
import type { _Interp } from './interpreter.ts';
import { StepCurve, StepFrame, StepPoint } from './model.ts';
import { Ref, itemAt, itemsOf, type StepColors } from '@zorlen/opencascade/step-text';
import { _curveShape, wireCurve } from './wire-frame.ts';

/**
 * The whole type name has to match, and the COMPLEX: prefix counts for the spline forms alone. A
 * bare LINE doesn't match: it has no ends.
 */
const CURVES =
  /^(?:TRIMMED_CURVE|COMPOSITE_CURVE|CIRCLE|ELLIPSE|POLYLINE|(?:COMPLEX:)?(?:B_SPLINE_CURVE_WITH_KNOTS|BEZIER_CURVE|UNIFORM_CURVE|QUASI_UNIFORM_CURVE))$/;

type LooseItem = StepFrame | StepCurve | StepPoint;

/** Coordinate systems that have a name, and curves and points that belong to no body, each at all its places. */
export function readLooseItems({
  interp,
  assembly,
  colors,
}: {
  readonly interp: _Interp;
  readonly assembly: Assembly;
  readonly colors: StepColors;
}): LooseItem[] {
  const { file } = interp;
  const read = (id: number, owner: number, placement: Matrix): LooseItem[] => {
    const [type, values] = file.get(id);
    // A complex instance keeps its name in its REPRESENTATION_ITEM part, so the name is looked up
    // there first.
    const named = file.complex.get(id)?.get('REPRESENTATION_ITEM') ?? values;
    const name = typeof named[0] === 'string' ? named[0] : '';
    const about = [assembly.productNames.get(owner) ?? '', colors.get(id) ?? null] as const;
    if (type === 'GEOMETRIC_CURVE_SET' || type === 'GEOMETRIC_SET') {
      const members = itemsOf(itemAt(values, 1)).flatMap((one) =>
        one instanceof Ref ? one.id : [],
      );
      // A set that lists itself would recurse without end.
      return members.flatMap((member) => (member === id ? [] : read(member, owner, placement)));
    }
    if (type === 'AXIS2_PLACEMENT_3D') {
      if (name.trim() === '') return []; // it only places other items
      const [origin, z, x] = interp.axis2(id);
      // Only x and y (z cross x) are mapped. The normal is their cross product, so the plane stays
      // right-handed even under a placement that mirrors.
      const [along, upright] = [x, _vec(z).cross(x).toArray()].map((one) =>
        _vec(mapDirection(placement, one)),
      );
      const plane = new Plane(mapPoint(placement, origin), along!, along!.cross(upright!));
      return [new StepFrame(name, plane, ...about)];
    }
    if (type === 'CARTESIAN_POINT') {
      return [new StepPoint(name, _vec(mapPoint(placement, interp.point(id))), ...about)];
    }
    if (!CURVES.test(type)) return [];
    const curve = wireCurve(interp, id);
    const shape = curve && _curveShape(curve);
    return shape ? [new StepCurve(name, new Location(placement).mul(shape), ...about)] : [];
  };
  return assembly.itemsByRepresentation().flatMap(([owner, items]) => {
    // The interpreter is shared, so the units have to be set before items of this owner are read.
    interp.useUnits(owner);
    return items.flatMap((id) =>
      assembly.placementsOf(id).flatMap(({ matrix }) => {
        try {
          return read(id, owner, matrix);
        } catch (failure) {
          // An ordinary error costs one item at one place. Other errors, and crashes of the
          // kernel, go on to the caller.
          const isOfOneItem = [RangeError, TypeError, ModelingError].some(
            (kind) => failure instanceof kind,
          );
          if (!isOfOneItem || _isCrash(failure)) throw failure;
          return [];
        }
      }),
    );
  });
}
