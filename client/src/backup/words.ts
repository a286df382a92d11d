import type {
  RemoteFacet,
  RemoteProposal,
  RewrittenBranch,
  SyncFacet,
} from '@zorlen/revisions/channel';

export interface BackupWords {
  readonly short: string;
  readonly long: string;
  readonly isProblem: boolean;
}

const times = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });

/** What went wrong on the way to the backup, and may go wrong again. */
const failures: ReadonlySet<SyncFacet['reason']> = new Set([
  'offline',
  'signIn',
  'access',
  'missing',
  'storage',
]);

/** Tells what one side lacks of what both had. */
export function wordsOfRewrite(
  { branch, missing, revisions }: RewrittenBranch,
  isOnlyBranch = true,
): string {
  const isOne = revisions === 1;
  const saves = isOne ? '1 save' : `${revisions} saves`;
  const place = isOnlyBranch ? '' : ` of ${branch}`;
  return missing === 'here'
    ? `${saves}${place} ${isOne ? 'was' : 'were'} taken out on this computer. The backup still has ${isOne ? 'it' : 'them'}.`
    : `The backup no longer has the last ${saves}${place}. Somebody took that out, or the host was put back to an older copy.`;
}

/** How far the backup is. */
export function wordsOf({
  state,
  error = '',
  reason,
  pendingCount,
  owedSince,
  pullPhase,
  chats,
  rewritten,
}: SyncFacet): BackupWords {
  const since = owedSince === undefined ? '' : ` since ${times.format(owedSince)}`;
  const waiting = pendingCount > 0 ? ` Something waits to be backed up${since}.` : '';
  // Where the host refuses something, that doesn't help.
  const isToldOrVain = reason === 'access' || /\b(?:try|tries) again/i.test(error);
  const again = isToldOrVain ? '' : ' Qiv tries again by itself.';
  const failed = `${error}${waiting}${again}`;
  if (rewritten && reason === 'rewritten') {
    return { short: 'Not backed up', long: wordsOfRewrite(rewritten), isProblem: true };
  }
  switch (state) {
    case 'noRemote':
      return { short: '', long: '', isProblem: false };
    case 'checking':
    case 'pending': {
      // A host that doesn't answer takes minutes each time. Once the person wants it tried, there is no error.
      if (failures.has(reason)) return { short: 'Not backed up', long: failed, isProblem: true };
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
      if (reason === 'largeFiles') {
        const long = `${error} Everything else is backed up.`;
        return { short: 'Not all backed up', long, isProblem: true };
      }
      return { short: 'Not backed up', long: failed, isProblem: reason !== 'busy' };
    }
    case 'conflicted':
    case 'failed':
      return { short: 'Not backed up', long: `${error}${waiting}`, isProblem: true };
  }
}

/** The folder, or the address of the repository. Anything may stand in a project's settings, also what is no address. */
export function addressOf({ url = '' }: { readonly url?: string | undefined }): string {
  const folder = URL.parse(url);
  if (folder?.protocol !== 'file:' || folder.host !== '') return url;
  try {
    return decodeURIComponent(folder.pathname);
  } catch {
    return url;
  }
}

/** What people call a place: "github.com", or the folder's own name. */
export function shortNameOf(url: string): string {
  const isUrl = /^[a-z][a-z\d+.-]*:\/\//i.test(url);
  if (isUrl && url.includes('\\')) return url; // programs differ in which host that means
  const host = isUrl ? URL.parse(url)?.host : /^(?:[^/\\:]*@)?([^/\\:@]{2,}):/.exec(url)?.[1];
  return host || (/([^/\\]+)[/\\]*$/.exec(addressOf({ url }))?.[1] ?? url);
}

/** Whether a Git host at this address can ask for a name and a password. */
export function takesPassword(url: string): boolean {
  return /^https?:\/\//i.test(url);
}

/** Whether others could read what goes there. */
export function isReadOnTheWay(url: string): boolean {
  const address = URL.parse(url);
  const isHere = /^(?:localhost|127\.[\d.]+|\[::1\])$/.test(address?.hostname ?? '');
  return address?.protocol === 'http:' && !isHere;
}

/** Asks whether the place that a folder names is the person's own. */
export function questionAbout({ kind, url, provider, fetchOnly }: RemoteProposal): string {
  const place = kind === 'qiv' ? 'Qiv’s cloud' : shortNameOf(url);
  if (fetchOnly) return `Follow ${place}?`;
  return provider === 'github' ? `Publish at ${place}?` : `Back up to ${place}?`;
}

/** Where the project is kept. */
export function placeOf({ kind, url, provider, fetchOnly }: RemoteFacet): string {
  if (kind === 'qiv') return 'Kept in Qiv’s cloud';
  const place = addressOf({ url });
  if (fetchOnly) return `Follows ${place}`;
  return provider === 'github' ? `Published at ${place}` : `Kept in ${place}`;
}
