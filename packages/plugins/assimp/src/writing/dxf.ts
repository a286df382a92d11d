import { _Writer as DxfWriter } from '@zorlen/kestrelio/dxf-writer';
import type { ModelWriter } from './contract.ts';
import { numberColors } from './dxf-colors.ts';
import { outlinesOf } from './outlines.ts';

export type DxfEntity = Parameters<DxfWriter['entity']>[1];

export const MILLIMETRES = 4; // as drawings number their units

/** The outlines of a flat model, each in one piece. */
export const writeDxf: ModelWriter = ({ document, name }) => {
  const writer = new DxfWriter();
  const outlines = outlinesOf(document);
  const numbers = numberColors(outlines.flatMap(({ color }) => color ?? []));
  for (const { color, ...data } of outlines) {
    const number = color === undefined ? undefined : numbers.get(color);
    writer.entity('0', { kind: 'LWPOLYLINE', data }, undefined, number);
  }
  const bytes = new TextEncoder().encode(writer.text(MILLIMETRES, true));
  return [{ name: `${name}.dxf`, bytes }];
};
