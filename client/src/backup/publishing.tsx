import type { PublishFacet } from '@zorlen/revisions/channel';
import { askForText } from '../dialog/ask.tsx';
import type { Workspace } from '../workspace/workspace.ts';

const doing: Partial<Record<PublishFacet['phase'], string>> = {
  reading: 'Naming the version …',
  backingUp: 'Backing up the version …',
  publishing: 'Making the link …',
};

export interface PublishingProps {
  readonly workspace: Workspace;
  readonly publish: PublishFacet;
}

/** Gives others a link to a version. */
export function Publishing({ workspace, publish }: PublishingProps) {
  const { history, project } = workspace;
  const { value: entryPath } = workspace.chosenModel;
  const { phase, shareUrl, error } = publish;
  const begin = async () => {
    const name = await askForText({ title: 'What is this version called?', action: 'Publish' });
    if (name === undefined || entryPath === undefined) return;
    const draft = { name, projectName: project.name, entryPath };
    await history.ask({ type: 'publish', requestId: crypto.randomUUID(), draft });
  };
  return (
    <section class="publishing">
      <h2>{doing[phase] ?? 'Publish a version'}</h2>
      <p>Whoever has the link sees the model as it was saved last.</p>
      {error !== undefined && (
        <p class="problem" role="alert">
          {error}
        </p>
      )}
      {shareUrl !== undefined && (
        <p class="link">
          <a href={shareUrl} target="_blank" rel="noreferrer">
            {shareUrl}
          </a>
        </p>
      )}
      <button
        type="button"
        disabled={doing[phase] !== undefined || entryPath === undefined}
        onClick={() => void begin()}
      >
        Publish …
      </button>
    </section>
  );
}
