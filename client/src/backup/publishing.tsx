/*
 * Shows how far publishing is and starts it for the revision that was saved last. Phase, error and
 * link come from the history status; the button only opens the form, and later changes of the
 * status bring this view up to date.
 */
import type { PublishFacet } from '@zorlen/revisions/channel';
import { SignInButton } from '../account/sign-in.tsx';
import { account } from '../account/state.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { publish as publishRevision } from './publish.tsx';

/**
 * The phases in which work is under way. One without an entry counts as idle: the heading falls
 * back and the button is no longer held back, so a new working phase needs its words here.
 */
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
  const { headRevisionId } = workspace.history.status.value ?? {};
  const { value: entryPath } = workspace.chosenModel;
  const { phase, shareUrl, error } = publish;
  // The button is disabled without a head revision, which is why the click may take it as present.
  return (
    <section class="publishing">
      <h2>{doing[phase] ?? 'Publish a version'}</h2>
      <p>It gets a link, which shows the model as it was saved last.</p>
      {error !== undefined && (
        <p class="problem" role="alert">
          {error}
        </p>
      )}
      {error !== undefined && account.value.phase !== 'signed-in' && <SignInButton />}
      {shareUrl !== undefined && (
        <p class="link">
          <a href={shareUrl} target="_blank" rel="noreferrer">
            {shareUrl}
          </a>
        </p>
      )}
      <button
        type="button"
        disabled={doing[phase] !== undefined || entryPath === undefined || !headRevisionId}
        onClick={() => void publishRevision(workspace, headRevisionId!)}
      >
        Publish …
      </button>
    </section>
  );
}
