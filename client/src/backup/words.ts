import type { RemoteFacet, SyncFacet } from '@zorlen/revisions/channel';

export interface BackupWords {
  readonly short: string;
  readonly long: string;
  readonly isProblem: boolean;
}

const times = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });

/** How far the backup is. */
export function wordsOf({
  state,
  error,
  pendingCount,
  owedSince,
  pullPhase,
  chats,
}: SyncFacet): BackupWords {
  const since = owedSince === undefined ? '' : ` since ${times.format(owedSince)}`;
  const waiting = pendingCount > 0 ? ` Something waits to be backed up${since}.` : '';
  switch (state) {
    case 'noRemote':
      return { short: '', long: '', isProblem: false };
    case 'checking':
    case 'pending': {
      const isComing = pullPhase !== 'idle';
      const long = isComing ? 'Changes of other devices are looked for.' : 'Backing up …';
      return { short: 'Backing up …', long, isProblem: false };
    }
    case 'backedUp': {
      const all = chats === 'failed' ? 'Everything but some chats' : 'Everything';
      return { short: 'Backed up', long: `${all} is backed up.`, isProblem: false };
    }
    case 'manual':
      return { short: '', long: 'Nothing goes there by itself.', isProblem: false };
    case 'queued': {
      const held = 'Changes of another device wait until nobody writes these files.';
      const long = `${error ?? held}${waiting} Qiv tries again by itself.`;
      return { short: 'Not backed up', long, isProblem: error !== undefined };
    }
    case 'conflicted':
    case 'failed':
      return { short: 'Not backed up', long: `${error}${waiting}`, isProblem: true };
  }
}

/** The folder, or the address of the repository. */
export function addressOf({ url = '' }: { readonly url?: string | undefined }): string {
  return url.startsWith('file:') ? decodeURIComponent(new URL(url).pathname) : url;
}

/** Where the project is kept. */
export function placeOf({ kind, url, provider, fetchOnly }: RemoteFacet): string {
  if (kind === 'qiv') return 'Kept in Qiv’s cloud';
  const place = addressOf({ url });
  if (fetchOnly) return `Follows ${place}`;
  return provider === 'github' ? `Published at ${place}` : `Kept in ${place}`;
}
