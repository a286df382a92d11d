/*
 * Reduces the kinds of section a loft accepts to wires. Lists and sketches are unwrapped step by
 * step until a face, wire or edge is left, and anything else is a TypeError. Callers that need
 * just one curve get the open curve if there is one, and the outer outline otherwise.
 */
import { Sketch } from '../bodies/sketch.ts';
import { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import { ShapeList } from '../topology/shape-list.ts';
import { Wire } from '../topology/wire.ts';
import { _typeName } from '../values/text.ts';
import { _openCurve } from './profiles.ts';

/** The outline of a section, and the outlines of its holes. */
export function _sectionLoops(section: unknown): readonly [outer: Wire, holes: readonly Wire[]] {
  if (section instanceof ShapeList) return _sectionLoops(section.one());
  if (section instanceof Sketch) {
    const faces = section.faces();
    // An empty sketch is refused here as well.
    if (faces.length !== 1) throw new RangeError('a loft section must be a single region');
    return _sectionLoops(faces[0]);
  }
  if (section instanceof Face) {
    const [outer, ...holes] = section.wires();
    // The first wire is taken as the outline and keeps its direction, while the holes are
    // reversed.
    return [outer!, holes.map((hole) => hole.reversed())];
  }
  if (section instanceof Wire) return [section, []];
  if (section instanceof Edge) return [new Wire([section]), []];
  throw new TypeError(`cannot loft through a ${_typeName(section)}`);
}

/** The open curve that a section is, or else its outline. */
export const _sectionCurve = (section: unknown): Wire =>
  _openCurve(section) ?? _sectionLoops(section)[0];
