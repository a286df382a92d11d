/*
 * Turns what the history's status says about large files into words and requests. `LargeFiles`
 * shows the state of files that are kept outside the history, with a button where the person can
 * start the fetching. `LargeFilesOffer` is about files inside the history and asks to move them
 * out. Both read the status while rendering and show nothing when it has nothing for them.
 */
import type { LargeFilesFacet } from '@zorlen/revisions/channel';
import { addressOf, shortNameOf } from '../backup/words.ts';
import { showNotice } from '../notice/state.ts';
import type { Workspace } from '../workspace/workspace.ts';

/** Tells in the window's bar how far the large files are that this copy of the project came without. */
export function LargeFiles({ workspace }: { readonly workspace: Workspace }) {
  const { history } = workspace;
  const facet = history.status.value?.largeFiles;
  if (!facet) return null;
  // “Fetch” and “Try again” below send the same request with the address from the status. The
  // other states get no button.
  const { short, long } = wordsOf(facet);
  return (
    <>
      <output id="large-files" title={long}>
        {short}
      </output>
      {(facet.state === 'elsewhere' || facet.state === 'failed') && (
        <button
          type="button"
          onClick={() => void history.ask({ type: 'fetchLargeFiles', from: facet.url })}
        >
          {facet.state === 'elsewhere' ? 'Fetch' : 'Try again'}
        </button>
      )}
    </>
  );
}

/** Offers to move files out of the history that the project wants beside it. */
export function LargeFilesOffer({ workspace }: { readonly workspace: Workspace }) {
  const { history } = workspace;
  const count = history.status.value?.largeFilesInHistory ?? 0;
  if (count === 0) return null;
  const move = async () => {
    const answer = await history.ask({ type: 'adoptLargeFiles' });
    // The two answers that leave the files where they are get a notice. After any other answer
    // nothing is said here.
    if (answer.status === 'failed') showNotice(`The files were not moved. ${answer.reason}`);
    if (answer.status === 'waiting') showNotice('The files can be moved once nobody writes them.');
  };
  return (
    <p class="hint" id="large-files-offer">
      {count === 1 ? 'A large file lies' : `${count} large files lie`} in the history itself, where
      each change makes every copy of the project larger. From the next save on, Git LFS can keep{' '}
      {count === 1 ? 'it' : 'them'} beside the history.{' '}
      <button type="button" onClick={() => void move()}>
        Save so now
      </button>
    </p>
  );
}

/**
 * Three states return words of their own, and any other one falls through to the progress at the
 * end.
 */
function wordsOf(facet: LargeFilesFacet): { readonly short: string; readonly long: string } {
  const { state, files, path = '', arrivedBytes, totalBytes, error = '', url = '' } = facet;
  const count = files === 1 ? '1 large file' : `${files} large files`;
  if (state === 'unsent') {
    // A single file is named by its path, several by their count and one example: “a.stl reaches
    // nobody else …” but “3 large files, such as a.stl, reach nobody else …”.
    const names = files === 1 ? path : `${count}, such as ${path},`;
    const verb = files === 1 ? 'reaches' : 'reach';
    const long = `${names} ${verb} nobody else without Git LFS. Install it (git-lfs.com), start Qiv again, and run “git lfs push --all origin”.`;
    return { short: `${count} only here`, long };
  }
  if (state === 'elsewhere') {
    const short = `${count} ${files === 1 ? 'is' : 'are'} at ${shortNameOf(url)}`;
    return { short, long: `Nothing is fetched from ${addressOf({ url })} until you want that.` };
  }
  if (state === 'failed') {
    return { short: `${count} missing`, long: `${error} Qiv tries again in a while.` };
  }
  // A megabyte is a million bytes here, with one decimal: 2,500,000 bytes become “2.5”.
  const inMegabytes = (bytes: number) => (bytes / 1e6).toFixed(1);
  return {
    short: `${count} to come`,
    long: `${inMegabytes(arrivedBytes)} of ${inMegabytes(totalBytes)} MB are here. You can work meanwhile.`,
  };
}
