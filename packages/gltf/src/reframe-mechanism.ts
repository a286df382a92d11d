import type { MechanismDocument } from '@zorlen/types';

/** Expresses a mechanism in the length unit and the axes that its file's vertices have been given. */
export async function reframeMechanism(
  value: unknown,
  { length, matrix }: { length: 'm' | 'mm'; matrix: readonly number[] | undefined },
): Promise<MechanismDocument> {
  const { admitMechanism, transformMechanism } = await import('@zorlen/kinematics');
  const admitted = admitMechanism(value);
  if (admitted.status === 'invalid') {
    throw new Error(`Cannot preserve mesh mechanism: ${admitted.issues[0]?.message}`);
  }
  const { mechanism } = admitted;
  const units = { length, angle: mechanism.units.angle };
  const reframed = transformMechanism({ mechanism, units, matrix });
  if (reframed.status === 'invalid') {
    throw new Error(`Cannot transform mesh mechanism: ${reframed.issues[0]?.message}`);
  }
  return reframed.mechanism;
}
