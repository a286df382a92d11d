import type { UpdateOffer } from '../status.ts';

/** Where releases come from, or why none do. */
export type UpdateSource =
  | { readonly kind: 'disabled'; readonly reason: string }
  /** An HTTPS address without a slash at its end. */
  | { readonly kind: 'origin'; readonly origin: string };

/** The environment's word comes before the maker's server, where this copy knows one. */
export function updateSource(
  environment: Readonly<Record<string, string | undefined>>,
  makerOrigin: string | undefined,
): UpdateSource {
  const {
    QIV_DESKTOP_UPDATES: updates,
    QIV_DESKTOP_UPDATE_FEED: mirror,
    QIV_ACQUISITION: acquisition,
  } = environment;
  if (updates === 'off') {
    return disabled('Automatic updates are turned off by QIV_DESKTOP_UPDATES=off.');
  }
  if (mirror) {
    const origin = originOf(mirror);
    if (origin !== undefined) return { kind: 'origin', origin };
    return disabled(
      'Automatic updates are off: QIV_DESKTOP_UPDATE_FEED must be an https:// URL without credentials, query or fragment.',
    );
  }
  if (acquisition === 'locked') {
    return disabled(
      'Automatic updates are off under the locked managed profile. Set QIV_DESKTOP_UPDATE_FEED to a mirror to enable them.',
    );
  }
  const origin = makerOrigin && originOf(makerOrigin);
  if (origin) return { kind: 'origin', origin };
  return disabled('Automatic updates are off: this copy of Qiv knows no server with releases.');
}

function disabled(reason: string): UpdateSource {
  return { kind: 'disabled', reason };
}

function originOf(text: string): string | undefined {
  const url = URL.parse(text);
  // An empty query or fragment isn't told apart by the parsed address.
  if (url?.protocol !== 'https:' || url.username || url.password || /[?#]/.test(text)) {
    return undefined;
  }
  return url.href.replace(/\/+$/, '');
}

/** Where the files of a release lie. */
export function releaseBaseUrl(tag: string, origin: string): string {
  return `${origin}/releases/${encodeURIComponent(tag)}`;
}

/** The page that tells of a release, where the maker's page with all of them is known. */
export function releasePageOf(
  tag: string,
  releasesPage: string | undefined,
): Pick<UpdateOffer, 'releasePage'> {
  return releasesPage ? { releasePage: `${releasesPage}/tag/${encodeURIComponent(tag)}` } : {};
}
