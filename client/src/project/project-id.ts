import { randomUuid } from '@zorlen/core';
import {
  createProjectIdentityActor,
  formatProjectIdentity,
  parseProjectIdentityBytes,
  projectIdentityPath as path,
} from '@zorlen/project';
import type { Project } from './project.ts';

/** Gives the id that stands in the project's folder, and first writes one there if there is none. */
export async function keepProjectId({ root, files: connection }: Project): Promise<string> {
  const files = await connection;
  const readIdentity = async () =>
    (await files.exists(path)) ? parseProjectIdentityBytes(await files.readFile(path)) : undefined;
  const lookup = createProjectIdentityActor(
    { mode: 'ensure', locationKey: root },
    {
      readIdentity,
      mintIdentity: async () => randomUuid(),
      initializeIdentity: async (_, record) => {
        const preconditions = [{ path, expected: null }];
        await files.writeFileChecked({ path, data: formatProjectIdentity(record), preconditions });
        return readIdentity(); // another program may have been quicker
      },
    },
  );
  const identity = await lookup.settled;
  // What nobody can read or write there mustn't keep the person from working.
  return identity.status === 'resolved' ? identity.projectId : randomUuid();
}
