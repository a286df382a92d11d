import type { Point2 } from '../geometry/kernel.ts';
import type { DrawingOptions } from './drawings.ts';
import {
  BLOCKS_LAYER,
  blockOf,
  dxfParts,
  isOnLayer,
  openDxf,
  type DxfDrawing,
  type Entity,
} from './dxf-drawing.ts';
import { DxfPaths } from './dxf-paths.ts';
import { joinEnds } from './joined-lines.ts';

export { loadDxfLibrary } from './dxf-drawing.ts';

export function readDxf(bytes: Uint8Array, { layer, sidesOf }: DrawingOptions): Point2[][] {
  const drawing = openDxf(bytes, layer);
  return joinEnds(new DxfPaths(drawing, sidesOf).onLayer(layer, drawing.entities));
}

export interface DrawnEntity {
  /** As the file has it, such as "CIRCLE". */
  readonly type: string;
  /** Its own or its layer's, as 0xff0000 for red. */
  readonly color: number | undefined;
  /** Those of a block are several. A closed one ends where it begins. */
  readonly paths: readonly Point2[][];
}

/** What each entity of a drawing draws, in their order. */
export function readDxfEntities(
  bytes: Uint8Array,
  sidesOf: DrawingOptions['sidesOf'],
): DrawnEntity[] {
  const drawing = openDxf(bytes);
  const paths = new DxfPaths(drawing, sidesOf);
  const layers = new Map(
    drawing.tables
      .filter(({ kind }) => kind === 'LAYER')
      .map((layer) => [layer.get(2), numberedColorOf(layer)]),
  );
  return drawing.entities.map((one) => ({
    type: one.kind,
    color: integerIn(one, 420) ?? numberedColorOf(one) ?? layers.get(one.get(8) ?? '0'),
    paths: paths.of(one),
  }));
}

function numberedColorOf(one: Entity): number | undefined {
  const number = integerIn(one, 62);
  // Layers that are switched off have it below 0.
  return number === undefined ? undefined : dxfParts.colorWithNumber(Math.abs(number));
}

function integerIn(one: Entity, code: number): number | undefined {
  const value = Number.parseInt(one.get(code) ?? '', 10);
  return Number.isNaN(value) ? undefined : value;
}

/** Why the drawing gave nothing. */
export function findEmptinessOfDxf(bytes: Uint8Array, { layer }: DrawingOptions): string {
  const drawing = openDxf(bytes, layer);
  if (drawing.entities.length === 0) return 'it has no shapes';
  const reached = layer === BLOCKS_LAYER ? drawing.entities : [...withBlocks(drawing)];
  const isThere = reached.some((one) => isOnLayer(one, layer));
  return isThere ? 'it has no closed lines' : `it has no shapes on the layer "${layer}"`;
}

/** All entities, with those of the blocks that are placed. */
function withBlocks({ entities, blocks }: DxfDrawing): Set<Entity> {
  const reached = new Set(entities);
  for (const one of reached) {
    if (one.kind !== 'INSERT') continue;
    for (const inner of blockOf(one, blocks)?.body ?? []) reached.add(inner);
  }
  return reached;
}
