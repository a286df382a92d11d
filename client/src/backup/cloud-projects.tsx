/*
 * Offers the cloud's projects as buttons in the backup panel. An effect asks the history service
 * for the list, and the answer becomes either the projects or a problem in words, which takes the
 * list's place. A click only hands the project to `choose`; the caller connects it.
 */
import type { CloudProject } from '@zorlen/revisions/channel';
import { useEffect, useState } from 'preact/hooks';
import { SignInButton } from '../account/sign-in.tsx';
import { account } from '../account/state.ts';
import { reasonOf } from '../reason-of.ts';
import type { Workspace } from '../workspace/workspace.ts';

export interface CloudProjectsProps {
  readonly workspace: Workspace;
  readonly isBusy: boolean;
  readonly choose: (project: CloudProject) => void;
}

/** The person's projects of other devices, as long as this folder has nothing that they would replace. */
export function CloudProjects({ workspace, isBusy, choose }: CloudProjectsProps) {
  const [projects, setProjects] = useState<readonly CloudProject[]>([]);
  const [problem, setProblem] = useState<string>();
  const head = workspace.history.status.value?.headRevisionId;
  const { phase } = account.value;
  // A new head revision or another sign-in phase can change the answer, so both ask again, and a
  // list that was refused comes after the sign-in without a click.
  useEffect(() => {
    const read = async () => {
      try {
        setProjects(await workspace.history.ask({ type: 'cloudProjects' }));
        setProblem(undefined);
      } catch (error) {
        setProblem(reasonOf(error));
      }
    };
    void read();
  }, [workspace, head, phase]);
  if (problem !== undefined) {
    return (
      <div class="from-cloud">
        <p>{problem}</p>
        {phase !== 'signed-in' && <SignInButton />}
      </div>
    );
  }
  // Also covers the time before the first answer.
  if (projects.length === 0) return null;
  return (
    <div class="from-cloud">
      <h2>Go on with a project from Qiv’s cloud</h2>
      <div class="places">
        {projects.map((project) => (
          <button key={project.id} type="button" disabled={isBusy} onClick={() => choose(project)}>
            {project.name}
          </button>
        ))}
      </div>
    </div>
  );
}
