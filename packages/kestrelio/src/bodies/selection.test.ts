/*
 * Checks how faces and edges picked on one body are found on another, by descent or by place, and
 * how selections are filtered. Small boxes and cylinders are moved, cut and fused, so the expected
 * counts and positions can be worked out by hand. It also covers edges that can't be rounded,
 * edges where bodies meet, and the order in which a ray meets things.
 */
import { expect, test } from 'vitest';
import { Box, Cylinder, Z } from '../index.ts';
import { _list } from '../topology/shape-list.ts';
import { _sharpEdges } from './selection.ts';

test('finds the faces and edges of earlier versions by what became of them', () => {
  const box = Box(10, 20, 30);
  const top = box.faces().top();
  const moved = box.translate([100, 0, 0]).scale(2);
  expect(moved._ownFaces(top)).toEqual([moved.faces().top().one()._f]);
  expect(moved._ownEdges(top)).toHaveLength(4);
  expect(moved.faces().derivedFrom(top)).toHaveLength(1);
  expect(moved.edges().newSince(box)).toHaveLength(0);
  // A box made on its own has no descent from the other, so all six faces count as new.
  expect(Box(1, 1, 1).faces().newSince(box)).toHaveLength(6);

  // Edges that a cut has made are new, and found again as well.
  const drilled = box.cut(Cylinder(2, 40));
  // The drill is longer than the box is high and goes right through, leaving one circle at the top
  // and one at the bottom.
  const rims = drilled.edges().newSince(box);
  expect(rims).toHaveLength(2);
  expect(drilled.rotate(Z, 30)._ownEdges(rims)).toHaveLength(2);
});

test('finds the faces and edges of an unrelated body by their place', () => {
  const box = Box(10, 20, 30);
  const twin = Box(10, 20, 30);
  const [edge] = twin.edges();
  // Direction doesn't matter for a match by place: the ends may be swapped.
  expect(box._ownEdges(edge!.reversed())).toEqual([box.edges()[0]!._e]);
  // The top is selected twice, once within all faces and once alone, but counts once.
  expect(box._ownFaces([twin.faces(), twin.faces().top()])).toHaveLength(6);
  const [edges, radii] = box._resolved([edge!, twin.edges()[3]!], [1, 2]);
  expect(edges.map((one) => one._owner)).toEqual([box, box]);
  expect(radii).toEqual([1, 2]);
  // The smaller top lies at the same height and within the box's own, so only its area tells them
  // apart: 180 against 200.
  expect(() => box._ownFaces(Box(9, 20, 30).faces().top())).toThrow('is not a face of this part');
  expect(() =>
    box._ownEdges(twin.translate([0, 0, 1]).faces().top().one().edges()[0]!.scale(3)),
  ).toThrow('is not an edge of this part');
});

test('refuses selections of nothing and of other things', () => {
  const box = Box(1, 1, 1);
  expect(() => box._ownEdges([])).toThrow('no edges selected');
  // An empty list of faces is fine for `_ownFaces`, unlike `_ownEdges`; `named` refuses it by
  // itself.
  expect(box._ownFaces([])).toEqual([]);
  expect(() => box.named('lid', { faces: [] })).toThrow('named: no faces selected');
  expect(() => box._ownFaces(box.edges() as never)).toThrow(
    'expected faces or a list of them, got Edge',
  );
});

test('leaves out the edges that can’t be rounded', () => {
  const cylinder = Cylinder(5, 10);
  // Seams must be asked for; filtering then leaves the two rims.
  const all = cylinder.edges({ seams: true });
  expect(_sharpEdges(all, 'fillet')).toHaveLength(2);
  expect(() =>
    _sharpEdges(
      all.filter((edge) => edge.isSeam),
      'fillet',
    ),
  ).toThrow('fillet: the selection holds only seam or smooth edges, nothing to fillet');
});

test('finds the edges where bodies meet', () => {
  const plate = Box(20, 20, 2);
  // The boss spans z = 1 to 7 and the plate ends at z = 1, so they meet in a circle of radius 3 at
  // that height.
  const boss = Cylinder(3, 6).translate([0, 0, 4]);
  const rims = plate.fuse(boss).edges().joining(plate, boss);
  expect(rims.map(({ radius, arcCenter }) => [radius, arcCenter.z])).toEqual([[3, 1]]);
  const drill = Cylinder(3, 9);
  expect(plate.cut(drill).edges().joining(plate, [drill])).toHaveLength(2);
  expect(plate.edges().slice(0, 0).joining(plate, boss)).toHaveLength(0);
  expect(() => plate.edges().joining(plate, [])).toThrow('joining takes bodies');
  expect(() => plate.faces().joining(plate, boss)).toThrow('joining selects edges, not a Face');
});

test('finds what a ray meets, the nearest first', () => {
  const [near, far] = [Box(2, 2, 2), Box(2, 2, 2).translate([9, 0, 0])];
  const down = [
    [-5, 0.1, 0.2],
    [1, 0, 0],
  ] as const;
  // Given twice, `far` comes back once, and the order follows the ray, not the list.
  expect(_list([far, near, far]).hitBy(...down)).toEqual([near, far]);
  const faces = _list([...far.faces(), ...near.faces()]).hitBy(...down);
  expect(faces.map((face) => face.center().x)).toEqual(
    [-1, 1, 8, 10].map((x) => expect.closeTo(x, 9)),
  );
  expect(_list([near]).hitBy([0, 0, 5], [0, 0, 1])).toHaveLength(0);
  expect(() => near.edges().hitBy(...down)).toThrow('hitBy takes faces and bodies, not a Edge');
});
