import { analyzeMechanism, evaluatePose } from '@zorlen/kinematics';
import type { MechanismAnimation } from '@zorlen/types';
import { Matrix4 } from 'three';

type Plan = Extract<ReturnType<typeof analyzeMechanism>, { readonly status: 'admitted' }>['plan'];

/** A joint's freedom that the person can move by a slider. The others follow one of these. */
export interface Drive {
  readonly id: string;
  readonly title: string;
  readonly measure: 'angle' | 'length';
  /** The lowest coordinate, in the mechanism's own unit. */
  readonly lower: number;
  readonly upper: number;
  /** Takes a coordinate to degrees or to metres. */
  readonly scale: number;
  /** Why it can't be moved at all, if so. */
  readonly standstill?: string;
}

/** What a model tells about its motion, as far as it can be played. */
export interface Motion {
  readonly drives: readonly Drive[];
  readonly animations: readonly MechanismAnimation[];
}

/** `reach` is how far a joint without limits may go, in metres. */
export function motionOf(mechanism: unknown, reach: number): Motion | undefined {
  const plan = planOf(mechanism);
  if (!plan) return undefined;
  const { units, animations = [] } = plan.mechanism;
  const followers = new Set(plan.followers);
  const scales = {
    angle: units.angle === 'rad' ? 180 / Math.PI : 1,
    length: units.length === 'mm' ? 0.001 : 1,
  };
  const drives = plan.degreesOfFreedom.flatMap(({ id, measure }, dof): Drive[] => {
    if (followers.has(dof)) return [];
    const scale = scales[measure];
    const open = (measure === 'angle' ? 180 : reach) / scale;
    const [lower, upper] = [plan.lowest[dof]!, plan.highest[dof]!];
    const title = titleOf(id);
    const stop = plan.narrowedBy[dof]!;
    const stopped = stop === dof ? 'it' : titleOf(plan.degreesOfFreedom[stop]!.id);
    return [
      {
        id,
        title,
        measure,
        lower: Number.isFinite(lower) ? lower : -open,
        upper: Number.isFinite(upper) ? upper : open,
        scale,
        ...(lower === upper && { standstill: `${title} can’t move: ${stopped} is at its limit.` }),
      },
    ];
  });
  return drives.length > 0 ? { drives, animations } : undefined;
}

type Coordinates = Readonly<Record<string, number>>;

/** How far each part is from where the model has it, by its id. */
export function displacementsOf(
  mechanism: unknown,
  coordinates: Coordinates,
): ReadonlyMap<string, Matrix4> {
  const displacements = new Map<string, Matrix4>();
  const { plan, pose } = poseOf(mechanism, coordinates) ?? {};
  for (const [link, transform] of Object.entries(pose?.linkTransforms ?? {})) {
    for (const id of plan!.mechanism.links[link]!.components) {
      displacements.set(id, new Matrix4().fromArray([...transform]));
    }
  }
  return displacements;
}

/** Where the joints really stand: a shorter rail stops its carriage before the place that was chosen. */
export function reachedCoordinates(mechanism: unknown, coordinates: Coordinates): Coordinates {
  return poseOf(mechanism, coordinates)?.pose.coordinates ?? {};
}

export function hasMovedJoints(mechanism: unknown, coordinates: Coordinates): boolean {
  return Object.values(reachedCoordinates(mechanism, coordinates)).some((value) => value !== 0);
}

/** Gives nothing while no joint has been moved. */
function poseOf(mechanism: unknown, coordinates: Coordinates) {
  const plan = Object.keys(coordinates).length > 0 ? planOf(mechanism) : undefined;
  if (!plan) return undefined;
  // An edit may have taken a joint out of the model, or geared it to another one.
  const followers = new Set(plan.followers);
  const free = Object.entries(coordinates).filter(([id]) => {
    const dof = plan.dofIndex.get(id);
    return dof !== undefined && !followers.has(dof);
  });
  const posed = evaluatePose({
    mechanism: plan.mechanism,
    coordinates: Object.fromEntries(free),
  });
  return posed.status === 'posed' ? { plan, pose: posed.pose } : undefined;
}

function planOf(mechanism: unknown): Plan | undefined {
  if (typeof mechanism !== 'object' || mechanism === null) return undefined;
  const analysis = analyzeMechanism(mechanism);
  return analysis.status === 'admitted' ? analysis.plan : undefined;
}

/** "upperArm.rotation" is read as "Upper arm, rotation". */
function titleOf(id: string): string {
  const words = id
    .replaceAll('.', ', ')
    .replaceAll(/[_-]/g, ' ')
    .replace(/(?<=[a-z\d])[A-Z](?![A-Z])/g, ' $&')
    .toLowerCase();
  return words.charAt(0).toUpperCase() + words.slice(1);
}
