/*
 * Judges whether a part has room for walls of a given thickness, and words the refusal or the
 * advice where it has not. The rays into the closed faces are an input of both the fit check and
 * the hint, so a caller needs them before either. The checks throw a ModelingError, while the hint
 * and the bend search return text. Cylinders, spheres and tori are judged by their radius,
 * free-form faces by sampled curvature. The reach of sharp offsets is a separate calculation that
 * uses none of these results.
 */
import type { KernelFace } from '@zorlen/nurbs-kernel';
import { type FaceMeshes, _raycast } from '../bodies/rays.ts';
import { ModelingError } from '../kernel/errors.ts';
import { _orElse } from '../kernel/fallback.ts';
import { ext, k } from '../kernel/module.ts';
import { Face } from '../topology/face.ts';
import { _formatG } from '../values/text.ts';
import { type Vector, _vec } from '../values/vector.ts';
import type { Part } from '../bodies/part.ts';

/** How deep the part is behind a point of a face. */
export interface DepthRay {
  readonly point: Vector;
  readonly direction: Vector;
  readonly depth: number;
  /** Whether the ray leaves the part through an opening. */
  readonly meetsOpening: boolean;
}

/** Position for messages, in few digits. */
const placeText = (point: Vector) =>
  `(${point
    .toArray()
    .map((at) => _formatG(Math.abs(at) < 1e-6 ? 0 : at, 4)) // 2e-10 is a rounding error
    .join(', ')})`;

/** A ray into the part from each face that stays closed. */
export function _inwardRays(part: Part, openings: readonly KernelFace[]): DepthRay[] {
  const faces = [...part.faces()];
  const box = part._looseBox();
  // The ray starts on the face itself, so hits closer than this are taken for the start and
  // skipped.
  const near = 1e-4 * Math.max(box.diagonal, 1);
  const meshes: FaceMeshes = new Map();
  return faces
    .filter((face) => !openings.includes(face._f))
    .flatMap((face) =>
      _orElse([], () => {
        const [u, v] = placeOn(face);
        const point = _vec(k.face_point_at_uv(face._f, u, v));
        const outward = _vec(k.face_outward_normal_at_uv(face._f, u, v));
        // Unit length makes the hit's distance a depth in the part's own units.
        const direction = outward.normalized().neg();
        // Taking the first hit gives the nearest wall only because the hits come in order of
        // distance.
        const hit = _raycast(faces, point, direction, box, true, meshes).find(
          ({ distance }) => distance >= near,
        );
        // A face without a hit gives no ray, and neither does one where the kernel throws, so the
        // list can be shorter than the closed faces.
        if (!hit) return [];
        const meetsOpening = openings.includes(hit.face!._f);
        return [{ point, direction, depth: hit.distance, meetsOpening }];
      }),
    );
}

/**
 * The middle of the parameter range may lie in a hole or outside the trimmed face, as on a ring.
 * There a known interior point is turned into parameters instead.
 */
function placeOn(face: Face): readonly [u: number, v: number] {
  const [u0, u1, v0, v1] = face._domain();
  const middle = [(u0 + u1) / 2, (v0 + v1) / 2] as const;
  const isInside = k.face_classify_uv(face._f, ...middle) === 'inside';
  return isInside ? middle : face._uv(face.interiorPoint());
}

/** Refuses walls on the inside that the part has no room for. */
export function _checkWallFits(
  part: Part,
  thickness: number,
  openings: readonly KernelFace[],
  rays: readonly DepthRay[],
): void {
  const box = part.bbox();
  const tolerance = 1e-6 * Math.max(box.diagonal, 1);
  const [low, high, size] = [box.min.toArray(), box.max.toArray(), box.size.toArray()];
  // Keys pair an axis index with the side, so an opening on top of the box is "2 true".
  const openSides = new Set<string>();
  for (const face of openings.map((item) => new Face(part, item)).filter((one) => one.isPlanar)) {
    const normal = face.normalAt().toArray();
    // An opening that is not square to an axis gives -1 and frees no side of the box.
    const axis = normal.findIndex((component) => Math.abs(Math.abs(component) - 1) <= 1e-9);
    if (axis < 0) continue;
    const side = normal[axis]! > 0 ? high : low;
    // An opening at the bottom of a recess faces the same way as the side of the box but does not
    // lie on it, so the wall on that side still counts.
    if (Math.abs(face.center().toArray()[axis]! - side[axis]!) > tolerance) continue;
    openSides.add(`${axis} ${normal[axis]! > 0}`);
  }
  const wall = _formatG(thickness, 4);
  for (const [axis, name] of ['X', 'Y', 'Z'].entries()) {
    const walls = [true, false].filter((isHigh) => !openSides.has(`${axis} ${isHigh}`)).length;
    // With both sides open nothing limits the wall along this axis. Otherwise the walls must leave
    // a hollow: two walls of 2 in a size of 4 are refused, as 4 is not less than 4, while one wall
    // of 2 passes.
    if (walls < 1 || walls * thickness < size[axis]! - tolerance) continue;
    const room = _formatG(size[axis]!, 4);
    throw new ModelingError(
      walls === 2
        ? `shell: two walls of ${wall} do not fit into the part, which is ${room} thick along ${name}; use a thinner wall`
        : `shell: a wall of ${wall} does not fit into the part, which is ${room} deep along ${name} from the opening; use a thinner wall`,
    );
  }
  // Without openings the test against the box is the whole check, and the rays are not looked at.
  if (openings.length === 0) return;
  // A part that lies aslant fits its box loosely.
  for (const { point, depth, meetsOpening } of rays) {
    // A ray that ends at an opening crosses one wall, any other crosses two. At a depth of 5, a
    // wall of 2.6 is refused between closed faces (5.2) but passes towards an opening.
    if ((meetsOpening ? 1 : 2) * thickness < depth - tolerance) continue;
    const room = _formatG(depth, 4);
    throw new ModelingError(
      meetsOpening
        ? `shell: a wall of ${wall} does not fit into the part, which is ${room} deep from the face at ${placeText(point)} to the opening; use a thinner wall`
        : `shell: two walls of ${wall} do not fit into the part, which is ${room} thick across the face at ${placeText(point)}; use a thinner wall`,
    );
  }
}

/**
 * Refuses walls that are thicker than a round is wide, on the side where the wall makes it narrower. The kernel would turn
 * the round inside out, and give a body that looks sound.
 */
export function _checkRounds(
  part: Part,
  thickness: number,
  openings: readonly KernelFace[],
  outward: boolean,
): void {
  // The list is sorted by radius, so the first round is the one that limits the wall most.
  const [tightest] = _tightRounds(part, thickness, openings, outward);
  if (!tightest) return;
  const { radius, point } = tightest;
  const place = placeText(point);
  const [wide, wall] = [_formatG(radius, 4), _formatG(thickness, 4)];
  // The search lets radii through that equal the wall or exceed it by a rounding error, and "less
  // than" would be wrong for those.
  const less = radius < thickness ? `less than the wall of ${wall}` : 'no more than the wall';
  throw new ModelingError(
    outward
      ? `shell: the hole or inside round at ${place} has a radius of ${wide}, ${less}, and the outer wall would close it; shell the part before cutting or rounding it there, or use a thinner wall`
      : `shell: the round at ${place} has a radius of ${wide}, ${less}, which leaves no round inside; shell the part before rounding it there, or use a thinner wall`,
  );
}

/** Why walls that seemed to fit may have failed, and what to do. */
export function _shellHint(
  part: Part,
  openings: readonly KernelFace[],
  thickness: number,
  rays: readonly DepthRay[],
  outward: boolean,
): string {
  // Causes are tried from the most specific to the most general, and the first that applies is
  // reported.
  const rims = openings.flatMap((item) => [...new Face(part, item).edges()]);
  if (rims.some((edge) => edge.convexity === 'smooth')) {
    return 'the kernel cannot open a face whose rim meets its neighbours tangentially; shell the part before rounding the rim, or shell it closed and cut the opening out';
  }
  const wall = _formatG(thickness, 4);
  const wallsAt = ({ meetsOpening }: DepthRay) => (meetsOpening ? 1 : 2);
  // Depth is compared per wall: 6 between two walls leaves 3 for each, which is tighter than 4 in
  // front of an opening.
  const [tightest] = rays.toSorted((a, b) => a.depth / wallsAt(a) - b.depth / wallsAt(b));
  // Only a depth with less than one more wall to spare is blamed. For a wall of 2 that is under 6
  // between closed faces and under 4 towards an opening.
  if (tightest && tightest.depth < (wallsAt(tightest) + 1) * thickness) {
    const walls = wallsAt(tightest) === 1 ? 'a wall' : 'two walls';
    return `the part is ${_formatG(tightest.depth, 4)} thick across the face at ${placeText(tightest.point)}, room for ${walls} of ${wall} and little more; use a thinner wall`;
  }
  const bend = _tightBend(part, thickness, openings, outward);
  if (bend !== null) return bend;
  if (part.faces().some(({ geomType }) => geomType === 'bspline')) {
    return 'the kernel cannot hollow these curved faces; make the inside as a body of its own, such as a smaller loft, and cut it out';
  }
  return 'the kernel cannot hollow this shape; make the inside as a body of its own and cut it out, or hollow the part in pieces';
}

/**
 * Where a free-form face bends more tightly than a wall is thick, on the side where the wall lies: what to say of it, or
 * null. Such a wall may fold over itself, or end before it does.
 */
export function _tightBend(
  part: Part,
  thickness: number,
  openings: readonly KernelFace[],
  outward: boolean,
): string | null {
  // Openings get no wall, so their curvature doesn't matter.
  const bends = part
    .faces()
    .filter(({ _f, geomType }) => !openings.includes(_f) && !ROUND_OR_FLAT.has(geomType))
    .map((face) => sharpestBendOf(face, outward));
  const sharpest = bends.reduce((one, other) => (other.bend > one.bend ? other : one), NO_BEND);
  // Curvature times thickness above 1 means a radius below the thickness: a bend of 0.5 has a
  // radius of 2, too tight for a wall of 3. The negated test also returns for NaN, and a bend of 0
  // never reaches the division below.
  if (!(sharpest.bend * thickness > 1)) return null;
  const [radius, wall] = [1 / sharpest.bend, thickness].map((size) => _formatG(size, 3));
  const side = outward ? 'outside' : 'inside';
  return `the part bends with a radius of ${radius} at ${placeText(sharpest.point)}, less than the wall of ${wall}, which would fold over itself ${side}; use a thinner wall, or bend it less there`;
}

/** Kinds of faces that `_tightRounds` knows, or that don't bend. */
const ROUND_OR_FLAT = new Set(['plane', 'cylinder', 'cone', 'sphere', 'torus']);

interface Bend {
  /** The curvature towards the wall. */
  readonly bend: number;
  readonly point: Vector;
}

/**
 * Stands for flat, untrimmed-away or failing places alike. Only a bend above 0 replaces it, so its
 * point at the origin is not reported.
 */
const NO_BEND: Bend = { bend: 0, point: _vec([0, 0, 0]) };
const STEPS = 24; // along each parameter: free-form faces seldom bend more often
/**
 * The last step is 0.5 / 24 / 2^11, about a hundred-thousandth of the parameter range.
 */
const HALVINGS = 12;

/**
 * Samples a grid of 25 by 25 places, then closes in on the best one with ever smaller steps. A
 * peak that is narrower than the grid can be missed.
 */
function sharpestBendOf(face: Face, outward: boolean): Bend {
  const [u0, u1, v0, v1] = face._domain();
  const bendAt = (u: number, v: number): Bend =>
    _orElse(NO_BEND, () => {
      // Places on the boundary still count, since a bend is often sharpest at an edge of the face.
      if (k.face_classify_uv(face._f, u, v) === 'outside') return NO_BEND;
      const { k1, k2, point } = ext.face_curvature(face._f, u, v);
      // The sign is chosen so that a positive bend curves towards the side with the wall,
      // whichever side that is.
      return { bend: outward ? -k2 : k1, point: _vec(point) };
    });
  const evenly = Array.from({ length: STEPS + 1 }, (_, i) => i / STEPS);
  // Here u and v are shares from 0 to 1 of the parameter range, not the surface's own parameters.
  let best = { ...NO_BEND, u: 0, v: 0 };
  const tryAt = (u: number, v: number) => {
    // Steps around a best place at the border would leave the range.
    if (Math.min(u, v) < 0 || Math.max(u, v) > 1) return;
    const found = bendAt(u0 + u * (u1 - u0), v0 + v * (v1 - v0));
    if (found.bend > best.bend) best = { ...found, u, v };
  };
  for (const u of evenly) for (const v of evenly) tryAt(u, v);
  for (let step = 0.5 / STEPS, i = 0; i < HALVINGS; step /= 2, i += 1) {
    // Copied before the tries, so that all nine are laid around the same centre even when one of
    // them moves the best place.
    const { u, v } = best;
    for (const [du, dv] of AROUND) tryAt(u + du * step, v + dv * step);
  }
  return best;
}

const AROUND = [-1, 0, 1].flatMap((u) => [-1, 0, 1].map((v) => [u, v] as const));

interface Round {
  readonly face: Face;
  readonly radius: number;
  readonly point: Vector;
}

/**
 * The rounds that the walls leave no room for, the smallest first: holes for walls outside, and outer rounds for those
 * inside.
 */
export function _tightRounds(
  part: Part,
  thickness: number,
  openings: readonly KernelFace[],
  outward: boolean,
): Round[] {
  // The margin grows with the part, so that a radius equal to the wall is caught in spite of
  // rounding.
  const widest = thickness + 1e-6 * Math.max(part._extent(), 1);
  const rounds = part.faces().flatMap((face): readonly Round[] => {
    if (openings.includes(face._f)) return [];
    const round = roundOf(face);
    if (!round || !(round.radius > 0) || round.radius > widest) return [];
    return _orElse([], () => {
      const point = face.interiorPoint();
      const fromCenter = point.sub(round.centerFor(point));
      // The comparison with 0 is done first. A normal pointing away from the centre marks an outer
      // round, which inner walls narrow; one pointing to the centre marks a hole, which outer
      // walls narrow.
      const isNarrowed = fromCenter.dot(face.normalAt(point)) > 0 !== outward;
      return isNarrowed ? [{ face, radius: round.radius, point }] : [];
    });
  });
  return rounds.toSorted((one, other) => one.radius - other.radius);
}

/**
 * Gives the radius of a round and a way to find the centre that belongs to a point on it, or null
 * for surfaces without one fixed radius.
 */
function roundOf(face: Face) {
  const surface = ext.surface_data(face._surface());
  if (!('placement' in surface) || surface.kind === 'plane') return null;
  const origin = _vec(surface.placement.origin);
  const axis = _vec(surface.placement.z_dir);
  // The part of the way from the origin to the point that runs along the axis, which must have
  // unit length.
  const height = (point: Vector) => axis.mul(point.sub(origin).dot(axis));
  switch (surface.kind) {
    case 'cone':
    case 'cylinder':
      // A cone that doesn't taper is a cylinder in effect; a real one changes its radius along the
      // axis.
      if (surface.kind === 'cone' && Math.abs(surface.semi_angle_deg) >= 1e-12) return null;
      return { radius: surface.radius, centerFor: (point: Vector) => origin.add(height(point)) };
    case 'sphere':
      return { radius: surface.radius, centerFor: () => origin };
    case 'torus':
      return {
        radius: surface.minor_radius,
        centerFor(point: Vector) {
          // The direction from the axis to the point, flattened, leads to the centre of the tube.
          // With radii of 10 and 2 around Z, the point (12, 0, 0) gives (10, 0, 0).
          const across = point.sub(origin).sub(height(point)).normalized();
          return origin.add(across.mul(surface.major_radius));
        },
      };
    default:
      return null;
  }
}

/** How far points move at most when all faces move by 1 and stay sharp: infinite for faces that lie back to back. */
export function _sharpOffsetReach(part: Part): number {
  let reach = 1;
  for (const edge of part.edges()) {
    const [one, other, ...more] = edge.faces();
    // Seams and open edges have one face, and other edges more than two; neither gives a single
    // angle.
    if (!one || !other || more.length > 0) continue;
    // The angle between the faces may change along the edge.
    for (const at of [0, 0.25, 0.5, 0.75, 1]) {
      const cosine = _orElse(null, () => {
        const point = edge.pointAt(at);
        return one.normalAt(point).dot(other.normalAt(point));
      });
      if (cosine === null) continue;
      // The normals are opposite, and the formula below would divide by nearly 0.
      if (1 + cosine < 1e-12) return Infinity;
      // Faces that meet squarely have a cosine of 0 and give the root of 2, about 1.414; faces in
      // one plane give 1.
      reach = Math.max(reach, Math.sqrt(2 / (1 + cosine)));
    }
  }
  for (const vertex of part.vertices()) {
    const normals: Vector[] = [];
    for (const face of vertex.faces()) {
      reach = Math.max(reach, tipReach(face, vertex.point));
      const normal = _orElse(null, () => face.normalAt(vertex));
      // Nearly equal normals are kept once, as they add no new plane to the corner.
      if (normal && normals.every((known) => known.dot(normal) <= 0.999999999))
        normals.push(normal);
    }
    for (const [i, a] of normals.entries()) {
      for (const [j, b] of normals.entries().drop(i + 1)) {
        for (const c of normals.slice(j + 1)) {
          const determinant = a.dot(b.cross(c));
          // Normals in one plane fix no common corner.
          if (Math.abs(determinant) <= 1e-6) continue;
          // Divided by the determinant, this is the point at distance 1 along all three normals.
          // The corner of a box gives (1, 1, 1), a reach of about 1.732.
          const meeting = b.cross(c).add(c.cross(a)).add(a.cross(b));
          reach = Math.max(reach, meeting.length / Math.abs(determinant));
        }
      }
    }
  }
  return reach;
}

/** How far the tip of a cone moves with it, and 1 for other points and faces. */
function tipReach(face: Face, point: Vector): number {
  const surface = ext.surface_data(face._surface());
  if (surface.kind !== 'cone') return 1;
  const { origin, z_dir } = surface.placement;
  const fromAxis = point.sub(origin).cross(z_dir).length;
  // A vertex on the axis is the tip. With a half angle of 30 degrees it moves by 1 / 0.5 = 2.
  return fromAxis > 1e-7 ? 1 : 1 / Math.abs(Math.sin((surface.semi_angle_deg * Math.PI) / 180));
}
