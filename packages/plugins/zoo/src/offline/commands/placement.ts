/*
 * Applies a list of transforms to an entity, which keeps its id. Each transform becomes a list of
 * steps, and the changed entity replaces the old one in the scene before the next transform is
 * read. A later transform therefore starts from the place where the earlier ones have left the
 * entity.
 */
import type { Vector } from '@zorlen/kinematics/vectors';
import type { OfflineEngine } from '../offline-engine.ts';
import type { OfflineEntity } from '../entities.ts';
import { badRequest } from '../errors.ts';
import { directionInScene, globalFrame, toVector, type OfflineFrame } from '../frames.ts';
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
        // Fetched anew each time, since the round before has replaced the entity. With one fetched
        // ahead of the loop, only the last transform would show.
        const entity = scene.get(id);
        const change = changeOf(engine, placementSteps(engine, entity, transform));
        scene.add(transformEntity(entity, entity.id, change));
      }
    },
  };
}

/** Scales, then turns, then moves, about the entity's own place unless another one is named. */
function placementSteps(
  engine: OfflineEngine,
  entity: OfflineEntity,
  { scale, rotate_rpy: rollPitchYaw, rotate_angle_axis: angleAxis, translate }: ObjectTransform,
): PlacementStep[] {
  const { oc } = engine;
  const placeOf = (origin: TransformOrigin | undefined): OfflineFrame => {
    if (origin?.type === 'global') return globalFrame;
    // A custom origin moves just the pivot, and the axes stay those of the scene. An entity's own
    // place brings its axes too.
    if (origin?.type === 'custom') return { ...globalFrame, origin: toVector(origin.origin) };
    return entity.place ?? globalFrame;
  };
  if ([scale, rollPitchYaw, angleAxis, translate].some((part) => part?.set)) {
    throw badRequest('An object can be moved, turned and scaled, but not set to a placement.');
  }
  const steps: PlacementStep[] = [];
  if (scale) steps.push(scaleStep(engine, placeOf(scale.origin), scale.property));
  const turn = (origin: Vector, direction: Vector, degrees: number) => {
    if (degrees !== 0) steps.push(rotation(oc, { origin, direction }, (degrees * Math.PI) / 180));
  };
  if (rollPitchYaw) {
    const { origin: pivot, ...axes } = placeOf(rollPitchYaw.origin);
    const { x: roll, y: pitch, z: yaw } = rollPitchYaw.property;
    // The axes are read once and don't turn along, so the order matters. About the scene's axes, a
    // roll of 90 degrees takes (0, 1, 0) to (0, 0, 1), where a yaw of 90 leaves it. With the yaw
    // first, it would end at (-1, 0, 0).
    turn(pivot, axes.x, roll);
    turn(pivot, axes.y, pitch);
    turn(pivot, axes.z, yaw);
  }
  if (angleAxis) {
    // The fourth component is the angle in degrees, and the other three are the axis, counted
    // along the chosen place.
    const { w: degrees, ...axis } = angleAxis.property;
    const place = placeOf(angleAxis.origin);
    turn(place.origin, directionInScene(place, axis, axis.z), degrees);
  }
  if (translate) {
    // Moving needs no pivot, so the origin only chooses the axes along which the way is counted.
    const { property: way, origin } = translate;
    steps.push(translation(oc, directionInScene(placeOf(origin), way, way.z)));
  }
  return steps;
}
