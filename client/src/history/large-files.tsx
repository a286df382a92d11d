import type { LargeFilesFacet } from '@zorlen/revisions/channel';
import type { Workspace } from '../workspace/workspace.ts';

/** Tells in the window's bar how far the large files are that this copy of the project came without. */
export function LargeFiles({ workspace }: { readonly workspace: Workspace }) {
  const { history } = workspace;
  const facet = history.status.value?.largeFiles;
  if (!facet) return null;
  const { short, long } = wordsOf(facet);
  return (
    <>
      <output id="large-files" title={long}>
        {short}
      </output>
      {facet.state === 'failed' && (
        <button type="button" onClick={() => void history.ask({ type: 'fetchLargeFiles' })}>
          Try again
        </button>
      )}
    </>
  );
}

function wordsOf({ state, files, arrivedBytes, totalBytes, error = '' }: LargeFilesFacet): {
  readonly short: string;
  readonly long: string;
} {
  const count = files === 1 ? '1 large file' : `${files} large files`;
  if (state === 'failed') {
    return { short: `${count} missing`, long: `${error} Qiv tries again in a while.` };
  }
  const inMegabytes = (bytes: number) => (bytes / 1e6).toFixed(1);
  return {
    short: `${count} to come`,
    long: `${inMegabytes(arrivedBytes)} of ${inMegabytes(totalBytes)} MB are here. You can work meanwhile.`,
  };
}
