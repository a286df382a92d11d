/*
 * Publishes one revision with the chosen model once the person has filled in a form. The model and
 * its file in that revision are checked before the form opens, and the draft goes out only with an
 * answer. The form keeps its fields in its own state and hands them over at submit. Requests that
 * fail end in a notice, so a caller needn't catch them.
 */
import type { RevisionVersion } from '@zorlen/revisions/channel';
import { useEffect, useRef, useState } from 'preact/hooks';
import { ask, Buttons } from '../dialog/ask.tsx';
import { showNotice } from '../notice/state.ts';
import { reasonOf } from '../reason-of.ts';
import type { Workspace } from '../workspace/workspace.ts';

/** Publishes a revision with the model that is chosen. Nothing goes out before the person has said who may see it. */
export async function publish(workspace: Workspace, revisionId: string): Promise<void> {
  const { history, project } = workspace;
  const { value: entryPath } = workspace.chosenModel;
  if (entryPath === undefined) return showNotice('Choose the model that others are to see first.');
  const model = { entryPath, projectName: project.name };
  try {
    // Neither question needs the other's answer, so both run at once. Only one path is asked for,
    // so an empty list means that the revision lacks the model, as when it was added later.
    const [row, found] = await Promise.all([
      history.rowOf(revisionId),
      history.ask({ type: 'files', revisionId, paths: [entryPath] }),
    ]);
    if (found.length === 0) {
      return showNotice(`There was no ${entryPath} then. Choose another model first.`);
    }
    // If the revision has versions, the first gives the name and the number, and the form doesn't
    // ask for a name.
    const version = row?.versions?.[0];
    const wish = await ask<Wish>((answer) => (
      <PublishForm entryPath={entryPath} version={version} onAnswer={answer} />
    ));
    if (!wish) return;
    const draft = { ...wish, ...model, revisionId, ...(version && { version: version.number }) };
    workspace.openPanel('backup'); // tells how far it is, and shows the link
    // A new id for each call makes publishing the same revision again a request of its own.
    await history.ask({ type: 'publish', requestId: crypto.randomUUID(), draft });
  } catch (error) {
    showNotice(`Nothing was published. ${reasonOf(error)}`);
  }
}

interface Wish {
  readonly name: string;
  readonly description?: string;
  readonly visibility: 'private' | 'public';
}

interface PublishFormProps {
  readonly entryPath: string;
  readonly version: RevisionVersion | undefined;
  readonly onAnswer: (wish: Wish) => void;
}

function PublishForm({ entryPath, version, onAnswer }: PublishFormProps) {
  // A version's name fills this at once, so the button is enabled from the start. Otherwise it
  // stays disabled while the name is empty or blank.
  const [name, setName] = useState(version?.name ?? '');
  const [text, setText] = useState('');
  const [visibility, setVisibility] = useState<Wish['visibility']>('private');
  const form = useRef<HTMLFormElement>(null);
  // Runs once, after the first render. The first match is the name, or the description if a
  // version already has its name.
  useEffect(() => form.current?.querySelector<HTMLElement>('input, textarea')?.focus(), []);
  const choice = (value: Wish['visibility'], words: string) => (
    <label>
      <input
        type="radio"
        name="visibility"
        checked={visibility === value}
        onChange={() => setVisibility(value)}
      />{' '}
      {words}
    </label>
  );
  return (
    <form
      class="publish"
      ref={form}
      method="dialog"
      onSubmit={() => {
        // A description of blanks trims to nothing, and then its key is left out of the wish.
        const description = text.trim();
        onAnswer({ name: name.trim(), visibility, ...(description && { description }) });
      }}
    >
      <h2>{version ? `Publish V${version.number} “${version.name}”` : 'Publish a version'}</h2>
      <p>Others get a link to {entryPath}.</p>
      {!version && (
        <label>
          What is this version called?
          <input
            type="text"
            value={name}
            onInput={({ currentTarget }) => setName(currentTarget.value)}
          />
        </label>
      )}
      <label>
        What should others know about it?
        <textarea
          rows={3}
          value={text}
          onInput={({ currentTarget }) => setText(currentTarget.value)}
        />
      </label>
      <fieldset>
        <legend>Who may see it?</legend>
        {choice('private', 'Private')}
        {choice('public', 'Public')}
      </fieldset>
      <Buttons action="Publish" disabled={!name.trim()} />
    </form>
  );
}
