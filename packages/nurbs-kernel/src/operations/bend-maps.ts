import type { Cylinder, Frame } from '../surfaces/data.ts';
import {
  add,
  combine,
  cross,
  dot,
  norm,
  perpendicular,
  scaled,
  subtract,
  type Vector,
} from '../vectors.ts';
import type { ExactImage, SpaceMap } from './piece-maps.ts';

/** A point in a frame. That of a bend has the axis as z, and x looks to the line where the flat sheet touches the round one. */
export const toFrame = ({ origin, x, y, z }: Frame, point: Vector): Vector => {
  const offset = subtract(point, origin);
  return [dot(offset, x), dot(offset, y), dot(offset, z)];
};

const around = ({ x, y }: Frame, angle: number): Vector =>
  combine([0, 0, 0], Math.cos(angle), x, Math.sin(angle), y);

/** Winds flat material around the axis. The layer at `radius` keeps its length. */
export function rollMap(frame: Frame, radius: number): SpaceMap {
  const { origin, x, y, z } = frame;
  const pointAt = (point: Vector): Vector => {
    const [away, along, height] = toFrame(frame, point);
    return combine(origin, away, around(frame, along / radius), height, z);
  };
  return {
    placement: null,
    pointAt,
    exactImage(surface, near) {
      if (surface.kind === 'cylinder') return bentPipe(surface, frame, radius);
      if (surface.kind !== 'plane') return null;
      const normal = cross(surface.frame.x, surface.frame.y);
      if (areParallel(normal, z)) return { surface, isTurned: false };
      const [away, along] = toFrame(frame, near);
      if (areParallel(normal, y)) {
        const sideways = around(frame, along / radius + Math.PI / 2);
        return planeThrough(pointAt(near), scaled(sideways, dot(normal, y)));
      }
      if (!areParallel(normal, x) || !(away > 0)) return null;
      return {
        surface: {
          kind: 'cylinder',
          frame,
          radius: away,
          u: [0, 2 * Math.PI],
          v: [-Infinity, Infinity],
        },
        isTurned: dot(normal, x) < 0,
        uvOf(point) {
          const [, across, height] = toFrame(frame, point);
          return [across / radius, height, 0];
        },
      };
    },
  };
}

/** A cylinder that runs straight into the bend becomes a torus. */
function bentPipe(pipe: Cylinder, frame: Frame, radius: number): ExactImage | null {
  const { x, y, z } = frame;
  if (!areParallel(pipe.frame.z, y)) return null;
  const [away, , height] = toFrame(frame, pipe.frame.origin);
  if (!(away > pipe.radius)) return null;
  // Around the pipe both count angles, from another place and maybe the other way.
  const first = Math.atan2(dot(pipe.frame.x, z), dot(pipe.frame.x, x));
  const next = combine([0, 0, 0], -Math.sin(first), x, Math.cos(first), z);
  const sense = Math.sign(dot(pipe.frame.y, next));
  const turn = [0, 2 * Math.PI] as const;
  return {
    surface: {
      kind: 'torus',
      frame: { ...frame, origin: add(frame.origin, scaled(z, height)) },
      major: away,
      minor: pipe.radius,
      u: turn,
      v: turn,
    },
    isTurned: dot(cross(pipe.frame.x, pipe.frame.y), pipe.frame.z) < 0,
    uvOf(point, [around]) {
      const [, along] = toFrame(frame, point);
      return [along / radius, first + sense * around, 0];
    },
  };
}

/** Lays what is wound around the axis out flat. The layer at `radius` keeps its length. */
export function unrollMap(frame: Frame, radius: number): SpaceMap {
  const { origin, x, y, z } = frame;
  const pointAt = (point: Vector): Vector => {
    const [across, along, height] = toFrame(frame, point);
    const away = Math.sqrt(across * across + along * along);
    const flat = combine(origin, away, x, Math.atan2(along, across) * radius, y);
    return add(flat, scaled(z, height));
  };
  return {
    placement: null,
    pointAt,
    exactImage(surface, near) {
      const [across, along] = toFrame(frame, near);
      const outward = around(frame, Math.atan2(along, across));
      if (surface.kind === 'plane') {
        const normal = cross(surface.frame.x, surface.frame.y);
        if (areParallel(normal, z)) return { surface, isTurned: false };
        const sideways = cross(z, outward);
        const distance = dot(subtract(surface.frame.origin, origin), normal);
        if (!areParallel(normal, sideways) || Math.abs(distance) > CLOSE) return null;
        return planeThrough(pointAt(near), scaled(y, dot(normal, sideways)));
      }
      if (surface.kind !== 'cylinder' || !areParallel(surface.frame.z, z)) return null;
      const [offsetX, offsetY] = toFrame(frame, surface.frame.origin);
      if (Math.hypot(offsetX, offsetY) > CLOSE) return null;
      const isRightHanded = dot(cross(surface.frame.x, surface.frame.y), surface.frame.z) > 0;
      return planeThrough(pointAt(near), isRightHanded ? x : scaled(x, -1));
    },
  };
}

/**
 * How far places that are meant to be equal may lie apart in models and files: in millimetres, for angles in radians.
 */
const CLOSE = 1e-7;

export const areParallel = (a: Vector, b: Vector) => norm(cross(a, b)) <= CLOSE;

export function planeThrough(point: Vector, direction: Vector): ExactImage {
  const z = scaled(direction, 1 / norm(direction));
  const x = perpendicular(z);
  const everywhere = [-Infinity, Infinity] as const;
  const frame = { origin: point, x, y: cross(z, x), z };
  return {
    surface: { kind: 'plane', frame, u: everywhere, v: everywhere },
    isTurned: false,
  };
}
