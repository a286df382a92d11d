/*
 * Turns the scalings and other transformations of a command into one `EntityChange`. A scaling
 * that changes all lengths alike becomes an ordinary transformation, while an unequal one stays a
 * record of axes and factors, since a `gp_Trsf` can't hold it. `changeOf` walks the steps in
 * order, melts neighbouring transformations into one and hands the unequal ones to the engine's
 * shape scaler.
 */
import type { Vector } from '@zorlen/kinematics/vectors';
import type { Command, ModelingCommand } from './commands/command-types.ts';
import type { OfflineEngine } from './offline-engine.ts';
import { badRequest } from './errors.ts';
import type { OfflineFrame, SpatialVector } from './frames.ts';
import type { Transformation } from './native-types.ts';
import { compose, planeMirror, scaling } from './native-values.ts';
import { inSequence, placing, scalingAlong, type EntityChange } from './transforms.ts';

/** One step of a placement. */
export type PlacementStep = Transformation | UnequalScaling;

interface UnequalScaling {
  readonly axes: OfflineFrame;
  readonly factors: Vector;
}

/** Scales by a factor for each axis of a frame, about its origin. */
export function scaleStep(
  { oc }: OfflineEngine,
  axes: OfflineFrame,
  { x, y, z }: SpatialVector,
): PlacementStep {
  if (x * y * z === 0) throw badRequest("A scale can't be 0.");
  if (!isOneSize({ x, y, z })) return { axes, factors: [x, y, z] };
  // Each negative factor becomes a mirror across the plane through the origin that is normal to
  // its axis. So (-2, 2, 2) is a scaling by 2 and one mirror along `axes.x`.
  const mirrored = [x < 0 && axes.x, y < 0 && axes.y, z < 0 && axes.z].filter((axis) => !!axis);
  return compose(oc, [
    scaling(oc, axes.origin, Math.abs(x)),
    ...mirrored.map((normal) => planeMirror(oc, axes.origin, normal)),
  ]);
}

/** Whether all lengths change alike; some of the axes may also be mirrored. */
function isOneSize({ x, y, z }: SpatialVector): boolean {
  const sizes = [x, y, z].map(Math.abs);
  return Math.max(...sizes) - Math.min(...sizes) <= 1e-12;
}

/** What the steps do together, the first one first. */
export function changeOf(engine: OfflineEngine, steps: readonly PlacementStep[]): EntityChange {
  const { oc } = engine;
  const changes: EntityChange[] = [];
  let placement: Transformation[] = [];
  // Must run before an unequal scaling is added and once more after the loop, or collected steps
  // would swap places or get lost. Moves A and B, a stretch S and a move C give three changes: A
  // with B, then S, then C.
  const endPlacement = () => {
    if (placement.length > 0) changes.push(placing(oc, compose(oc, placement)));
    placement = [];
  };
  for (const step of steps) {
    if ('axes' in step) {
      endPlacement();
      changes.push(scalingAlong(oc, engine.shapeScaler, step.axes, step.factors));
    } else {
      placement.push(step);
    }
  }
  endPlacement();
  return inSequence(changes);
}

export function hasUnequalScale(command: ModelingCommand): boolean {
  const isUnequal = (factors: SpatialVector | undefined) => factors && !isOneSize(factors);
  switch (command.type) {
    case 'set_object_transform':
      return command.transforms.some(({ scale }) => isUnequal(scale?.property));
    case 'entity_linear_pattern_transform':
      return patternTransforms(command).some((steps) =>
        steps.some(({ scale }) => isUnequal(scale)),
      );
    default:
      return false;
  }
}

/** For each copy, what is done to it. */
export function patternTransforms({
  transform = [],
  transforms = [],
}: Command<'entity_linear_pattern_transform'>): readonly (readonly PatternTransform[])[] {
  // `transforms` wins if both are given; otherwise `transform` [a, b] becomes [[a], [b]], one step
  // for each copy.
  return transforms.length > 0 ? transforms : transform.map((single) => [single]);
}

export type PatternTransform = NonNullable<
  Command<'entity_linear_pattern_transform'>['transform']
>[number];
