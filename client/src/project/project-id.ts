import { randomUuid } from '@zorlen/core';
import {
  createProjectIdentityActor,
  formatProjectIdentity,
  parseProjectIdentityBytes,
  projectIdentityPath as path,
} from '@zorlen/project';
import type { Project } from './project.ts';

/**
 * Gives the id that stands in the project's folder, and first writes one there if there is none. Where that can't be done,
 * the folder keeps the id that it had last: connections that tell different ids end each other's services.
 */
export async function keepProjectId(project: Project): Promise<string> {
  const identity = await readOrWriteIdentity(project);
  const key = `qiv.project-id:${project.root}`; // all windows share it
  const projectId =
    identity.status === 'resolved'
      ? identity.projectId
      : (localStorage.getItem(key) ?? randomUuid());
  localStorage.setItem(key, projectId);
  return projectId;
}

async function readOrWriteIdentity({ root, files: connection }: Project) {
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
  return lookup.settled;
}
