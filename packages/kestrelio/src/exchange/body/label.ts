import { _repr } from '../../values/text.ts';
import type { BodyData } from './record.ts';

/** How messages call a body of a file. */
export function _label({ entity, name, product }: BodyData): string {
  const ofProduct = product && product !== name ? ` of ${_repr(product)}` : '';
  return `body ${entity}${name ? ` ${_repr(name)}` : ''}${ofProduct}`;
}
