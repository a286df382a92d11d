/*
 * Shows what the project's status says about ignored files and sends the person's decision back
 * through `history.ask`. There are two lists: files that stay out and can be saved after all, and
 * files that are in the history and can be left out or kept. Each shows its first `MAX_ROWS`
 * paths, and `Further` counts the others. Without such files in the status nothing is shown.
 */
import type { IgnoredFilesStatus, SaveAnswer } from '@zorlen/revisions/channel';
import { showNotice } from '../notice/state.ts';
import type { ProjectHistory } from '../project/project-history.ts';

/** Rows beyond these would hide the history. */
const MAX_ROWS = 5;

/** Tells of ignored files that stay out of the history or are in it, where only the person can say what is right. */
export function IgnoredFiles({ history }: { readonly history: ProjectHistory }) {
  const { ignoredFiles } = history.status.value ?? {};
  if (!ignoredFiles) return null;
  const { staying, saved } = ignoredFiles;
  // Speaks up only when the request failed or has to wait. Any other answer passes without a
  // notice.
  const decide = async (answer: Promise<SaveAnswer>) => {
    const { status } = await answer;
    if (status === 'failed' || status === 'waiting') showNotice('Saving waits a moment.');
  };
  // Without a path the message has no `paths` at all, which is how the buttons for all files ask.
  // With one, the decision is for that file alone.
  const stay = (isWanted: boolean, path?: string) =>
    void decide(
      history.ask({
        type: 'decideIgnored',
        stay: isWanted,
        ...(path !== undefined && { paths: [path] }),
      }),
    );
  return (
    <>
      {staying.paths.slice(0, MAX_ROWS).map((path) => (
        <p class="hint" key={path}>
          <code>{path}</code> stays out, as before.{' '}
          <button
            type="button"
            onClick={() => void decide(history.ask({ type: 'saveIgnored', paths: [path] }))}
          >
            Save it too
          </button>
        </p>
      ))}
      <Further files={staying} words="stay out, too." />
      {saved.paths.slice(0, MAX_ROWS).map((path) => (
        <p class="hint" key={path}>
          <code>{path}</code> is in the history already. Leave it out from now on?{' '}
          <button type="button" onClick={() => stay(false, path)}>
            Leave it out
          </button>{' '}
          <button type="button" onClick={() => stay(true, path)}>
            Go on saving it
          </button>
        </p>
      ))}
      <Further files={saved} words="are ignored and in the history, too." />
      {saved.count > 1 && (
        <p class="hint">
          All {saved.count} files:{' '}
          <button type="button" onClick={() => stay(false)}>
            Leave them out
          </button>{' '}
          <button type="button" onClick={() => stay(true)}>
            Go on saving them
          </button>
        </p>
      )}
    </>
  );
}

function Further({
  files: { count },
  words,
}: {
  readonly files: IgnoredFilesStatus['staying'];
  readonly words: string;
}) {
  // The count comes with the status and isn't taken from the rows shown: of 8 files 5 have a row,
  // and this says “3 more”.
  return count > MAX_ROWS ? (
    <p class="hint">
      {count - MAX_ROWS} more {words}
    </p>
  ) : null;
}
