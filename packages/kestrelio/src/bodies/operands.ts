import { k } from '../kernel/module.ts';
import { Face } from '../topology/face.ts';
import { Shape } from '../topology/shape.ts';
import { BoundBox, _disjoint } from '../values/box.ts';
import { _typeName } from '../values/text.ts';
import type { _Body } from '../topology/body.ts';
import { _isIterable } from '../values/checks.ts';

/** Bodies, faces as sheets, or any nesting of lists of them. */
export type BodySelection = _Body | Face | Iterable<BodySelection>;

/** The bodies in an argument: bodies themselves, faces as sheets, and any nesting of lists of them. */
export function _bodies(items: unknown, name = 'combine'): _Body[] {
  if (items instanceof Face) return [items.toShell()];
  if (items instanceof Shape && items._isBody()) return [items];
  if (items instanceof Shape || !_isIterable(items)) {
    const type = items === null || items === undefined ? 'missing' : _typeName(items);
    throw new TypeError(
      `cannot ${name} a body with a ${type} value; use parts (or a list of parts)`,
    );
  }
  return [...items].flatMap((item) => _bodies(item, name));
}

/**
 * The tools in groups whose boxes lie apart from each other, so that one Boolean can take a whole group.
 * Empty tools are left out.
 */
export function _disjointBatches<Body extends _Body>(tools: readonly Body[]): Body[][] {
  const batches: { readonly tools: Body[]; readonly boxes: BoundBox[] }[] = [];
  for (const tool of tools) {
    if (k.brep_face_count(tool._brep) === 0) continue;
    const box = tool._looseBox();
    const batch = batches.find(({ boxes }) => boxes.every((other) => _disjoint(box, other, 1e-9)));
    if (batch) {
      batch.tools.push(tool);
      batch.boxes.push(box);
    } else {
      batches.push({ tools: [tool], boxes: [box] });
    }
  }
  return batches.map((batch) => batch.tools);
}
