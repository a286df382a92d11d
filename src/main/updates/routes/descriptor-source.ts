/*
 * Builds the addresses of release descriptions and fetches one as JSON. Time, origin and size are
 * bounded before anything is parsed, but the result is `unknown`: callers have to validate its
 * contents.
 */
import { ArchiveError, readBoundedStream } from '@zorlen/verified-download';
import { desktopArtifactName } from '../identity/artifacts.ts';
import type { DesktopInstallation } from '../identity/installation.ts';
import { releaseBaseUrl } from '../identity/source.ts';

const TIMEOUT_MILLISECONDS = 30_000;
const MAX_DOCUMENT_BYTES = 32_768;

/** Where the maker describes the latest release for copies of this kind. */
export function latestDescriptorUrl(
  origin: string,
  { channel, route, arch }: DesktopInstallation,
): string {
  return `${origin}/latest/${channel}/${route}-${arch}.json`;
}

/** Where the maker describes the release that is installed. */
export function installedDescriptorUrl(
  origin: string,
  { tag, channel, version }: DesktopInstallation,
): string {
  const name = desktopArtifactName({ kind: 'linux-appimage', channel, version, arch: 'x64' });
  return `${releaseBaseUrl(tag, origin)}/${name}.json`;
}

/** Reads a small JSON document from exactly this address. */
export async function fetchUpdateDescriptor(url: string): Promise<unknown> {
  // One signal covers the headers and the body, so a body that trickles in is cut off too.
  const signal = AbortSignal.timeout(TIMEOUT_MILLISECONDS);
  const response = await fetch(url, { redirect: 'manual', credentials: 'omit', signal });
  // With manual redirects a 302 arrives as a response that isn't ok, and its unread body is
  // cancelled.
  if (!response.ok || response.url !== url) {
    await response.body?.cancel();
    throw new Error('Update descriptor request or redirect was refused');
  }
  if (!response.body) throw new Error('Update descriptor has no body');
  let bytes: Uint8Array;
  try {
    bytes = await readBoundedStream(response.body, MAX_DOCUMENT_BYTES);
  } catch (cause) {
    // Other failures, such as the timeout, pass through unchanged.
    if (!(cause instanceof ArchiveError)) throw cause;
    throw new Error('Update descriptor exceeds the metadata limit', { cause });
  }
  // Invalid UTF-8 throws here instead of turning into replacement characters.
  return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
}
