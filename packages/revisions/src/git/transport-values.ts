// What may reach a Git command that talks to a remote.

import { unescape } from 'node:querystring'; // which takes malformed texts too
import { RevisionPortError } from '../contract/errors.ts';
import type { RemoteAddress } from '../contract/port.ts';

/** Refs below these are this computer's own: copies of remotes, and what other refs have replaced. */
const managedRefPrefixes = [
  'refs/remotes',
  'refs/qiv/remotes',
  'refs/qiv/replaced',
  'refs/stash',
  'refs/worktree',
  'refs/bisect',
  'refs/rewritten',
];

export function isHostLocalRef(name: string): boolean {
  return managedRefPrefixes.some((prefix) => name === prefix || name.startsWith(`${prefix}/`));
}

/** Git would take the value for an option, or read more than one out of it. */
export function assertTransportValue(value: string, label: 'remote' | 'url' | 'ref'): void {
  // eslint-disable-next-line no-control-regex
  if (value === '' || value.startsWith('-') || /[\u0000-\u001f\u007f]/.test(value)) {
    const message = `That can’t be the ${nameOf[label]} of a repository: ${JSON.stringify(value)}`;
    throw new RevisionPortError('INVALID_TRANSPORT', message);
  }
  if (label === 'remote' && !/^[\w.][\w.-]*$/.test(value)) {
    const message = `A remote can’t be called ${JSON.stringify(value)}.`;
    throw new RevisionPortError('INVALID_TRANSPORT', message);
  }
  if (label === 'ref' && (!value.startsWith('refs/') || /[*:^~?[\\ ]|\.\./.test(value))) {
    throw new RevisionPortError('INVALID_TRANSPORT', `${JSON.stringify(value)} is no ref.`);
  }
  if (label === 'ref' && isHostLocalRef(value)) {
    const message = `${value} names a ref that never leaves this host.`;
    throw new RevisionPortError('INVALID_TRANSPORT', message);
  }
}

const nameOf = { remote: 'remote name', url: 'address', ref: 'ref' } as const;

/** What people call a remote: "github.com", or its folder. */
export function hostOf({ name, url }: RemoteAddress): string {
  const address = URL.parse(url);
  if (address?.protocol === 'file:') return unescape(address.pathname);
  const host = address?.host || /^[^/@]+@([^:/]+):/.exec(url)?.[1];
  return host || name;
}

/** Where the copy of a remote's ref is kept. Git knows those of branches, and shows them to the person. */
export function remoteTrackingRef(remote: string, ref: string): string {
  const branch = /^refs\/heads\/(.+)$/.exec(ref)?.[1];
  return branch === undefined
    ? `refs/qiv/remotes/${remote}/${ref.slice('refs/'.length)}`
    : `refs/remotes/${remote}/${branch}`;
}
