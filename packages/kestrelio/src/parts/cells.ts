import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { _orElse } from '../kernel/fallback.ts';
import { scope } from '../kernel/handles.ts';
import { ext } from '../kernel/module.ts';
import { type ShapeList, _list } from '../topology/shape-list.ts';
import { toRgb } from '../values/colours.ts';
import { Location } from '../values/location.ts';
import { type Matrix, mapPoint } from '../values/matrices.ts';
import type { Vector } from '../values/vector.ts';
import '../booleans/booleans.ts';
import '../bodies/classify.ts';
import { _IN_PLACE } from './merge.ts';
import { Part } from '../bodies/part.ts';

/*
 * A merged part is made of cells. They are numbered in the order in which the kernel tells the spaces that a body
 * divides space into.
 */

declare module '../bodies/part.ts' {
  interface Part {
    /**
     * The cells of a merged part, each as a part of its own, with the names and the colour of the parts that it lies in.
     * A part that wasn't merged has one for each solid.
     */
    cells(): ShapeList<Part>;
  }
}

attachMethods(Part, {
  cells() {
    return scope(() => {
      const solids = _solidsOfCells(this, 'cells');
      const sources = _cellSources(this, solids);
      return _list(
        solids.map(([outer, ...cavities], cell) => {
          const whole = cavities.length > 0 ? outer!.cut(cavities) : outer!;
          const ofCell = sources?.[cell] ?? [];
          whole._h.sources = sources && whole._h.keep(ofCell);
          const [name, color] = _sourceLabel(ofCell, this.name, this.color);
          return whole._shared({ name, color });
        }),
      );
    });
  },
});

/** The solid within each cell's outer shell, then those within its cavities. */
function _solidsOfCells(part: Part, operation: string): Part[][] {
  return kernelCall(operation, () => ext.region_shells(part._brep)).map((shells) =>
    shells.map((shell) => {
      const solid = part._like(shell);
      solid._h.imported = part._h.imported;
      return solid;
    }),
  );
}

/** The inverse of a turn, a shift, a mirror or a scale, and of what they add up to. */
export const _affineInverse = (matrix: Matrix): Matrix => new Location(matrix).inverse()._m;

/**
 * Steps into a cell from its first faces: the face, and how far to go as a share of the part's size. Thin cells need
 * short steps, but those are more likely to end on a surface.
 */
const _CELL_TRIES: readonly (readonly (readonly [face: number, step: number])[])[] = [
  [
    [0, 1e-3],
    [0, 1e-4],
  ],
  [
    [1, 1e-3],
    [2, 1e-3],
    [1, 1e-4],
    [2, 1e-4],
  ],
  [
    [0, 1e-5],
    [1, 1e-5],
    [2, 1e-5],
  ],
];

/** A point inside each cell, or null where none was found. */
export function _cellPoints(
  merged: Part,
  cells: readonly (readonly Part[])[],
): (number[] | null)[] {
  const size = Math.max(merged._extent(), 1);
  const starts = cells.map(([outer]) =>
    outer!
      .faces()
      .slice(0, 3)
      .map((face) =>
        _orElse(null, () => {
          const point = face.interiorPoint();
          return { point, normal: face.normalAt(point) };
        }),
      ),
  );
  const found: (number[] | null)[] = cells.map(() => null);
  for (const round of _CELL_TRIES) {
    const candidates = starts.flatMap((ofCell, cell) =>
      found[cell]
        ? []
        : round.flatMap(([face, step]) => {
            const start: { point: Vector; normal: Vector } | null | undefined = ofCell[face];
            if (!start) return [];
            return { cell, point: start.point.sub(start.normal.mul(step * size)).toArray() };
          }),
    );
    if (candidates.length === 0) break;
    const places = merged._classify(candidates.map(({ point }) => point));
    for (const [at, { cell, point }] of candidates.entries()) {
      const [place, , inCell] = places[at]!;
      if (place === 'inside' && inCell === cell) found[cell] ??= point;
    }
  }
  return found;
}

/** The parts that each point lies in: of a merged part those that went into it, however deep. */
export function _mergeSources(part: Part, points: readonly (readonly number[])[]): Part[][] {
  if (points.length === 0) return [];
  const { merged } = part._h;
  if (!merged) return part._classify(points).map(([place]) => (place === 'outside' ? [] : [part]));
  const back = _affineInverse(merged.placement);
  const before = points.map((point) => mapPoint(back, point));
  const sources = merged.parts.map((one) => _mergeSources(one, before));
  return points.map((_, at) => [...new Set(sources.flatMap((ofPart) => ofPart[at]!))]);
}

/** The parts that each cell of a merged part lies in; null for other parts. */
export function _cellSources(
  part: Part,
  cells?: readonly (readonly Part[])[],
): readonly (readonly Part[])[] | null {
  const { merged } = part._h;
  if (!merged) return null;
  if (!merged.cells) {
    const points = _cellPoints(part, cells ?? _solidsOfCells(part, 'cells'));
    const sources = _mergeSources(
      part,
      points.filter((point) => point !== null),
    ).values();
    merged.cells = points.map((point) => (point ? sources.next().value! : []));
  }
  return merged.cells;
}

/** The name and the colour of a cell that lies in the given parts. */
export function _sourceLabel(
  sources: readonly Part[],
  name: string | null,
  color: unknown,
): [name: string | null, color: unknown] {
  const names = [...new Set(sources.flatMap((source) => source.name || []))];
  const colored = sources.findLast((source) => source.color);
  return [names.length > 0 ? names.join('&') : name, colored ? colored.color : color];
}

/** What the sources of a cell give it. */
export type CellLabel = readonly [name: string | null, color: readonly number[] | null];

/** What a merged part's cells are called and how they are coloured, to be stored with it; null for other parts. */
export function _cellLabelsOf(part: Part): readonly CellLabel[] | null {
  const sources = _orElse(null, () => _cellSources(part));
  if (!sources) return null;
  return sources.map((ofCell) => {
    const [name, color] = _sourceLabel(ofCell, null, null);
    return [name, color ? toRgb(color as string) : null];
  });
}

/** Labels the cells of a merged part that was read again, without the parts that it was merged from. */
export function _labelCells(part: Part, labels: readonly CellLabel[]): void {
  const cells = labels.map(([name, color]) => [part._shared({ name, color })]);
  part._h.merged = { parts: [], placement: _IN_PLACE, cells };
}
