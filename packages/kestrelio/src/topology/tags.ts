import type { KernelEdge, KernelFace, Rgb, Tag } from '@zorlen/nurbs-kernel';
import type { _Body } from './body.ts';
import { ext, k } from '../kernel/module.ts';
import { _typeName } from '../values/text.ts';
import { Edge } from './edge.ts';
import { Face } from './face.ts';
import { Shape } from './shape.ts';
import { Wire } from './wire.ts';
import { _isIterable } from '../values/checks.ts';

/*
 * Every face and edge of a body carries tags, and hands them on to what later operations make of it.
 * So a face picked on one version of a body finds its descendants in another.
 */

/** The tags of all faces and of all edges of a body, each in the kernel's order. */
export function _topologyTags(body: _Body) {
  return (body._h.tags ??= ext.topology_tags(body._brep));
}

/** The tags of each face or edge; none for the edge of no body. */
export function _itemTags(items: readonly unknown[], what: string): ReadonlySet<Tag>[] {
  const stranger = items.findIndex((item) => !(item instanceof Face || item instanceof Edge));
  if (stranger >= 0) {
    throw new TypeError(`${what} selects faces and edges, not a ${_typeName(items[stranger])}`);
  }
  const tags = new Map<unknown, ReadonlySet<Tag>>();
  const owned = (items as readonly (Face | Edge)[]).filter((item) => item._owner !== null);
  for (const ofBody of Map.groupBy(owned, (item) => item._owner!._h).values()) {
    const body = ofBody[0]!._owner!;
    const [faceTags, edgeTags] = _topologyTags(body);
    const faces = ofBody.filter((item) => item instanceof Face);
    const edges = ofBody.filter((item) => item instanceof Edge);
    const enter = (item: Face | Edge, found: readonly Tag[] | undefined) =>
      tags.set(item, new Set(found));
    if (faces.length > 0) {
      const places = ext.face_indices(
        body._brep,
        faces.map((face) => face._f),
      );
      for (const [at, face] of faces.entries()) enter(face, faceTags[places[at]!]);
    }
    if (edges.length > 0) {
      const places = ext.edge_indices(
        body._brep,
        edges.map((edge) => edge._e!),
      );
      for (const [at, edge] of edges.entries()) enter(edge, edgeTags[places[at]!]);
    }
  }
  return items.map((item) => tags.get(item) ?? new Set<Tag>());
}

/** All tags of bodies, faces, edges and wires, also in nested lists. */
export function _historyTags(shapes: unknown, what: string): Set<Tag> {
  const tags = new Set<Tag>();
  const items: (Face | Edge)[] = [];
  const collect = (shape: unknown) => {
    if (shape instanceof Face || shape instanceof Edge) {
      items.push(shape);
    } else if (shape instanceof Wire) {
      items.push(...shape._edges);
    } else if (shape instanceof Shape && shape._isBody()) {
      for (const tag of _topologyTags(shape).flat(2)) tags.add(tag);
    } else if (!(shape instanceof Shape) && _isIterable(shape)) {
      for (const member of shape) collect(member);
    } else {
      throw new TypeError(
        `${what} takes bodies, faces and edges (or lists of them), not a ${_typeName(shape)}`,
      );
    }
  };
  collect(shapes);
  for (const found of _itemTags(items, what)) for (const tag of found) tags.add(tag);
  return tags;
}

/** The faces, or the edges, of a body that descend from each of the items, in the kernel's order. */
export function _descendants(body: _Body, items: readonly Face[], faces: true): KernelFace[][];
export function _descendants(body: _Body, items: readonly Edge[], faces: false): KernelEdge[][];
export function _descendants(
  body: _Body,
  items: readonly (Face | Edge)[],
  faces: boolean,
): (KernelFace | KernelEdge)[][] {
  if (items.length === 0) return [];
  const wanted = _itemTags(items, 'select');
  const [faceTags, edgeTags] = _topologyTags(body);
  const seams = new Set(faces ? [] : ext.seam_edges(body._brep));
  const carriers = new Map<Tag, number[]>();
  for (const [place, tags] of (faces ? faceTags : edgeTags).entries()) {
    if (seams.has(place)) continue;
    for (const tag of tags) {
      const places = carriers.get(tag);
      if (places) places.push(place);
      else carriers.set(tag, [place]);
    }
  }
  const all = faces ? k.brep_faces(body._brep) : k.brep_edges(body._brep);
  return wanted.map((tags) => {
    const places = new Set([...tags].flatMap((tag) => carriers.get(tag) ?? []));
    return [...places].toSorted((one, other) => one - other).map((place) => all[place]!);
  });
}

/** Puts colours and names onto the faces of a kernel body, where the lists fit it. */
export function _putFaceAttrs(
  brep: number,
  colors: readonly (readonly number[] | null)[],
  names: readonly (string | null)[],
): void {
  const faces = k.brep_faces(brep);
  if (faces.length !== colors.length || faces.length !== names.length) return;
  const colored = faces.filter((_, at) => colors[at]?.length === 3);
  const named = faces.filter((_, at) => names[at]);
  if (colored.length > 0) {
    ext.set_face_colors(
      brep,
      colored,
      colored.map((face) => colors[face.index] as Rgb),
    );
  }
  if (named.length > 0) {
    ext.set_face_names(
      brep,
      named,
      named.map((face) => names[face.index]!),
    );
  }
}
