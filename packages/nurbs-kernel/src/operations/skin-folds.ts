import type { Body } from '../bodies/body.ts';
import { boxOfBody } from '../bodies/boxes.ts';
import { pointOf } from '../meshes/triangles.ts';
import { tessellate } from '../meshes/tessellate.ts';
import { surfaceBreaks } from '../surfaces/breaks.ts';
import type { BsplineSurface } from '../surfaces/data.ts';
import { evaluateSurface } from '../surfaces/evaluate.ts';
import { add, cross, distance, dot, scaled, subtract, unit, type Vector } from '../vectors.ts';
import { windingOf } from './planar-faces.ts';

/**
 * Where a skin turns back, by its surfaces' v: part of its wall moves against the others there, as seen from its cross
 * section. Null where it does so nowhere.
 */
export function turningBack(bands: readonly (readonly BsplineSurface[])[]): number | null {
  const advances = bands.flatMap((surfaces) => {
    const breaks = surfaceBreaks(surfaces[0]!, 'v', surfaces[0]!.v);
    const places = breaks.slice(1).flatMap((end, i) => {
      const start = breaks[i]!;
      return [0.05, 0.35, 0.65, 0.95].map((share) => start + share * (end - start));
    });
    return places.flatMap((v) => {
      const wall = surfaces.flatMap((surface) =>
        Array.from({ length: 8 }, (_, i) => evaluateSurface(surface, i / 8, v, 1)),
      );
      const normal = unit(windingOf(wall.map(({ point }) => point)));
      return wall.map((place) => ({ v, advance: dot(unit(place.v), normal) }));
    });
  });
  const ahead = Math.sign(advances.reduce((sum, { advance }) => sum + advance, 0)) || 1;
  const least = advances.reduce((a, b) => (ahead * b.advance < ahead * a.advance ? b : a));
  const most = advances.reduce((a, b) => (ahead * b.advance > ahead * a.advance ? b : a));
  return ahead * least.advance < -1e-6 && ahead * most.advance > 1e-6 ? least.v : null;
}

const SAMPLES = 150;

/** Whether the faces of a solid run through each other: right behind a face there must be material, and none before it. */
export function runsThroughItself(body: Body): boolean {
  const [low, high] = boxOfBody(body.prototype.data);
  const size = distance(low, high);
  const { points, polygons } = tessellate(body.prototype, {
    chordHeight: size / 1000,
    angle: 15,
    maxEdge: 0,
  });
  const triangles: (readonly [Vector, Vector, Vector])[] = [];
  for (let at = 0; at < polygons.length; at += 4) {
    triangles.push([1, 2, 3].map((corner) => pointOf(points, polygons[at + corner]!)) as never);
  }
  const turnsAround = (place: Vector) =>
    triangles.reduce((sum, triangle) => sum + solidAngleOf(triangle, place), 0) / (4 * Math.PI);
  const step = Math.max(1, Math.floor(triangles.length / SAMPLES));
  const samples = triangles.filter((_, i) => i % step === 0);
  const wrong = samples.filter(([a, b, c]) => {
    const middle = scaled(add(add(a, b), c), 1 / 3);
    const off = scaled(unit(cross(subtract(b, a), subtract(c, a))), 1e-6 * size);
    const [before, behind] = [add(middle, off), subtract(middle, off)].map(turnsAround);
    return Math.abs(before!) > 0.5 || Math.abs(behind! - 1) > 0.5;
  });
  // Where walls are thin, a few triangles may cross although the faces don't.
  return wrong.length > samples.length / 20;
}

/**
 * How much of the view from a place a triangle covers: negative where its front is seen (Van Oosterom and Strackee). Each
 * sample asks it of all triangles, so everything is kept in plain numbers.
 */
function solidAngleOf([a, b, c]: readonly [Vector, Vector, Vector], place: Vector): number {
  const [x, y, z] = place;
  const ax = a[0] - x;
  const ay = a[1] - y;
  const az = a[2] - z;
  const bx = b[0] - x;
  const by = b[1] - y;
  const bz = b[2] - z;
  const cx = c[0] - x;
  const cy = c[1] - y;
  const cz = c[2] - z;
  const lengthA = Math.sqrt(ax * ax + ay * ay + az * az);
  const lengthB = Math.sqrt(bx * bx + by * by + bz * bz);
  const lengthC = Math.sqrt(cx * cx + cy * cy + cz * cz);
  const spread =
    lengthA * lengthB * lengthC +
    (ax * bx + ay * by + az * bz) * lengthC +
    (bx * cx + by * cy + bz * cz) * lengthA +
    (cx * ax + cy * ay + cz * az) * lengthB;
  const volume = ax * (by * cz - bz * cy) + ay * (bz * cx - bx * cz) + az * (bx * cy - by * cx);
  return 2 * Math.atan2(volume, spread);
}
