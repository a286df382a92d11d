import type { Vector } from '@zorlen/kinematics/vectors';
import type { OfflineEngine } from '../engine.ts';
import type { OfflineEntity } from '../entities.ts';
import { badRequest } from '../errors.ts';
import { globalFrame, toVector } from '../frames.ts';
import { entityCenter } from '../lookups.ts';
import { rotation, translation } from '../native-values.ts';
import { changeOf, scaleStep, type PlacementStep } from '../placement-steps.ts';
import { transformEntity } from '../transforms.ts';
import type { Command, CommandHandlers } from './command-types.ts';

type ObjectTransform = Command<'set_object_transform'>['transforms'][number];
type TransformOrigin = NonNullable<ObjectTransform['scale']>['origin'];

/** Moves, turns and scales what has been built. */
export function placementCommands(engine: OfflineEngine): CommandHandlers {
  const { scene } = engine;
  return {
    set_object_transform(_id, { object_id: id, transforms }) {
      for (const transform of transforms) {
        const entity = scene.get(id);
        const change = changeOf(engine, placementSteps(engine, entity, transform));
        scene.add(transformEntity(entity, entity.id, change));
      }
    },
  };
}

/** Scales, then turns, then moves, along the axes of the scene. */
function placementSteps(
  engine: OfflineEngine,
  entity: OfflineEntity,
  { scale, rotate_rpy: rollPitchYaw, rotate_angle_axis: angleAxis, translate }: ObjectTransform,
): PlacementStep[] {
  const { oc } = engine;
  if ([scale, rollPitchYaw, angleAxis, translate].some((part) => part?.set)) {
    throw badRequest('An object can be moved, turned and scaled, but not set to a placement.');
  }
  const steps: PlacementStep[] = [];
  if (scale) {
    const axes = { ...globalFrame, origin: pivotOf(engine, entity, scale.origin) };
    steps.push(scaleStep(engine, axes, scale.property));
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
  return steps;
}

/** By default, things turn and grow about their own middle. */
function pivotOf(engine: OfflineEngine, entity: OfflineEntity, origin?: TransformOrigin): Vector {
  if (origin?.type === 'global') return [0, 0, 0];
  return origin?.type === 'custom' ? toVector(origin.origin) : entityCenter(engine, entity);
}
