/*
 * Works out where an insert puts its block, as one matrix for each cell of its grid. Read from the
 * block outwards, a matrix scales, shifts to the cell, turns, moves to the insertion point and
 * applies the axes of the insert's normal. The grid thus turns with the insert, but its spacing
 * isn't scaled.
 */
import { Pos } from '../../values/location.ts';
import { type Matrix, productOf } from '../../values/matrices.ts';
import { _ocs } from './entity-curves.ts';
import type { Block, _Entity } from './structure.ts';

/** How many times an INSERT repeats its block. */
export function _gridOf(insert: _Entity): [columns: number, rows: number] {
  // Counts of 0 or less still place the block once.
  return [Math.max(1, insert.integer(70, 1)), Math.max(1, insert.integer(71, 1))];
}

/** Where an INSERT places its block, column by column. */
export function* _insertMatrices(insert: _Entity, { base }: Block): Generator<Matrix> {
  const [columns, rows] = _gridOf(insert);
  const [columnWidth, rowHeight] = [insert.num(44), insert.num(45)];
  const angle = (insert.num(50) * Math.PI) / 180;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const scales = [41, 42, 43].map((code) => insert.num(code, 1));
  const turn = [cos, -sin, 0, 0, sin, cos, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
  const place = productOf(productOf(_ocs(insert.extrusion), Pos(insert.point(10))._m), turn);
  for (let column = 0; column < columns; column += 1) {
    for (let row = 0; row < rows; row += 1) {
      const [sx, sy, sz] = scales as [number, number, number];
      // Brings the scaled base point onto the cell's corner: with base 2, scale 3 and column 1 of
      // width 10, x is 4, and 3 * 2 + 4 = 10.
      const [x, y] = [column * columnWidth - sx * base[0], row * rowHeight - sy * base[1]];
      yield productOf(place, [sx, 0, 0, x, 0, sy, 0, y, 0, 0, sz, -sz * base[2], 0, 0, 0, 1]);
    }
  }
}
