import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf, randomUuid } from '@zorlen/core';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import { z } from 'zod';

const identityFile = z.strictObject({
  v: z.literal(1),
  hostId: z.uuid(),
  authorityId: z.uuid(),
  generation: z.uuid(),
});

/** Who this computer's machine host is, to those who watch it. */
export type MachineHostIdentity = Pick<z.infer<typeof identityFile>, 'hostId' | 'authorityId'>;

/** Reads the identity of a store, or gives it one that it keeps for ever. */
export async function openMachineHostIdentity(directory: string): Promise<MachineHostIdentity> {
  await mkdir(directory, { recursive: true, mode: 0o700 });
  const path = join(directory, 'identity.json');
  try {
    const { hostId, authorityId } = identityFile.parse(JSON.parse(await readFile(path, 'utf8')));
    return { hostId, authorityId };
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') throw error;
  }
  const [hostId, authorityId, generation] = [randomUuid(), randomUuid(), randomUuid()];
  const record = { v: 1, hostId, authorityId, generation };
  await writeFileAtomic(path, `${JSON.stringify(record, null, 2)}\n`, 0o600);
  return { hostId, authorityId };
}
