import type { HostHandOff } from '@zorlen/page-channels';

/** What a link of the application's own scheme asks for. */
export type DeepLink =
  | { readonly kind: 'machine' | 'invitation' | 'share' | 'import'; readonly route: string }
  | { readonly kind: 'auth-callback'; readonly oneTimeToken: string; readonly state: string }
  | ({ readonly kind: 'host' } & HostHandOff);

/** The scheme that the installed application is registered for. */
export const deepLinkScheme = 'qiv:';

const MAX_LINK_CHARACTERS = 4096;
const MAX_NAME_CHARACTERS = 256;

const identifierPattern = /^[A-Za-z0-9_-]{1,128}$/;
const secretPattern = /^[A-Za-z0-9._~-]{8,512}$/; // one-time tokens, codes and the state of a sign-in
const loopbackPattern = /^(?:127\.0\.0\.1|localhost):\d{1,5}$/; // what the pages may reach

/** Reads a link that anybody may have written. Gives nothing for all that isn't exactly one of ours. */
export function parseDeepLink(value: string, scheme = deepLinkScheme): DeepLink | undefined {
  // The parser would drop line breaks and tabs, and find segments that nobody checked.
  if (value.length > MAX_LINK_CHARACTERS || /[\t\n\r]/.test(value)) return undefined;
  const url = URL.parse(value);
  if (url?.protocol !== scheme || url.username || url.password || url.port) return undefined;
  const [root, ...segments] = url.pathname.split('/');
  if (root !== '') return undefined;
  const { hash, searchParams: query } = url;
  switch (url.hostname) {
    case 'machines':
      return /[?#]/.test(value) || dotSegment.test(value) ? undefined : machineRoute(segments);
    case 'invitations':
      return url.search || hash ? undefined : invitationRoute(segments);
    case 's':
      return url.search ? undefined : shareRoute(segments, hash);
    case 'i':
      return url.search || hash ? undefined : importRoute(segments);
    case 'auth':
      return hash ? undefined : authCallback(segments, query);
    case 'host':
      return hash ? undefined : hostHandOff(url.pathname.slice(1), query);
    default:
      return undefined;
  }
}

/** The parser resolves these, so that they have to be looked for in the text. */
const dotSegment = /(?:^|\/)(?:\.|%2e){1,2}(?:\/|$)/i;

function machineRoute(segments: readonly string[]): DeepLink | undefined {
  if (segments.length === 0 || (segments.length === 1 && segments[0] === '')) {
    return { kind: 'machine', route: '/machines' };
  }
  const names = segments.map(decodeName);
  if (names.length !== 2 || names.includes(undefined)) return undefined;
  return {
    kind: 'machine',
    route: `/machines/${names.map((name) => encodeURIComponent(name!)).join('/')}`,
  };
}

function decodeName(segment: string): string | undefined {
  let name: string;
  try {
    name = decodeURIComponent(segment);
  } catch {
    return undefined;
  }
  const isName =
    name !== '' &&
    name.length <= MAX_NAME_CHARACTERS &&
    name.isWellFormed() &&
    name !== '.' &&
    name !== '..' &&
    !/[/\\\0-\x1f\x7f]/.test(name);
  return isName ? name : undefined;
}

function invitationRoute([id = '', ...others]: readonly string[]): DeepLink | undefined {
  const isOurs = others.length === 0 && identifierPattern.test(id);
  return isOurs ? { kind: 'invitation', route: `/invitations/${id}` } : undefined;
}

function importRoute(segments: readonly string[]): DeepLink | undefined {
  const isOurs = segments.length > 0 && segments.every((id) => identifierPattern.test(id));
  return isOurs ? { kind: 'import', route: `/import/${segments.join('/')}` } : undefined;
}

/** The fragment holds what only the page may know. */
function shareRoute(
  [id = '', ...others]: readonly string[],
  fragment: string,
): DeepLink | undefined {
  const isOurs = others.length === 0 && identifierPattern.test(id);
  return isOurs ? { kind: 'share', route: `/s/${id}${fragment}` } : undefined;
}

function authCallback(segments: readonly string[], query: URLSearchParams): DeepLink | undefined {
  const oneTimeToken = query.get('ott') ?? '';
  const state = query.get('state') ?? '';
  const isOurs =
    segments.length === 1 &&
    segments[0] === 'callback' &&
    query.size === 2 &&
    secretPattern.test(oneTimeToken) &&
    secretPattern.test(state);
  return isOurs ? { kind: 'auth-callback', oneTimeToken, state } : undefined;
}

function hostHandOff(address: string, query: URLSearchParams): DeepLink | undefined {
  const code = query.get('code') ?? '';
  const isOurs = loopbackPattern.test(address) && query.size === 1 && secretPattern.test(code);
  return isOurs ? { kind: 'host', origin: `http://${address}`, code } : undefined;
}
