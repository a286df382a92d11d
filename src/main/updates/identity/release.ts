export type ReleaseChannel = 'production' | 'staging';

/** A version that releases may have: three numbers, of at most four, two and two digits. */
export const versionPattern = /^(0|[1-9]\d{0,3})\.(0|[1-9]\d?)\.(0|[1-9]\d?)$/;

export interface ReleaseIdentity {
  readonly channel: ReleaseChannel;
  readonly version: string;
}

/** Reads a release tag such as "desktop@1.4.0", and throws on any other. */
export function desktopReleaseIdentity(tag: string): ReleaseIdentity {
  const build = /^desktop-staging@\d+\.\d+\.\d+-staging\.([1-9]\d*)$/.exec(tag)?.[1];
  if (build) return { channel: 'staging', version: stagingPackageVersion(Number(build)) };
  const version = /^desktop@(.*)$/.exec(tag)?.[1];
  if (version && versionPattern.test(version)) return { channel: 'production', version };
  throw new Error(`Invalid desktop release tag: ${tag}`);
}

const MAX_STAGING_BUILD = 99_999_999; // no version could tell a later one

/** Returns the count of a staging build in the form of a version, in the same order. */
export function stagingPackageVersion(build: number): string {
  if (!Number.isInteger(build) || build < 1 || build > MAX_STAGING_BUILD) {
    throw new Error(`Invalid staging build: ${build}`);
  }
  return [Math.floor(build / 10_000), Math.floor(build / 100) % 100, build % 100].join('.');
}

/** Returns false also when one of the versions isn't three numbers. */
export function isNewerVersion(candidate: string, current: string): boolean {
  const [numbers, others] = [numbersOf(candidate), numbersOf(current)];
  if (!numbers || !others) return false;
  const place = numbers.findIndex((number, index) => number !== others[index]);
  return place !== -1 && numbers[place]! > others[place]!;
}

function numbersOf(version: string): number[] | undefined {
  return /^\d+\.\d+\.\d+$/.test(version) ? version.split('.').map(Number) : undefined;
}
