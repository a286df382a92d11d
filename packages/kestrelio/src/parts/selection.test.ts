/*
 * Checks how a part turns selected faces and edges into its own: by descent from an earlier
 * version, by place for unrelated bodies, or with an error. The last test covers the filter that
 * leaves seam edges out of a fillet.
 */
import { expect, test } from 'vitest';
import { Box, Cylinder } from '../index.ts';
import { _sharpEdges } from './selection.ts';

test('finds the faces and edges of earlier versions by what became of them', () => {
  const box = Box(10, 20, 30);
  const top = box.faces().top();
  const moved = box.translate([100, 0, 0]).scale(2);
  // After the move and the scaling the old top lies elsewhere, so its place can't identify it.
  expect(moved._ownFaces(top)).toEqual([moved.faces().top().one()._f]);
  // A face given where edges are wanted stands for the four edges around it.
  expect(moved._ownEdges(top)).toHaveLength(4);
  expect(moved.faces().derivedFrom(top)).toHaveLength(1);
  expect(moved.edges().newSince(box)).toHaveLength(0);
  expect(Box(1, 1, 1).faces().newSince(box)).toHaveLength(6);
});

test('finds the faces and edges of an unrelated body by their place', () => {
  const box = Box(10, 20, 30);
  const twin = Box(10, 20, 30);
  const [edge] = twin.edges();
  // The direction of an edge doesn't matter for the match.
  expect(box._ownEdges(edge!.reversed())).toEqual([box.edges()[0]!._e]);
  // The top is selected twice but counted once, hence 6 and not 7.
  expect(box._ownFaces([twin.faces(), twin.faces().top()])).toHaveLength(6);
  const [edges, radii] = box._resolved([edge!, twin.edges()[3]!], [1, 2]);
  expect(edges.map((one) => one._owner)).toEqual([box, box]);
  expect(radii).toEqual([1, 2]);
  expect(() => box._ownFaces(Box(9, 20, 30).faces().top())).toThrow('is not a face of this part');
  expect(() =>
    box._ownEdges(twin.translate([0, 0, 1]).faces().top().one().edges()[0]!.scale(3)),
  ).toThrow('is not an edge of this part');
});

test('refuses selections of nothing and of other things', () => {
  const box = Box(1, 1, 1);
  expect(() => box._ownEdges([])).toThrow('no edges selected');
  // An empty list is an error for edges, yet a valid answer for faces.
  expect(box._ownFaces([])).toEqual([]);
  expect(() => box.named('lid', { faces: [] })).toThrow('named: no faces selected');
  expect(() => box._ownFaces(box.edges() as never)).toThrow(
    'expected faces or a list of them, got Edge',
  );
});

test('leaves out the edges that can’t be rounded', () => {
  const cylinder = Cylinder(5, 10);
  const all = cylinder.edges({ seams: true });
  // The two rims stay; the seam goes.
  expect(_sharpEdges(all, 'fillet')).toHaveLength(2);
  expect(() =>
    _sharpEdges(
      all.filter((edge) => edge.isSeam),
      'fillet',
    ),
  ).toThrow('fillet: the selection holds only seam or smooth edges, nothing to fillet');
});
