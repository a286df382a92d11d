/*
 * Writes the outlines of a flat model as DXF entities on layer "0": circles stay true circles, and
 * the rest become polylines.
 */
import { numberColors } from '@zorlen/kestrelio/dxf-colors';
import { _Writer as DxfWriter } from '@zorlen/kestrelio/dxf-writer';
import type { ModelWriter } from './contract.ts';
import { outlinesOf } from './outlines.ts';

export type DxfEntity = Parameters<DxfWriter['entity']>[1];

export const MILLIMETRES = 4; // as drawings number their units

/** The outlines of a flat model, each in one piece. */
export const writeDxf: ModelWriter = ({ document, name }) => {
  const writer = new DxfWriter();
  const outlines = outlinesOf(document);
  // Outlines without a colour add nothing to the list, and their entities get no number below.
  const numbers = numberColors(outlines.flatMap(({ color }) => color ?? []));
  for (const { color, circle, ...data } of outlines) {
    const number = color === undefined ? undefined : numbers.get(color);
    // `data` is what remains of an outline without its colour and circle, and goes to the polyline
    // as it is.
    const entity = circle
      ? ({ kind: 'CIRCLE', data: { c: circle.center, r: circle.radius } } as const)
      : ({ kind: 'LWPOLYLINE', data } as const);
    writer.entity('0', entity, undefined, number);
  }
  const bytes = new TextEncoder().encode(writer.text(MILLIMETRES, true));
  return [{ name: `${name}.dxf`, bytes }];
};
