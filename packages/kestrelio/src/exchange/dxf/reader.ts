import { ModelingError } from '../../kernel/errors.ts';
import { _warn } from '../../kernel/warnings.ts';
import { type Matrix, productOf } from '../../values/matrices.ts';
import { _repr, _reprValue } from '../../values/text.ts';
import { type _Curve, scaled, transformed } from './curve-record.ts';
import { _curveThrough } from './curve-through.ts';
import { _curvesOf } from './entity-curves.ts';
import { _gridOf, _insertMatrices } from './insert-matrices.ts';
import {
  type Block,
  type Pair,
  _Entity,
  _blocks,
  _entities,
  _number,
  _pairs,
  _sections,
  _unescapedName,
} from './structure.ts';
import { _INSUNITS_MM, _UNITS, _UNIT_NAMES } from './units.ts';

export interface DxfDrawing {
  /** The curves in millimetres and in the order of the drawing, those of blocks where these stand. */
  readonly curves: readonly _Curve[];
  /** How many entities of each kind are no curves. */
  readonly skipped: ReadonlyMap<string, number>;
  readonly layers: ReadonlySet<string>;
}

/** Reads the text of a drawing. `unit` counts in place of the drawing's own. */
export function _read(text: string, unit: string | null | undefined, what: string): DxfDrawing {
  const sections = _sections(_pairs(text));
  const entitiesOf = (section: string) => _entities(sections.get(section) ?? []);
  const factor = scaleOf(sections.get('HEADER') ?? [], unit);
  const layers = entitiesOf('TABLES').flatMap((entity) =>
    entity.kind === 'LAYER' ? _unescapedName(entity.get(2) ?? '0') : [],
  );
  const drawing = new Collector(_blocks(entitiesOf('BLOCKS')), layers, what);
  drawing._collect(entitiesOf('ENTITIES'), null, null, 0);
  const { curves, skipped } = drawing;
  return {
    curves: factor === 1 ? curves : curves.map((curve) => scaled(curve, factor)),
    skipped,
    layers: drawing.layers,
  };
}

/** The millimetres in one unit of the drawing. */
function scaleOf(header: readonly Pair[], unit: string | null | undefined): number {
  if (unit !== null && unit !== undefined) {
    const known = _UNITS.get(unit);
    if (known) return known[0];
    throw new RangeError(`unknown unit ${_reprValue(unit)}; use ${_UNIT_NAMES}`);
  }
  const at = header.findLastIndex(
    ([code, name]) => code === 9 && name.toUpperCase() === '$INSUNITS',
  );
  const value = at < 0 ? undefined : header[at + 1]?.[1];
  return _INSUNITS_MM.get(value === undefined ? 0 : Math.trunc(_number(value))) ?? 1;
}

/** Entities without curves that nobody misses. */
const _SKIPPED_SILENTLY: ReadonlySet<string> = new Set(['VIEWPORT', 'ATTDEF', 'ATTRIB', 'SEQEND']);

const MAX_NESTING = 16;
/** A file of 1 KB can ask for more than any memory holds, by blocks made of blocks. */
const MAX_CURVES = 1_000_000;

class Collector {
  readonly curves: _Curve[] = [];
  readonly skipped = new Map<string, number>();
  readonly layers: Set<string>;
  readonly #blocks: ReadonlyMap<string, Block>;
  readonly #what: string;
  #placed = 0;
  #polylines = 0;

  constructor(blocks: ReadonlyMap<string, Block>, layers: Iterable<string>, what: string) {
    this.#blocks = blocks;
    this.layers = new Set(layers);
    this.#what = what;
  }

  /** Collects the curves of entities. In blocks, `placement` is where the block stands, and what is on layer 0 is on `inheritedLayer`. */
  _collect(
    entities: readonly _Entity[],
    placement: Matrix | null,
    inheritedLayer: string | null,
    depth: number,
  ): void {
    for (const entity of entities) {
      if (entity.integer(67) === 1) continue; // on a sheet of paper, beside the model
      const layer = entity.layer === '0' ? (inheritedLayer ?? '0') : entity.layer;
      this.layers.add(layer);
      const curves = _curvesOf(entity, _curveThrough);
      if (curves) {
        this.#count(curves.length);
        const polyline = curves.length > 1 ? { polyline: (this.#polylines += 1) } : null;
        for (const bare of curves) {
          const curve: _Curve = { ...bare, layer, ...polyline };
          this.curves.push(placement ? transformed(curve, placement) : curve);
        }
      } else if (entity.kind === 'INSERT') {
        this.#insert(entity, placement, layer, depth);
      } else if (!_SKIPPED_SILENTLY.has(entity.kind)) {
        this.#skip(entity.kind);
      }
    }
  }

  #insert(insert: _Entity, placement: Matrix | null, layer: string, depth: number): void {
    const block = this.#blocks.get((insert.get(2) ?? '').toUpperCase());
    if (!block) {
      this.#skip('INSERT of a missing block');
      return;
    }
    if (depth > MAX_NESTING) {
      throw new ModelingError(
        `${this.#what}: blocks nested more than ${MAX_NESTING} deep (a block that inserts itself?)`,
      );
    }
    const [columns, rows] = _gridOf(insert);
    this.#count(columns * rows); // empty blocks take time too
    for (const own of _insertMatrices(insert, block)) {
      const inner = placement ? productOf(placement, own) : own;
      this._collect(block.body, inner, layer, depth + 1);
    }
  }

  #skip(kind: string): void {
    this.skipped.set(kind, (this.skipped.get(kind) ?? 0) + 1);
  }

  #count(added: number): void {
    this.#placed += added;
    if (this.#placed <= MAX_CURVES) return;
    throw new ModelingError(
      `${this.#what}: the drawing has more than ${MAX_CURVES} curves, with those of its blocks; split it into several`,
    );
  }
}

/** The curves on layers, or on all, after the person was told what is left out. */
export function _layered(
  drawing: DxfDrawing,
  layers: string | Iterable<string> | null | undefined,
  what: string,
): readonly _Curve[] {
  const isGiven = layers !== null && layers !== undefined;
  const wanted = isGiven ? wantedLayers(drawing, layers, what) : null;
  const curves = wanted
    ? drawing.curves.filter(({ layer }) => wanted.has(layer.toUpperCase()))
    : drawing.curves;
  if (drawing.skipped.size > 0) {
    const counts = [...drawing.skipped].toSorted(([a], [b]) => compare(a, b));
    const list = counts.map(([kind, count]) => `${count} ${kind}`).join(', ');
    _warn(`${what}: left out what is not a curve: ${list}`);
  }
  if (curves.length > 0) return curves;
  throw new ModelingError(
    `${what}: the drawing has no curves${isGiven ? ' on these layers' : ''} (lines, arcs, circles, ellipses, polylines, splines or blocks of them)`,
  );
}

function wantedLayers(
  { layers: known }: DxfDrawing,
  layers: string | Iterable<string>,
  what: string,
): Set<string> {
  const names = typeof layers === 'string' ? [layers] : Array.from(layers, String);
  const wanted = new Set(names.map((name) => name.toUpperCase()));
  const missing = wanted.difference(new Set(Array.from(known, (name) => name.toUpperCase())));
  if (missing.size === 0) return wanted;
  const shown = (list: Iterable<string>) => Array.from(list, _repr).join(', ');
  const own = [...known].toSorted((a, b) => compare(a.toUpperCase(), b.toUpperCase()));
  throw new RangeError(
    `${what}: the drawing has no layer ${shown([...missing].toSorted(compare))}; its layers are ${shown(own)}`,
  );
}

/** Compares texts by code units, so that the order is the same in every country. */
const compare = (a: string, b: string) => (a < b ? -1 : Number(a > b));
