interface Refusal {
  readonly status: 'invalid';
  readonly issues: readonly { readonly message: string }[];
}
type Mechanism = { readonly units: { readonly angle: string } };

/** What `@zorlen/kinematics` offers for mechanisms that travel in files. */
interface Kinematics {
  admitMechanism(value: unknown): Refusal | { status: 'admitted'; mechanism: Mechanism };
  transformMechanism(request: {
    mechanism: Mechanism;
    units: { length: 'm' | 'mm'; angle: string };
    matrix?: readonly number[];
  }): Refusal | { status: 'transformed'; mechanism: Mechanism };
}

/** Expresses a mechanism in the length unit and the axes that its file's vertices have been given. */
export async function reframeMechanism(
  value: unknown,
  { length, matrix }: { length: 'm' | 'mm'; matrix: readonly number[] | undefined },
): Promise<unknown> {
  const kinematics = (await import('@zorlen/kinematics')) as unknown as Kinematics;
  const admitted = kinematics.admitMechanism(value);
  if (admitted.status === 'invalid') {
    throw new Error(`Cannot preserve mesh mechanism: ${admitted.issues[0]?.message}`);
  }
  const { mechanism } = admitted;
  const reframed = kinematics.transformMechanism({
    mechanism,
    units: { length, angle: mechanism.units.angle },
    ...(matrix && { matrix }),
  });
  if (reframed.status === 'invalid') {
    throw new Error(`Cannot transform mesh mechanism: ${reframed.issues[0]?.message}`);
  }
  return reframed.mechanism;
}
