/*
 * Turns an untyped update feed into an offer, or into nothing when the running version is current.
 * The feed's own claims are checked against each other and against the target before versions are
 * compared, so a contradictory feed throws even when it holds nothing newer.
 */
import { z } from 'zod';
import type { UpdateOffer } from '../status.ts';
import { desktopArchiveName } from './artifacts.ts';
import { desktopReleaseIdentity, isNewerVersion } from './release.ts';
import type { ReleaseChannel } from './release.ts';
import { releaseBaseUrl, releasePageOf } from './source.ts';

export interface UpdateTarget {
  readonly channel: ReleaseChannel;
  readonly platform: string;
  readonly arch: string;
  readonly origin: string;
  readonly releasesPage?: string | undefined;
}

const updateFeedSchema = z.object({
  currentRelease: z.string(),
  releases: z.array(
    z.object({
      version: z.string(),
      updateTo: z.object({ name: z.string(), version: z.string(), url: z.string() }),
    }),
  ),
});

/** The feed's current release when it is newer than the running version. */
export function availableUpdate(
  feed: unknown,
  currentVersion: string,
  { channel, platform, arch, origin, releasesPage }: UpdateTarget,
): UpdateOffer | undefined {
  const { currentRelease, releases } = updateFeedSchema.parse(feed);
  // `currentRelease` only names a version; the details come from the first entry with that
  // version.
  const release = releases.find(({ version }) => version === currentRelease);
  if (!release) throw new Error('Update feed has no matching release');
  const { name: tag, version, url } = release.updateTo;
  const identity = desktopReleaseIdentity(tag);
  // The address is built here from tag, origin and computer. The feed's `url` has to equal it
  // exactly, so it can't lead elsewhere.
  const archive = `${releaseBaseUrl(tag, origin)}/${desktopArchiveName(platform, arch)}`;
  const agrees =
    identity.channel === channel &&
    identity.version === currentRelease &&
    version === currentRelease &&
    url === archive;
  if (!agrees) throw new Error('Update feed channel, version, tag or archive disagree');
  if (!isNewerVersion(currentRelease, currentVersion)) return undefined;
  return { version, tag, ...releasePageOf(tag, releasesPage) };
}
