import { _Body } from '../topology/body.ts';
import type { DrawingView } from '../drawings/view.ts';
import { Mesh } from '../meshes/mesh.ts';
import { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import { Shape } from '../topology/shape.ts';
import { Vertex } from '../topology/vertex.ts';
import { Wire } from '../topology/wire.ts';
import { BoundBox } from '../values/box.ts';
import { _typeName } from '../values/text.ts';
import { Vector } from '../values/vector.ts';
import { _isIterable } from '../values/checks.ts';

/** What is written into a file: a shape, a mesh, a view of a part, or lists of them. */
export type Writable = Shape | Mesh | DrawingView | Iterable<Writable>;

/**
 * The bodies and meshes in what shall be written, one after the other. Faces are sheets of their own, unless the writer
 * takes `faces` as they are. `what` names the writer in refusals.
 */
export function _items(shapes: unknown, faces?: false, what?: string): (_Body | Mesh)[];
export function _items(shapes: unknown, faces: true, what?: string): (_Body | Mesh | Face)[];
export function _items(
  shapes: unknown,
  faces = false,
  what = 'this writer',
): (_Body | Mesh | Face)[] {
  if (shapes instanceof _Body || shapes instanceof Mesh) return [shapes];
  if (shapes instanceof Face) return [faces ? shapes : shapes.toShell()];
  if (!_isList(shapes)) throw new TypeError(_notWritable(shapes, what));
  return Array.from(shapes).flatMap((shape) => _items(shape, faces as true, what));
}

/** Whether a value holds others to go through. Texts, points and boxes are values by themselves. */
export function _isList(value: unknown): value is Iterable<unknown> {
  if (!_isIterable(value)) return false;
  return ![Shape, Vector, BoundBox].some((kind) => value instanceof kind);
}

/** Why a writer refuses a value, and what writes it. */
export function _notWritable(item: unknown, what: string): string {
  const isSmb = what === 'save' || what === 'toSmb';
  const takesMeshes = !['toBrep', 'exportBrep', 'toSmp'].includes(what);
  const taken = isSmb
    ? 'an .smb file holds one body'
    : `${what} writes parts, sheets${takesMeshes ? ', faces and meshes' : ' and faces'}`;
  return `${taken}, not ${_withArticle(_typeName(item))}${otherWriterOf(item, isSmb)}`;
}

function otherWriterOf(item: unknown, isSmb: boolean): string {
  if (item instanceof Edge || item instanceof Wire) {
    return isSmb
      ? ': save curves to an .smp file, which holds bodies and curves (or write them with exportStep or exportDxf)'
      : ': exportStep and exportDxf write curves, and so does save to an .smp file';
  }
  return item instanceof Vertex || item instanceof Vector ? ': exportStep writes points' : '';
}

export function _withArticle(word: string): string {
  return `${/^[aeiou]/i.test(word) ? 'an' : 'a'} ${word}`;
}
