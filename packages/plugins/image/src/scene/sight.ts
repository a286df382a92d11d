import { dot, type Vector } from '@zorlen/kinematics/vectors';
import { difference } from '../camera/camera-state.ts';
import { cameraBasis, unitVector, type CameraBasis } from '../camera/checks.ts';
import type { PixelwrightCamera } from '../camera/pixelwright-camera.ts';

/** Points as a camera sees them. */
export interface SeenPoints {
  /** In samples, from the left. */
  readonly x: Float32Array;
  /** In samples, from the top. */
  readonly y: Float32Array;
  /**
   * 1 at the near plane, and less behind it. It changes evenly across each triangle of the picture, which the distance
   * itself does not in perspective. What is equally near differs by a part of it, at any distance.
   */
  readonly nearness: Float32Array;
}

/** How a camera maps the world onto a picture. */
export interface Sight extends CameraBasis {
  /** The size of the whole picture, in samples. */
  readonly width: number;
  readonly height: number;
  readonly eye: Vector;
  readonly near: number;
  readonly isPerspective: boolean;
  /** Where the camera looks. */
  readonly middle: { readonly x: number; readonly y: number };
  /** How many samples a length takes, in perspective at a distance of 1. */
  readonly focalLength: number;
  /** How long a sample is at the camera's target. */
  readonly unitsPerSample: number;
  see(points: Float32Array): SeenPoints;
  /** The distance from the eye's plane. */
  distanceOf(nearness: number): number;
}

/** A picture, and the rows of it that the camera's view fills. The scene goes on above and below them. */
export interface PictureArea {
  readonly width: number;
  readonly height: number;
  readonly viewTop: number;
  readonly viewHeight: number;
}

/** The same area in other units, such as samples. */
export function scaleArea(area: PictureArea, factor: number): PictureArea {
  return {
    width: Math.ceil(area.width * factor),
    height: Math.ceil(area.height * factor),
    viewTop: area.viewTop * factor,
    viewHeight: area.viewHeight * factor,
  };
}

export function createSight(
  { position: eye, target, up, projection, clipping }: PixelwrightCamera,
  { width, height, viewTop, viewHeight }: PictureArea,
): Sight {
  const basis = cameraBasis(unitVector(difference(eye, target), 'position'), up);
  const { far } = clipping;
  const near = Math.max(clipping.near, far * 1e-4); // for eyes within the model
  const isPerspective = projection.kind === 'perspective';
  const depth = 2 * (far - near); // so that half is left at the far plane
  const focalLength = isPerspective
    ? (viewHeight * projection.zoom) /
      (2 * Math.tan((projection.verticalFieldOfView * Math.PI) / 360))
    : (viewHeight * projection.zoom) / projection.verticalSpan;
  const middle = { x: width / 2, y: viewTop + viewHeight / 2 };

  return {
    ...basis,
    width,
    height,
    middle,
    eye,
    near,
    isPerspective,
    focalLength,
    unitsPerSample: (isPerspective ? Math.hypot(...difference(eye, target)) : 1) / focalLength,
    distanceOf: (nearness) => (isPerspective ? near / nearness : near + (1 - nearness) * depth),
    see(points) {
      const count = points.length / 3;
      const x = new Float32Array(count);
      const y = new Float32Array(count);
      const nearness = new Float32Array(count);
      const [rx, ry, rz] = basis.right;
      const [ux, uy, uz] = basis.up;
      const [dx, dy, dz] = basis.direction;
      const [eyeRight, eyeUp, eyeDepth] = [
        dot(eye, basis.right),
        dot(eye, basis.up),
        dot(eye, basis.direction),
      ];
      for (let index = 0; index < count; index += 1) {
        const px = points[index * 3]!;
        const py = points[index * 3 + 1]!;
        const pz = points[index * 3 + 2]!;
        const distance = eyeDepth - (px * dx + py * dy + pz * dz);
        const scale = isPerspective ? focalLength / distance : focalLength;
        x[index] = middle.x + (px * rx + py * ry + pz * rz - eyeRight) * scale;
        y[index] = middle.y - (px * ux + py * uy + pz * uz - eyeUp) * scale;
        nearness[index] = isPerspective ? near / distance : 1 - (distance - near) / depth;
      }
      return { x, y, nearness };
    },
  };
}
