import { createPublicKey, verify } from 'node:crypto';
import { z } from 'zod';
import { desktopArtifactName } from './artifacts.ts';
import type { DesktopInstallation } from './installation.ts';
import { desktopReleaseIdentity, isNewerVersion } from './release.ts';

const MAX_DESCRIPTOR_BYTES = 16_384;
const MAX_CLOCK_DIFFERENCE = 300_000; // milliseconds

const envelopeSchema = z.object({
  keyId: z.string(),
  /** The descriptor's text in base64. */
  descriptor: z.string(),
  signature: z.base64(),
});

const descriptorSchema = z.object({
  keyId: z.string(),
  tag: z.string(),
  version: z.string(),
  sourceCommit: z.string(),
  channel: z.enum(['production', 'staging']),
  route: z.enum(['linux-appimage', 'windows-nsis']),
  arch: z.literal('x64'),
  /** The path below the update origin. */
  path: z.string(),
  sha512: z.base64().length(88),
  size: z.int().positive(),
  issuedAt: z.iso.datetime({ offset: true }),
});
/** What the maker says of a release's file. */
export type DesktopUpdateDescriptor = z.infer<typeof descriptorSchema>;

/** The release says that it comes from the future, so this computer's clock can't be right. */
export class UpdateClockError extends Error {
  override readonly name = 'UpdateClockError';

  constructor() {
    super('Update descriptor was issued in the future');
  }
}

/** Opens a signed descriptor, if one of the keys signed it. */
export function verifyDesktopDescriptor(
  input: unknown,
  keys: Readonly<Record<string, string>>,
): DesktopUpdateDescriptor {
  const { keyId, descriptor, signature } = envelopeSchema.parse(input);
  if (!Object.hasOwn(keys, keyId)) {
    throw new Error('Update descriptor uses an untrusted signing key');
  }
  const bytes = Buffer.from(descriptor, 'base64');
  if (bytes.length > MAX_DESCRIPTOR_BYTES || bytes.toString('base64') !== descriptor) {
    throw new Error('Update descriptor is oversized or noncanonical');
  }
  if (!isSignedBy(keys[keyId]!, bytes, signature)) {
    throw new Error('Update descriptor signature is invalid');
  }
  const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  const signed = descriptorSchema.parse(JSON.parse(text));
  if (signed.keyId !== keyId) {
    throw new Error('Signed descriptor key identity disagrees with its envelope');
  }
  return signed;
}

function isSignedBy(pem: string, bytes: Buffer, signature: string): boolean {
  try {
    const key = createPublicKey(pem);
    if (key.asymmetricKeyType !== 'ed25519') return false;
    return verify(null, bytes, key, Buffer.from(signature, 'base64'));
  } catch {
    return false; // it is no key
  }
}

/** Reads the descriptor of a release that this installation may become. */
export function parseDesktopUpdateDescriptor(
  input: unknown,
  installation: DesktopInstallation,
  now = Date.now(),
): DesktopUpdateDescriptor {
  const descriptor = descriptorSchema.parse(input);
  const { route, channel, version, issuedAt } = descriptor;
  const identity = desktopReleaseIdentity(descriptor.tag);
  const agrees =
    route === installation.route &&
    channel === installation.channel &&
    identity.channel === channel &&
    identity.version === version &&
    descriptor.path === artifactPath(descriptor);
  if (!agrees) throw new Error('Update descriptor identity or path is invalid');
  if (version !== installation.version && !isNewerVersion(version, installation.version)) {
    throw new Error('Update descriptor would downgrade the installed app');
  }
  if (Date.parse(issuedAt) - now > MAX_CLOCK_DIFFERENCE) throw new UpdateClockError();
  return descriptor;
}

/** Where the file of a release lies, below the update origin. */
export function artifactPath({
  tag,
  route,
  channel,
  version,
  arch,
}: Pick<DesktopUpdateDescriptor, 'arch' | 'channel' | 'route' | 'tag' | 'version'>): string {
  const name = desktopArtifactName({ kind: route, channel, version, arch });
  return `releases/${encodeURIComponent(tag)}/${name}`;
}
