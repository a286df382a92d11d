import { expect, test, vi } from 'vitest';
import { Box, Cylinder, type Part, Rot, Sphere } from '../index.ts';
import { _affineInverse, _cellSources, _sourceLabel } from './cells.ts';

const red = () => Box(10, 10, 10).named('a').colored('red');
const blue = () => Box(10, 10, 10).translate([5, 5, 5]).named('b').colored('blue');
const summary = (cells: Iterable<Part>) =>
  Array.from(cells, ({ name, color, volume }) => [name, color, Math.round(volume * 100) / 100]);

test('merges parts into cells with the names and colours of what they are made of', () => {
  const merged = red().merge(blue());
  expect([merged.name, merged.color, merged.isValid()]).toEqual(['a', 'red', false]);
  expect(merged.volume).toBeCloseTo(1875, 9);
  expect(merged.info()).toMatchObject({ solids: 1, voids: 0 });
  const cells = [
    ['a', 'red', 875],
    ['a&b', 'blue', 125],
    ['b', 'blue', 875],
  ];
  expect(summary(merged.cells())).toEqual(cells);
  expect(merged.faces().shared).toHaveLength(6);

  const moved = merged
    .moved(Rot(10, 20, 30))
    .scale(-2)
    .translate([100, 0, 0]);
  expect(summary(moved.cells())).toEqual(
    cells.map(([name, color, size]) => [name, color, 8 * Number(size)]),
  );
});

test('finds the sources of parts that were merged before', () => {
  const merged = red()
    .merge(blue())
    .merge([Sphere(3), Box(1, 1, 1).translate([50, 0, 0])]);
  const names = merged.cells().map(({ name }) => name);
  expect(names.toSorted()).toEqual(['a', 'a', 'a', 'a&b', 'a&b', 'b']);
  expect(merged.solids()).toHaveLength(2);
  expect(_cellSources(merged)).toBe(_cellSources(merged.named('other')));
});

test('merges copies of one part wherever they meet', () => {
  const volumesAt = (...shift: [number, number, number]) => {
    const merged = Box(4, 4, 4).merge(Box(4, 4, 4).translate(shift));
    return [merged, ...merged.cells()].map(({ volume }) => Math.round(volume * 1e6) / 1e6);
  };
  expect(volumesAt(4, 0, 0)).toEqual([128, 64, 64]);
  expect(volumesAt(0, 4, 0)).toEqual([128, 64, 64]);
  expect(volumesAt(0, 0, 4)).toEqual([128, 64, 64]);
  expect(volumesAt(1, 0, 0)).toEqual([80, 16, 48, 16]);
  expect(volumesAt(0, 0, 0)).toEqual([64, 64]);
});

test('takes a body out of a cavity of another one', () => {
  const hollow = Box(10, 10, 10).cut(Sphere(4)).fuse(Sphere(1));
  expect(hollow.cells().map(({ volume }) => Math.round(volume))).toEqual([4, 732]);
  expect(_cellSources(hollow)).toBeNull();
});

test('tells why parts can not be merged, and when the kernel merged them wrongly', () => {
  expect(() => red().merge()).toThrow('merge needs another part');
  expect(() => red().merge(red().faces().top())).toThrow('merge takes parts, not a Shell');
  const part = red();
  const copy = vi.spyOn(part, '_copyBrep').mockImplementation(() => Cylinder(1, 1)._copyBrep());
  expect(() => part.merge(Box(2, 2, 2))).toThrow(
    /^merge: the kernel returned a result of volume 8.*, less than that of the largest part \(1000\); a seam/,
  );
  copy.mockRestore();
  expect(() => red().merge(blue()).cut(Cylinder(1, 30))).toThrow(
    /manifold solid; merge parts last/,
  );
});

test('labels cells by their sources, or as the merged part', () => {
  const plain = Box(1, 1, 1);
  expect(_sourceLabel([red(), plain, blue(), red()], 'x', null)).toEqual(['a&b', 'red']);
  expect(_sourceLabel([plain], 'x', 'green')).toEqual(['x', 'green']);
});

test('turns placements back', () => {
  const [x, y, z] = [3, 6, 9];
  const inverse = _affineInverse([2, 0, 0, 1, 0, 2, 0, 2, 0, 0, 2, 3, 0, 0, 0, 1]);
  const back = [0, 4, 8].map(
    (row) => inverse[row]! * x + inverse[row + 1]! * y + inverse[row + 2]! * z + inverse[row + 3]!,
  );
  expect(back).toEqual([1, 2, 3]);
});
