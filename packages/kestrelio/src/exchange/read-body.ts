/*
 * Wraps a body fresh from a file and warns about whatever in it a modeller wouldn't expect. The
 * kernel's dump decides between part and shell, and `_components` then counts loose edges, loose
 * points and stray faces in the same dump. The warnings depend on those counts, but the body is
 * returned in every case.
 */
import type { BrepDump, BrepId } from '@zorlen/nurbs-kernel';
import { BrepHandle } from '../kernel/handles.ts';
import { ext } from '../kernel/module.ts';
import { _warn } from '../kernel/warnings.ts';
import { Part } from '../bodies/part.ts';
import { Shell } from '../bodies/shell.ts';
import { _repr } from '../values/text.ts';

/**
 * A body that was read from a file, which is taken over: a part where it encloses a volume, else a shell. What it
 * holds beside its faces is told to the person; `what` names the reader.
 */
export function _body(
  brep: BrepId,
  name: string | null,
  color: unknown,
  what: string,
): Part | Shell {
  const handle = new BrepHandle(brep);
  const dump = ext.brep_dump(brep, false);
  // One bounded region that isn't a void is enough to make a part, even with loose sheets beside
  // it.
  const isSolid = dump.regions.some((region) => !region.infinite && !region.void);
  const body = (isSolid ? Part : Shell)._wrap(handle, { name, color });
  handle.imported = true;
  const [parts, hasCurvesOrPoints, hasFacesOutside] = _components(dump, isSolid);
  const note = parts.join(' and ');
  if (note === '') return body;
  if (dump.faces.length === 0) {
    _warn(
      `${what}: ${labelOf(name)} has no faces, only ${note}: it is read as a Shell without faces, whose edges() are its curves`,
    );
  } else if (isSolid) {
    // Stitching all faces would take the stray ones along, so that advice is given only when there
    // are none.
    const fix = hasFacesOutside
      ? 'part.solids() takes the faces outside the solid apart'
      : 'stitch(part.faces()) gives the solid alone';
    _warn(
      `${what}: ${labelOf(name)} is a solid that also holds ${note}, so isValid() is false and modeling with it may fail; ${fix}`,
    );
  } else if (hasCurvesOrPoints) {
    _warn(`${what}: ${labelOf(name)} also holds ${note}`);
  }
  return body;
}

function labelOf(name: string | null): string {
  return name ? `the body ${_repr(name)}` : 'the body';
}

/** What a body holds that belongs to no face or, in a solid, to no closed shell. */
export function _components(
  { faces, shells, edges, vertices }: Pick<BrepDump, 'faces' | 'shells' | 'edges' | 'vertices'>,
  solid: boolean,
): [parts: string[], hasCurvesOrPoints: boolean, hasFacesOutside: boolean] {
  const loops = faces.flatMap(({ uses }) => uses.flatMap((use) => use.loops));
  // Neighbouring faces share edges, so a set is needed: a box has 24 edge uses but 12 edges.
  const usedEdges = new Set(loops.flatMap((loop) => loop.edges.map(([edge]) => edge)));
  // A loop may consist of a single vertex. The ends of loose edges count as used too, so a lone
  // line is reported as one wire edge and not also as two points.
  const usedVertices = new Set([
    ...loops.flatMap(({ vertex }) => vertex ?? []),
    ...edges.flatMap(({ v0, v1 }) => [v0, v1]),
  ]);
  const curves = edges.length - usedEdges.size;
  const points = vertices.length - usedVertices.size;
  const isOutside = (shell: number | null) => shell === null || !shells[shell]!.closed;
  // A face is outside only if none of its uses lies in a closed shell; one such use makes it a
  // part of the solid. Without a solid nothing can be outside, so the count is 0.
  const outside = solid
    ? faces.filter(({ uses }) => uses.length > 0 && uses.every(({ shell }) => isOutside(shell)))
        .length
    : 0;
  const parts = [
    counted(curves, 'wire edge (an edge of no face)', 'wire edges (edges of no face)'),
    counted(points, 'point (a vertex of no edge)', 'points (vertices of no edge)'),
    counted(outside, 'face outside the solid (a sheet)', 'faces outside the solid (a sheet)'),
  ];
  return [parts.filter((part) => part !== ''), curves + points > 0, outside > 0];
}

function counted(count: number, one: string, many: string): string {
  return count === 0 ? '' : `${count} ${count === 1 ? one : many}`;
}
