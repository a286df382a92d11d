import type { Kernel, ObjectTable } from '../objects.ts';
import type { Body } from './body.ts';

/** Gives the id under which something of a body is lent out, and lends it again when somebody freed it. */
export function lend<Value>(
  lent: Map<number, number>,
  index: number,
  table: ObjectTable<Value>,
  read: () => Value,
): number {
  const known = lent.get(index);
  if (known !== undefined && table.has(known)) return known;
  const id = table.add(read());
  lent.set(index, id);
  return id;
}

/** Frees a body with all that it has lent out. */
export function freeBody({ curves, surfaces }: Kernel, body: Body): void {
  for (const curve of body.lentCurves.values()) curves.delete(curve);
  for (const surface of body.lentSurfaces.values()) surfaces.delete(surface);
  body.release();
}
