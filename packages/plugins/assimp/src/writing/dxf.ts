import { _Writer as DxfWriter } from '@zorlen/kestrelio/dxf-writer';
import type { ModelWriter } from './contract.ts';
import { outlinesOf } from './outlines.ts';

export type DxfEntity = Parameters<DxfWriter['entity']>[1];

export const MILLIMETRES = 4; // as drawings number their units

/** The outlines of a flat model, each in one piece. */
export const writeDxf: ModelWriter = ({ document, name }) => {
  const writer = new DxfWriter();
  for (const outline of outlinesOf(document)) {
    writer.entity('0', { kind: 'LWPOLYLINE', data: outline });
  }
  const bytes = new TextEncoder().encode(writer.text(MILLIMETRES, true));
  return [{ name: `${name}.dxf`, bytes }];
};
