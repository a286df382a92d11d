import type { BareCurve, CurveThrough } from '@zorlen/kestrelio/dxf-parts';
import type { Point2 } from '../geometry/kernel.ts';
import {
  BLOCKS_LAYER,
  blockOf,
  dxfParts,
  isOnLayer,
  unlessWrong,
  type Block,
  type DxfDrawing,
  type Entity,
} from './dxf-drawing.ts';

type SidesOf = (radius: number) => number;

/** A file of 1 KB can ask for more than any memory holds, by blocks made of blocks. */
const MAX_PLACED = 1_000_000;

/** Turns what a drawing has into corners. A closed path ends where it begins. */
export class DxfPaths {
  readonly #blocks: DxfDrawing['blocks'];
  readonly #sidesOf: SidesOf;
  #placed = 0;

  constructor({ blocks }: DxfDrawing, sidesOf: SidesOf) {
    this.#blocks = blocks;
    this.#sidesOf = sidesOf;
  }

  /** `within` are the blocks around the entity. */
  of(entity: Entity, within: readonly Block[] = []): Point2[][] {
    const paths = unlessWrong(() => {
      if (entity.kind !== 'INSERT') return pathsOf(entity, this.#sidesOf);
      return this.#insert(entity, within, (body, inner) =>
        body.flatMap((one) => this.of(one, inner)),
      );
    });
    return paths ?? [];
  }

  /**
   * What lies on the layer, with all that its blocks have. Only where that is nothing, the layer is looked for within blocks:
   * OpenSCAD never does that, and models rely on it.
   */
  onLayer(
    layer: string | undefined,
    entities: readonly Entity[],
    within: readonly Block[] = [],
  ): Point2[][] {
    const paths = entities
      .filter((entity) => isOnLayer(entity, layer))
      .flatMap((entity) => this.of(entity, within));
    if (paths.length > 0 || layer === undefined || layer === BLOCKS_LAYER) return paths;
    return entities
      .filter(({ kind }) => kind === 'INSERT')
      .flatMap((insert) => {
        const inserted = unlessWrong(() =>
          this.#insert(insert, within, (body, inner) => this.onLayer(layer, body, inner)),
        );
        return inserted ?? [];
      });
  }

  #insert(
    insert: Entity,
    within: readonly Block[],
    read: (body: readonly Entity[], within: readonly Block[]) => Point2[][],
  ): Point2[][] {
    const block = blockOf(insert, this.#blocks);
    if (!block || within.includes(block)) return []; // one that holds itself would never end
    const [columns, rows] = dxfParts.gridOf(insert);
    this.#count(1 + block.body.length);
    const paths = read(block.body, [...within, block]);
    this.#count((columns * rows - 1) * (1 + paths.length));
    return [...dxfParts.insertMatrices(laidFlat(insert), block)].flatMap((matrix) =>
      paths.map((path) =>
        path.map(([u, v]): Point2 => {
          const [x, y] = dxfParts.mapPoint(matrix, [u, v, 0]);
          return [x, y];
        }),
      ),
    );
  }

  #count(added: number): void {
    this.#placed += added;
    if (this.#placed <= MAX_PLACED) return;
    throw new Error(`its blocks have more than ${MAX_PLACED} lines; split it into several.`);
  }
}

const TURN = 2 * Math.PI;

function pathsOf(entity: Entity, sidesOf: SidesOf): Point2[][] {
  const curves = dxfParts.curvesOf(laidFlat(entity), throughPoints);
  if (curves === null) return []; // texts, measures and points enclose nothing
  if (curves.length === 0) return dotsOf(entity);
  return [
    curves.flatMap((curve, at) => {
      const corners = cornersOf(curve, entity.kind, sidesOf);
      return at < curves.length - 1 ? corners.slice(0, -1) : corners;
    }),
  ];
}

/** JSCAD models take shapes by number, so those that are too small to see keep their places. */
function dotsOf(entity: Entity): Point2[][] {
  const { kind, tags, children } = entity;
  const corners =
    kind === 'POLYLINE' ? children : tags.filter(([code]) => code === 10 || code === 11);
  const isRound = kind === 'CIRCLE' || kind === 'ARC' || kind === 'ELLIPSE';
  const count = isRound ? 4 : corners.length; // outlines have three corners or more, and end where they begin
  const [x, y] = (children[0] ?? entity).point(10);
  return count < 2 ? [] : [Array.from({ length: count }, (): Point2 => [x, y])];
}

/** OpenSCAD takes drawings on a tilted plane as if that lay flat. Only those that are seen from behind are mirrored. */
function laidFlat(entity: Entity): Entity {
  const [x, y] = entity.extrusion;
  if (Math.hypot(x, y) < 1 / 64) return entity;
  const tags = entity.tags.filter(([code]) => code < 210 || code > 230);
  return Object.assign(new dxfParts.Entity(entity.kind), { tags, children: entity.children });
}

/** Where a spline tells no curve, its points are joined by straight lines. */
const throughPoints: CurveThrough = (places) => [
  1,
  [0, ...places.keys(), places.length - 1],
  places,
  null,
];

function cornersOf({ kind, data }: BareCurve, entityKind: string, sidesOf: SidesOf): Point2[] {
  switch (kind) {
    case 'line':
      return data.map(([x, y]) => [x, y]);
    case 'conic': {
      const [, [u, v], , from, to] = data;
      // Parts of ellipses have as many corners as whole ones.
      const share = entityKind === 'ELLIPSE' ? 1 : (to - from) / TURN;
      const steps = Math.ceil(sidesOf(Math.hypot(u, v)) * share - ROUNDING);
      return pointsBetween(from, to, Math.max(1, steps), (angle) =>
        dxfParts.pointOnConic(data, angle),
      );
    }
    case 'spline': {
      const [degree, knots, poles] = data;
      if (degree === 1) return poles.map(([x, y]) => [x, y]);
      const steps = poles.length * Math.max(2, Math.ceil(sidesOf(10) / 4));
      return pointsBetween(knots[0]!, knots.at(-1)!, steps, (at) =>
        dxfParts.pointOnSpline(data, at),
      );
    }
  }
}

const ROUNDING = 1e-9; // of a share of a turn: half a circle must not get one corner more

function pointsBetween(
  from: number,
  to: number,
  steps: number,
  pointAt: (at: number) => readonly [number, number, number],
): Point2[] {
  return Array.from({ length: steps + 1 }, (_, step) => {
    const [x, y] = pointAt(from + ((to - from) * step) / steps);
    return [x, y];
  });
}
