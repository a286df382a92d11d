import { useEffect } from 'preact/hooks';
import { account } from '../account/state.ts';
import { withdrawBackupNotice } from '../project/history-notices.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { questionAbout, wordsOf } from './words.ts';

/** Tells in the window's bar whether the project is backed up, once it has a backup or its folder names one. */
export function BackupState({ workspace }: { readonly workspace: Workspace }) {
  const { value: status } = workspace.history.status;
  const { phase } = account.value;
  useEffect(() => {
    const isWaiting = status?.remote.kind === 'qiv' && status.sync.reason === 'signIn';
    // Otherwise it would be tried again minutes later.
    if (phase === 'signed-in' && isWaiting) void workspace.history.ask({ type: 'retryRemote' });
  }, [phase]);
  const isFailing = status !== undefined && wordsOf(status.sync).isProblem;
  useEffect(() => {
    if (isFailing) withdrawBackupNotice();
  }, [isFailing]);
  if (!status) return null;
  const { proposed } = status.remote;
  const { short, long, isProblem } = proposed
    ? { short: questionAbout(proposed), long: notConnectedHere, isProblem: false }
    : wordsOf(status.sync);
  if (short === '') return null;
  return (
    <button
      id="backup-state"
      type="button"
      class={isProblem ? 'problem' : undefined}
      title={long}
      onClick={() => workspace.openPanel('backup')}
    >
      {short}
    </button>
  );
}

const notConnectedHere = 'This folder names a backup, but nothing goes there yet.';
