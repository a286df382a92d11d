/*
 * Wires three parts in the order they need one another: the cloud service gives the sign-in its
 * authorization, the sign-in gives the Git port its own, and the port is wrapped last for failure
 * reports. Callers get all three, but the port only in its wrapped form.
 */
import { createCloudService } from '../cloud/service.ts';
import { createNativeGitRevisionPort } from '../git/port.ts';
import { withFailureReports } from './engine-failures.ts';
import { assertReady } from './readiness.ts';
import type { ProjectRevisionsOptions } from './service.ts';
import { createSignIn } from './sign-in.ts';

export interface OpenRepositoryOptions extends Pick<
  ProjectRevisionsOptions,
  | 'cloudAccount'
  | 'decisions'
  | 'engineFailed'
  | 'passwords'
  | 'projectId'
  | 'relayFolder'
  | 'workspaceRoot'
> {
  /** Where branches get their folders. */
  readonly checkoutsDirectory: string;
}

/** The project's repository, and who signs in where it talks to others. */
export function openRepository({
  workspaceRoot,
  projectId,
  checkoutsDirectory,
  decisions,
  relayFolder,
  passwords,
  cloudAccount = () => undefined,
  engineFailed = () => {},
}: OpenRepositoryOptions) {
  const cloud = createCloudService(cloudAccount);
  const signIn = createSignIn(passwords, cloud.authorizationFor);
  const git = createNativeGitRevisionPort({
    repositoryPath: workspaceRoot,
    checkouts: { projectId, directory: checkoutsDirectory },
    authorizationFor: signIn.authorizationFor,
    decisions,
    relayFolder,
  });
  // The check for the folder and for Git is passed as a function, so when it runs is up to the
  // wrapper.
  const port = withFailureReports(git, engineFailed, () => assertReady(workspaceRoot));
  return { port, cloud, signIn };
}
