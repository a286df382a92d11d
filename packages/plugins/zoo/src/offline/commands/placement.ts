import type { Vector } from '@zorlen/kinematics/vectors';
import type { OfflineEngine } from '../engine.ts';
import type { OfflineEntity } from '../entities.ts';
import { badRequest } from '../errors.ts';
import { toVector } from '../frames.ts';
import { entityCenter } from '../lookups.ts';
import type { Transformation } from '../native-types.ts';
import { compose, rotation, scaling, translation } from '../native-values.ts';
import { transformEntity } from '../transforms.ts';
import type { Command, CommandHandlers } from './command-types.ts';

type ObjectTransform = Command<'set_object_transform'>['transforms'][number];
type TransformOrigin = NonNullable<ObjectTransform['scale']>['origin'];

/** Moves, turns and scales what has been built. */
export function placementCommands(engine: OfflineEngine): CommandHandlers {
  const { oc, scene } = engine;
  return {
    set_object_transform(_id, { object_id: id, transforms }) {
      for (const transform of transforms) {
        const entity = scene.get(id);
        const change = placementChange(engine, entity, transform);
        scene.entities.set(entity.id, transformEntity(oc, entity, entity.id, change));
      }
    },
  };
}

/** Scales, then turns, then moves, along the axes of the scene. */
function placementChange(
  engine: OfflineEngine,
  entity: OfflineEntity,
  { scale, rotate_rpy: rollPitchYaw, rotate_angle_axis: angleAxis, translate }: ObjectTransform,
): Transformation {
  const { oc } = engine;
  if ([scale, rollPitchYaw, angleAxis, translate].some((part) => part?.set)) {
    throw badRequest('An object can be moved, turned and scaled, but not set to a placement.');
  }
  const steps: Transformation[] = [];
  if (scale) {
    steps.push(scaling(oc, pivotOf(engine, entity, scale.origin), uniformFactor(scale.property)));
  }
  const turn = (origin: Vector, direction: Vector, degrees: number) => {
    if (degrees !== 0) steps.push(rotation(oc, { origin, direction }, (degrees * Math.PI) / 180));
  };
  if (rollPitchYaw) {
    const pivot = pivotOf(engine, entity, rollPitchYaw.origin);
    const { x: roll, y: pitch, z: yaw } = rollPitchYaw.property;
    turn(pivot, [1, 0, 0], roll);
    turn(pivot, [0, 1, 0], pitch);
    turn(pivot, [0, 0, 1], yaw);
  }
  if (angleAxis) {
    const { x, y, z, w: degrees } = angleAxis.property;
    turn(pivotOf(engine, entity, angleAxis.origin), [x, y, z], degrees);
  }
  if (translate) steps.push(translation(oc, toVector(translate.property)));
  return compose(oc, steps);
}

/** By default, things turn and grow about their own middle. */
function pivotOf(engine: OfflineEngine, entity: OfflineEntity, origin?: TransformOrigin): Vector {
  if (origin?.type === 'global') return [0, 0, 0];
  return origin?.type === 'custom' ? toVector(origin.origin) : entityCenter(engine, entity);
}

function uniformFactor({ x, y, z }: { x: number; y: number; z: number }): number {
  if (x === y && y === z) return x;
  throw badRequest('scale per axis');
}
