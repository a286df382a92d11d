import { scaled, type Vector } from '@zorlen/kinematics/vectors';
import { cornerExtents } from '../camera/scene-bounds.ts';
import { clipSegments, clipSurfaces, type Plane } from './clipping.ts';
import type { Scene } from './scene.ts';
import type { Sight } from './sight.ts';

/** Leaves out what lies behind the near plane of an eye within the scene: it would appear upside down. */
export function keepBeforeEye(scene: Scene, { eye, direction, near }: Sight): Scene {
  const isAllBefore = cornerExtents(scene.bounds, eye, direction).every(
    (extent) => extent <= -near,
  );
  if (isAllBefore) return scene;
  const plane: Plane = {
    point: eye.map((value, axis) => value - direction[axis]! * near) as unknown as Vector,
    normal: scaled(direction, -1),
  };
  return {
    ...scene,
    surfaces: clipSurfaces(scene.surfaces, plane, 0).surfaces,
    lines: scene.lines.map((group) => ({
      ...group,
      positions: clipSegments(group.positions, plane, 0),
    })),
  };
}
