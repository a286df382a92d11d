/*
 * Checks the geometric values together: vectors, turns, planes, locations, boxes and axes. Exact
 * comparison is used where results must come out without rounding, as at right angles, and
 * `assertClose` where square roots or sines come in. Several tests go there and back, through a
 * plane's local coordinates or a location's inverse, so that both ways have to agree.
 */
import assert from 'node:assert/strict';
import { inspect } from 'node:util';
import { describe, expect, test } from 'vitest';
import { Align, alignmentOffset } from './align.ts';
import { Axis, X, Z } from './axis.ts';
import { BoundBox, _disjoint } from './box.ts';
import { Location, Pos, Rot } from './location.ts';
import { Plane } from './plane.ts';
import { _rotAxis } from './turns.ts';
import { type PointLike, Vector, _direction, _vec } from './vector.ts';

/** Compares numbers however deep, up to rounding. */
function assertClose(actual: Iterable<number>, expected: Iterable<number>): void {
  const [one, other] = [[...actual], [...expected]];
  // The loop below walks `one`, so without this check extra numbers in `expected` would go unseen.
  assert.equal(one.length, other.length);
  for (const [at, number] of one.entries()) expect(number).toBeCloseTo(other[at]!, 12);
}

describe('a vector', () => {
  test('is read from two or three numbers', () => {
    assert.deepEqual(new Vector([1, 2]).toArray(), [1, 2, 0]);
    assert.deepEqual([...new Vector(new Vector(1, 2, 3))], [1, 2, 3]);
  });

  for (const wrong of [[1], [1, 2, 3, 4], ['1', 2], [Number.NaN, 0], 'abc', null, {}]) {
    test(`refuses ${inspect(wrong)}`, () => {
      assert.throws(() => _vec(wrong as PointLike), { name: 'TypeError', message: /^a point / });
    });
  }

  test('tells tiny angles exactly', () => {
    // The cosine of so small an angle rounds to 1, so an arc cosine would give 0 instead of about
    // 5.7e-8 degrees.
    expect(new Vector(1, 0, 0).angleTo([1, 1e-9, 0])).toBeCloseTo((1e-9 * 180) / Math.PI, 18);
    assert.equal(new Vector(1, 0, 0).angleTo([-2, 0, 0]), 180);
  });

  test('is parallel to its opposite', () => {
    assert.ok(new Vector(0, 0, 2).isParallel([0, 0, -1]));
    assert.ok(!new Vector(0, 0, 2).isParallel([0, 1e-5, -1]));
    assert.ok(new Vector(0, 0, 2).isPerpendicular([5, 0, 0]));
  });

  test('turns by the right-hand rule', () => {
    assert.deepEqual(new Vector(1, 0, 5).rotate(Z, 90).toArray(), [0, 1, 5]);
    assertClose(new Vector(1, 0, 0).rotate([0, 0, 2], 30), [Math.sqrt(3) / 2, 0.5, 0]);
  });
});

test('a direction is a vector or an axis, and needs a length', () => {
  assert.deepEqual(_direction([0, 0, 3], 'facing').toArray(), [0, 0, 1]);
  assert.deepEqual(_direction(new Axis([1, 2, 3], [0, 5, 0]), 'facing').toArray(), [0, 1, 0]);
  assert.throws(() => _direction([0, 0, 0], 'facing'), { message: /^facing: / });
});

test('a turn needs no unit axis and is exact at right angles', () => {
  const axis = { direction: new Vector(0, 0, 7) };
  assert.deepEqual(_rotAxis(axis, 90), [0, -1, 0, 1, 0, 0, 0, 0, 1]);
  // -270 degrees are -3 quarters, which wrap to quarter 1, the same table entry as for 90. The
  // matrices are therefore identical, not just close.
  assert.deepEqual(_rotAxis(axis, -270), _rotAxis(axis, 90));
});

describe('a plane', () => {
  test('places drawings', () => {
    assert.deepEqual(Plane.XZ.fromLocal([3, 4]).toArray(), [3, 0, 4]);
    assert.deepEqual(Plane.XZ.location.mul([3, 4]).toArray(), [3, 0, 4]);
    assert.deepEqual(Plane.XZ.zDir.toArray(), [0, -1, 0]);
  });

  // The two vertical normals need the other branch of `levelIn`: the cross product with the Z
  // direction would vanish for them and leave no x direction.
  for (const normal of [
    [0, 0, 1],
    [0, 0, -1],
    [0, -1, 0],
    [1, 2, 3],
  ] as const) {
    test(`has a right-handed frame around ${normal.join()}`, () => {
      const plane = new Plane([1, 2, 3], null, normal);
      assertClose(plane.xDir.cross(plane.yDir), plane.zDir);
      assertClose(plane.fromLocal(plane.toLocal([7, 8, 9])), [7, 8, 9]);
      expect(plane.distanceTo(plane.project([7, 8, 9]))).toBeCloseTo(0, 12);
      expect(plane.distanceTo(plane.offset(2).origin)).toBeCloseTo(2, 12);
      assertClose(plane.flipped().zDir, plane.zDir.neg());
    });
  }

  test('has an x direction in itself', () => {
    // The part along the normal is taken off: [1, 0, 1] becomes [1, 0, 0]. In the next case
    // nothing remains, and the constructor throws.
    assertClose(new Plane([0, 0, 0], [1, 0, 1], [0, 0, 1]).xDir, [1, 0, 0]);
    assert.throws(() => new Plane([0, 0, 0], [0, 0, 1], [0, 0, 1]), { message: /x direction/ });
  });
});

describe('a location', () => {
  test('applies the other one first', () => {
    const placed = Pos(1, 2).mul(Rot(0, 0, 90));
    assert.deepEqual(placed.position.toArray(), [1, 2, 0]);
    assert.deepEqual(placed.plane.xDir.toArray(), [0, 1, 0]);
    // The turn takes [1, 0, 0] to [0, 1, 0], then the shift adds [1, 2, 0]. In the opposite order
    // the point would end at [-2, 2, 0].
    assert.deepEqual(placed.mul([1, 0, 0]).toArray(), [1, 3, 0]);
    assert.deepEqual(placed.rotateVector([1, 0, 0]).toArray(), [0, 1, 0]);
  });

  test('turns about an axis anywhere', () => {
    // Half a turn takes the axis' origin [1, 0, 0] to [-1, 0, 0], so `about` adds a shift of [2,
    // 0, 0] to keep the axis in place.
    assertClose(Location.about(new Axis([1, 0, 0], [0, 0, 1]), 180).mul([0, 0, 5]), [2, 0, 5]);
  });

  test('is undone by its inverse, also with a mirror and a scale', () => {
    // Scales by 2, -3 and 1, so the determinant is -6: mirrored and uneven, yet invertible.
    const scaled = new Location([2, 0, 0, 1, 0, -3, 0, 2, 0, 0, 1, 3, 0, 0, 0, 1]);
    const location = Rot(10, 20, 30)
      .mul(scaled)
      .mul(Pos(4, 5, 6));
    assertClose(location.inverse().mul(location.mul([7, 8, 9])), [7, 8, 9]);
    // Sixteen zeros are finite and pass the constructor; it is `inverse` that refuses them, for
    // their determinant of 0.
    assert.throws(() => new Location(Array.from({ length: 16 }, () => 0)).inverse(), RangeError);
  });

  test('places whatever can be moved', () => {
    // Any object with a `moved` method will do, since `mul` looks for that name and hands over the
    // location.
    const shape = { moved: (by: Location) => ({ ...shape, by }), by: Pos(0, 0) };
    assert.deepEqual(Pos(1, 2, 3).mul(shape).by.position.toArray(), [1, 2, 3]);
  });
});

describe('a bounding box', () => {
  const box = new BoundBox([0, 0, 0], [2, 4, 6]);

  test('goes around points', () => {
    assert.deepEqual(
      BoundBox.ofPoints([
        [1, 5],
        [3, 2, -1],
      ]).size.toArray(),
      [2, 3, 1],
    );
    assert.throws(() => BoundBox.ofPoints([]), { message: 'a bounding box of no points' });
  });

  test('holds what lies a little outside', () => {
    assert.ok(box.contains([2 + 5e-7, 4, 6]));
    assert.ok(!box.contains([2 + 5e-7, 4, 6], 0));
  });

  test('shows its corners', () => {
    assert.equal(inspect(box), 'BoundBox(min=(0, 0, 0), max=(2, 4, 6))');
  });

  test('is apart from another only beyond the margin', () => {
    // The gap along x is 3 - 2 = 1. A margin of 0.5 leaves the boxes apart, while one equal to the
    // gap doesn't.
    const other = new BoundBox([3, 0, 0], [4, 4, 6]);
    assert.ok(_disjoint(box, other, 0.5) && _disjoint(other, box, 0.5));
    assert.ok(!_disjoint(box, other, 1));
  });

  // Offsets bring the chosen side or centre to 0: the centre [1, 2, 3] gives [-1, -2, -3]. An axis
  // set to null, or beyond the number of axes, stays where it is.
  for (const [align, axes, offset] of [
    [Align.CENTER, 3, [-1, -2, -3]],
    [[Align.MIN, null, Align.MAX], 3, [0, 0, -6]],
    [Align.MAX, 2, [-2, -4, 0]],
    [undefined, 3, [0, 0, 0]],
  ] as const) {
    test(`is aligned by ${inspect(align)} along ${axes} axes`, () => {
      assertClose(alignmentOffset(box, align, axes), offset);
    });
  }

  test('is not aligned by a word that means nothing', () => {
    assert.throws(() => alignmentOffset(box, 'middle' as Align), { message: /"middle"/ });
  });
});

test('the distance from an axis and the way along it don’t depend on each other', () => {
  // The offsets 3 and 4 across the axis give 5; the 9 along it must not count.
  assert.equal(X.distanceTo([9, 3, 4]), 5);
  assert.equal(X.positionAlong([9, 3, 4]), 9);
});
