import type { SurfaceRecord } from '@zorlen/nurbs-kernel';
import type { _Body } from '../topology/body.ts';
import { _orElse } from '../kernel/fallback.ts';
import { ext, k } from '../kernel/module.ts';
import { _tessellate, tessellate } from '../meshes/tessellation.ts';
import { BoundBox, _disjoint } from '../values/box.ts';
import { Vector, _vec } from '../values/vector.ts';
import type { Part } from '../bodies/part.ts';

/*
 * Whether a Boolean that left nothing was right to do so: an intersection of bodies that overlap leaves something, and
 * so does a cut by tools that don't cover the part.
 */

const { DIFFERENCE } = k.BooleanOp;

/** Whether the tools together may cover the part. A yes proves nothing. */
export function _canCover(tools: readonly Part[], part: Part): boolean {
  const isLargeEnough = _orElse(false, () => {
    const sum = tools.reduce((total, tool) => total + tool._quickVolume(), 0);
    return sum >= 0.999 * part._quickVolume();
  });
  if (!isLargeEnough) return false;
  const hull = tools.map((tool) => tool._looseBox()).reduce((all, box) => all.union(box));
  const loose = part._looseBox();
  const tolerance = 1e-6 * loose.diagonal + 1e-5;
  return [loose, part.bbox()].some((box) =>
    [...box].every((corner) => hull.contains(corner, tolerance)),
  );
}

/** Whether an intersection with one tool, or a cut by the tools, is right to leave nothing. */
export function _emptyIsRight(part: Part, tools: readonly Part[], op: number): boolean {
  return _orElse(false, () => {
    const touches = tools.some((tool) => {
      const { tangent, coincident } = _surfaceContacts(part, tool);
      return tangent !== null || coincident !== null;
    });
    if (touches) return _classifiedEmpty(part, tools, op);
    const bodies = op === DIFFERENCE ? [part] : [part, ...tools];
    const least = Math.min(...bodies.map((body) => Math.abs(body._quickVolume())));
    const small = 1e-6 * Math.max(least, 1e-300);
    const coarse = _meshOverlap(part, tools, op);
    if (coarse === null) return _classifiedEmpty(part, tools, op);
    if (coarse <= small) return true;
    // Overlap that comes from the meshes alone shrinks with their tolerance.
    const fine = _meshOverlap(part, tools, op, 0.1);
    return fine === null ? _classifiedEmpty(part, tools, op) : fine <= small || fine < 0.5 * coarse;
  });
}

/** Whether nothing is the right result, judged by points on the surfaces. */
export function _classifiedEmpty(part: Part, tools: readonly Part[], op: number): boolean {
  const tolerance = Math.max(...[part, ...tools].map(_meshTolerance));
  if (op === DIFFERENCE) {
    let uncovered = _surfaceSamples(part, part._looseBox(), tolerance);
    for (const tool of tools) {
      if (uncovered.length === 0) break;
      const places = tool._classify(uncovered, 2 * tolerance);
      uncovered = uncovered.filter((_, at) => places[at]![0] === 'outside');
    }
    return uncovered.length === 0;
  }
  const [tool] = tools as readonly [Part];
  return (
    [
      [part, tool],
      [tool, part],
    ] as const
  ).every(([one, other]) => {
    const samples = _surfaceSamples(one, other._looseBox(), tolerance);
    return other._classify(samples, 2 * tolerance).every(([place]) => place !== 'inside');
  });
}

const MAX_SAMPLES = 2000;

/** Points on a mesh of a body that lie in a box, or near it: at most `limit`, spread evenly over those found. */
export function _surfaceSamples(
  body: _Body,
  near: BoundBox,
  tolerance: number,
  limit = MAX_SAMPLES,
): [number, number, number][] {
  const { vertices, triangles } = tessellate(body, tolerance);
  const margin = new Vector(tolerance, tolerance, tolerance);
  const box = new BoundBox(near.min.sub(margin), near.max.add(margin));
  const spacing = Math.max(box.diagonal / 12, tolerance);
  const vertexAt = (index: number) =>
    new Vector(vertices[3 * index]!, vertices[3 * index + 1]!, vertices[3 * index + 2]!);
  const points = Array.from({ length: vertices.length / 3 }, (_, index) => vertexAt(index));
  for (let at = 0; at < triangles.length; at += 3) {
    const [a, b, c] = [0, 1, 2].map((corner) => vertexAt(triangles[at + corner]!)) as Triangle;
    if (_disjoint(BoundBox.ofPoints([a, b, c]), box)) continue;
    points.push(a.add(b).add(c).div(3), ...gridOn([a, b, c], spacing));
  }
  const found = points.filter((point) => box.contains(point, 0));
  const kept =
    found.length <= limit
      ? found
      : Array.from(
          { length: limit },
          (_, i) => found[Math.trunc((i * (found.length - 1)) / (limit - 1))]!,
        );
  return kept.map((point) => point.toArray());
}

type Triangle = [Vector, Vector, Vector];

/** Points on a triangle whose sides are longer than the spacing. */
function gridOn([a, b, c]: Triangle, spacing: number): Vector[] {
  const longest = Math.max(a.distanceTo(b), b.distanceTo(c), c.distanceTo(a));
  const count = Math.min(Math.max(Math.ceil(longest / spacing), 1), 16);
  if (count < 2) return [];
  const [along, across] = [b.sub(a).div(count), c.sub(a).div(count)];
  return Array.from({ length: count + 1 }, (_, p) =>
    Array.from({ length: count + 1 - p }, (__, q) => a.add(along.mul(p)).add(across.mul(q))),
  ).flat();
}

/** How far the meshes for these tests may lie off a body. */
export function _meshTolerance(body: _Body): number {
  return Math.max(1e-3 * body._extent(), 1e-6);
}

/**
 * The volume that a part's mesh has in common with the tools' or, for a cut, outside of them. Null where a mesh isn't
 * closed.
 */
export function _meshOverlap(
  part: Part,
  tools: readonly Part[],
  op: number,
  factor = 1,
): number | null {
  const meshes = [part, ...tools].map((body) =>
    _tessellate(body, _meshTolerance(body) * factor, 15, true),
  );
  try {
    const [own, ...others] = meshes.map((mesh) => mesh._poly!.pointer);
    return ext.poly_overlap(own!, others, op === DIFFERENCE);
  } finally {
    for (const mesh of meshes) mesh.dispose();
  }
}

interface SurfaceContacts {
  /** A place where two round faces touch, or a round one and a flat one; null where none do. */
  readonly tangent: Vector | null;
  /** A place of two faces that lie in the same plane or on the same cylinder or ball. */
  readonly coincident: Vector | null;
}

/** Where meshes of two bodies tell little about what the bodies have in common. */
export function _surfaceContacts(one: _Body, other: _Body): SurfaceContacts {
  const [ofOne, ofOther] = [surfacesOf(one), surfacesOf(other)];
  const tolerance = 1e-7 * (one._extent() + other._extent());
  const found: { tangent: Vector | null; coincident: Vector | null } = {
    tangent: null,
    coincident: null,
  };
  for (const a of ofOne) {
    for (const b of ofOther) {
      if (_disjoint(a.box, b.box, tolerance)) continue;
      const contact = contactOf(a.surface, b.surface, tolerance);
      if (contact) found[contact] ??= a.box.center;
    }
  }
  return found;
}

function surfacesOf(body: _Body) {
  return k.brep_faces(body._brep).map((face) => {
    const box = k.face_bounding_box(face, false);
    return {
      surface: ext.surface_data(k.face_surface(face)),
      box: new BoundBox(box.slice(0, 3), box.slice(3)),
    };
  });
}

function contactOf(
  a: SurfaceRecord,
  b: SurfaceRecord,
  tolerance: number,
): keyof SurfaceContacts | null {
  if (!('placement' in a && 'placement' in b)) return null;
  if (a.kind !== 'plane' && b.kind === 'plane') return contactOf(b, a, tolerance);
  const [axisA, axisB] = [_vec(a.placement.z_dir), _vec(b.placement.z_dir)];
  const between = _vec(b.placement.origin).sub(a.placement.origin);
  const isParallel = axisA.isParallel(axisB, 1e-9);
  if (a.kind === 'plane') {
    const height = Math.abs(between.dot(axisA));
    if (b.kind === 'plane') return isParallel && height <= tolerance ? 'coincident' : null;
    const isAlong = b.kind === 'cylinder' && axisA.isPerpendicular(axisB, 1e-9);
    if (b.kind !== 'sphere' && !isAlong) return null;
    return Math.abs(height - b.radius) <= tolerance ? 'tangent' : null;
  }
  const isRound = (surface: SurfaceRecord) =>
    surface.kind === 'cylinder' || surface.kind === 'sphere';
  if (!isRound(a) || a.kind !== b.kind || !('radius' in a && 'radius' in b)) return null;
  if (a.kind === 'cylinder' && !isParallel) return null;
  const distance = a.kind === 'sphere' ? between.length : between.cross(axisA).length;
  const radii = [a.radius + b.radius, Math.abs(a.radius - b.radius)];
  if (distance <= tolerance && radii[1]! <= tolerance) return 'coincident';
  return radii.some((sum) => Math.abs(distance - sum) <= tolerance) ? 'tangent' : null;
}
