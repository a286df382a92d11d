import { _Body } from '../topology/body.ts';
import { k } from '../kernel/module.ts';
import type { Mesh } from '../meshes/mesh.ts';
import { Part } from '../bodies/part.ts';
import { Shell } from '../bodies/shell.ts';
import { Sketch } from '../bodies/sketch.ts';
import { _formatG, _typeName } from '../values/text.ts';

/** A line of HTML that tells what there is to see: "Part", its faces, its volume and its size. */
export function _summary(items: readonly (_Body | Mesh)[]): string {
  const [item] = items;
  if (items.length !== 1 || !item) return `<b>${items.length} shapes</b>`;
  const parts = [`<b>${_typeName(item)}</b>`];
  try {
    if (item instanceof _Body) parts.push(`${k.brep_face_count(item._brep)} faces`);
    if (item instanceof Part) parts.push(`volume ${_formatG(item.volume)}`);
    if (item instanceof Shell || item instanceof Sketch) parts.push(`area ${_formatG(item.area)}`);
    parts.push(Array.from(item.bbox().size, (length) => _formatG(length)).join(' × '));
  } catch {
    // What can't be measured can still be shown.
  }
  return parts.join(' · ');
}

export const _base64 = (bytes: Uint8Array): string => bytes.toBase64();
