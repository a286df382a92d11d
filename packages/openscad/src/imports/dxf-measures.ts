import type { IDimensionEntity, IEntity, ILineEntity } from 'dxf-parser';
import { atan2Degrees, cosDegrees, sinDegrees } from '../geometry/degrees.ts';
import type { Point2 } from '../geometry/kernel.ts';
import { parseDxf } from './dxf.ts';

export interface DxfQuery {
  readonly layer: string | undefined;
  readonly name: string | undefined;
}

/** The length or the angle that a dimension of the drawing shows; the name is the dimension's text. */
export function measureDxf(bytes: Uint8Array, { layer, name }: DxfQuery): number | undefined {
  const dimension = entitiesOn(bytes, layer)
    .filter((entity) => entity.type === 'DIMENSION')
    .map((entity) => entity as IDimensionEntity)
    .find(({ text }) => name === undefined || text === name);
  return dimension && valueOf(dimension);
}

/** Where the two lines of a layer cross. */
export function crossingInDxf(bytes: Uint8Array, { layer }: DxfQuery): Point2 | undefined {
  const lines = entitiesOn(bytes, layer)
    .filter((entity) => entity.type === 'LINE')
    .map((entity) => (entity as ILineEntity).vertices);
  const [[a, b] = [], [c, d] = []] = lines;
  if (!a || !b || !c || !d) return undefined;
  const turn = (b.x - a.x) * (d.y - c.y) - (b.y - a.y) * (d.x - c.x);
  if (turn === 0) return undefined;
  const share = ((c.x - a.x) * (d.y - c.y) - (c.y - a.y) * (d.x - c.x)) / turn;
  return [a.x + (b.x - a.x) * share, a.y + (b.y - a.y) * share];
}

function entitiesOn(bytes: Uint8Array, layer: string | undefined): IEntity[] {
  return parseDxf(bytes).entities.filter((one) => layer === undefined || one.layer === layer);
}

const KIND_BITS = 7; // further bits tell where the text stands

function valueOf(dimension: IDimensionEntity): number | undefined {
  const { linearOrAngularPoint1: start, linearOrAngularPoint2: end, angle = 0 } = dimension;
  const { anchorPoint: anchor, diameterOrRadiusPoint: far } = dimension;
  switch (dimension.dimensionType & KIND_BITS) {
    case 0: // along a direction
      return Math.abs(
        (end.x - start.x) * cosDegrees(angle) + (end.y - start.y) * sinDegrees(angle),
      );
    case 1:
      return Math.hypot(end.x - start.x, end.y - start.y);
    case 2: {
      const first = atan2Degrees(end.y - start.y, end.x - start.x);
      const second = atan2Degrees(anchor.y - far.y, anchor.x - far.x);
      return Math.abs(first - second);
    }
    case 3:
    case 4:
      return Math.hypot(anchor.x - far.x, anchor.y - far.y);
    default:
      return undefined;
  }
}
