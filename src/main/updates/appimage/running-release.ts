/*
 * Ties the running image file to a signed descriptor and gives the file's digest once everything
 * agrees. The descriptor is verified with the installation's keys and compared with the
 * installation first; only then is the file itself measured and hashed. A disagreement throws, so
 * no digest comes back for an image that doesn't match.
 */
import { artifactPath, verifyDesktopDescriptor } from '../identity/descriptor.ts';
import { parseDesktopInstallation } from '../identity/installation.ts';
import type { DesktopInstallation } from '../identity/installation.ts';
import { releaseDigest } from '../release-digest.ts';
import { ownedRegularFile } from './image-file.ts';

/**
 * This is five minutes. A descriptor issued four minutes ahead of the clock passes and one six
 * minutes ahead doesn't; its age isn't limited here.
 */
const MAX_CLOCK_DIFFERENCE = 300_000; // milliseconds

export interface RunningImage {
  readonly installation: DesktopInstallation;
  readonly current: string;
  /** The signed descriptor of the release that is installed. */
  readonly document: unknown;
  readonly now?: number;
}

/** Proves that the image is the release that it says it is, and gives its digest. */
export async function authenticateRunningAppImage({
  installation,
  current,
  document,
  now = Date.now(),
}: RunningImage): Promise<string> {
  parseDesktopInstallation(installation, { ...installation, platform: 'linux', arch: 'x64' });
  const descriptor = verifyDesktopDescriptor(document, installation.keys);
  const isSame = (['tag', 'version', 'sourceCommit', 'channel', 'route', 'arch'] as const).every(
    (field) => descriptor[field] === installation[field],
  );
  if (
    !isSame ||
    descriptor.path !== artifactPath(descriptor) ||
    Date.parse(descriptor.issuedAt) - now > MAX_CLOCK_DIFFERENCE
  ) {
    throw new Error('AppImage baseline descriptor does not identify the running installed release');
  }
  const { size } = ownedRegularFile(current);
  // A wrong size settles it without hashing the whole image.
  if (size === descriptor.size) {
    const digest = await releaseDigest(current);
    if (digest === descriptor.sha512) return digest;
  }
  throw new Error(
    'Outer AppImage differs from the authenticated running release; restart from a verified image',
  );
}
