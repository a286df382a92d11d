/*
 * Turns an unchecked manifest value into a typed target, and derives from it the key of its host
 * kind and its oldest version. Reading takes two passes: the runtime and system are read first,
 * because they decide which other members are allowed, and then the whole record is held to that
 * list. Whatever doesn't fit throws a ManifestProblem with the member's path.
 */
import type { VariantTarget } from '../contract.ts';
import {
  ManifestProblem,
  memberOf,
  readChoice,
  readMembers,
  readPattern,
  readRecord,
} from './values.ts';

const architectures = ['arm64', 'x64'] as const;
const dottedVersion = { pattern: /^\d+(?:\.\d+)*$/, description: 'a dotted version' };

export function readTarget(value: unknown, field: string): VariantTarget {
  const members = readRecord(value, field);
  const at = (name: string) => memberOf(field, name);
  const runtime = readChoice(members['runtime'], at('runtime'), ['native', 'browser']);
  if (runtime === 'browser') {
    const { threads } = readMembers(value, field, ['runtime', 'threads']);
    if (threads !== undefined && typeof threads !== 'boolean') {
      throw new ManifestProblem(at('threads'), 'must be a boolean');
    }
    // Spreading false adds nothing, so a manifest without "threads" gives a target without that
    // member, not one set to undefined.
    return { runtime, ...(threads !== undefined && { threads }) };
  }

  const os = readChoice(members['os'], at('os'), ['darwin', 'linux', 'win32']);
  const versionName = os === 'linux' ? 'minimumLibcVersion' : 'minimumOsVersion';
  const libcName = os === 'linux' ? (['libc'] as const) : [];
  // Each system has its own list: "libc" on a darwin target, or "minimumOsVersion" on a linux one,
  // is refused as unknown.
  const known = readMembers(value, field, ['runtime', 'os', 'arch', ...libcName, versionName]);
  const arch = readChoice(known.arch, at('arch'), architectures);
  // Called only after the other members are read, so a wrong architecture or libc is reported
  // before a wrong version.
  const readFloor = () => {
    const floor = known[versionName];
    return floor === undefined ? undefined : readPattern(floor, at(versionName), dottedVersion);
  };
  if (os !== 'linux') {
    const minimumOsVersion = readFloor();
    return { runtime, os, arch, ...(minimumOsVersion !== undefined && { minimumOsVersion }) };
  }
  if (known.libc === undefined) {
    throw new ManifestProblem(at('libc'), 'is required for a Linux target ("glibc" or "musl")');
  }
  const libc = readChoice(known.libc, at('libc'), ['glibc', 'musl']);
  const minimumLibcVersion = readFloor();
  return {
    runtime,
    os,
    arch,
    libc,
    ...(minimumLibcVersion !== undefined && { minimumLibcVersion }),
  };
}

/** Names a kind of host, such as "linux-x64-glibc". */
export function targetKey(target: VariantTarget): string {
  if (target.runtime === 'browser') return target.threads ? 'browser-threads' : 'browser';
  const { os, arch } = target;
  return os === 'linux' ? `${os}-${arch}-${target.libc}` : `${os}-${arch}`;
}

/** The oldest version of the system, or of its C library, that the variant runs on. */
export function targetFloor(target: VariantTarget): string | undefined {
  if (target.runtime === 'browser') return undefined;
  return target.os === 'linux' ? target.minimumLibcVersion : target.minimumOsVersion;
}

/** Compares two versions: negative when the first one is older. Missing numbers count as 0. */
export function compareVersions(first: string, second: string): number {
  // Parts compare as numbers, not text: "2.9" against "2.35" gives 9 - 35 = -26, so 2.9 is older.
  // Both arguments must be dotted digits, since other text becomes NaN.
  const [left, right] = [first, second].map((version) => version.split('.').map(Number));
  for (let index = 0; index < Math.max(left!.length, right!.length); index += 1) {
    const difference = (left![index] ?? 0) - (right![index] ?? 0);
    if (difference !== 0) return difference;
  }
  return 0;
}
