import { realpath } from 'node:fs/promises';
import type { CarriedEvidence } from '@zorlen/metrova';

/** What stays loaded between the runs of one project's tests. */
export interface MetrovaSession {
  readonly root: string;
  readonly carried: CarriedEvidence;
}

let current: MetrovaSession | undefined;

/**
 * Returns the session of a project. A process has one at a time. Nothing of it is stored on the disk: tests are
 * programs, and could leave evidence there that the tests of other projects would believe.
 */
export async function openMetrovaSession(projectRoot: string): Promise<MetrovaSession> {
  const root = await realpath(projectRoot).catch(() => projectRoot); // a confined process can't look there
  if (current?.root === root) return current;
  for (const { evidence } of current?.carried.values() ?? []) evidence.dispose();
  current?.carried.clear();
  return (current = { root, carried: new Map() });
}
