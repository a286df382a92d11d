/*
 * Finds out which system, processor, C library and version this process runs on, as far as the
 * choice of a native variant depends on them. detectHostIndicators ties the probes to the real
 * process, and readHostIndicators decides from the probes alone, so that fixed answers can take
 * their place. A file that can't be read or a command that fails gives undefined, and the fact is
 * then left out or taken from another source.
 */
import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { release } from 'node:os';
import { promisify } from 'node:util';
import type { HostArchitecture, Libc } from '../contract.ts';

/** What this machine is, as far as it decides which programs run on it. */
export interface HostIndicators {
  readonly os: 'darwin' | 'linux' | 'win32';
  readonly arch: HostArchitecture;
  /**
   * The product version on macOS and the kernel's release on Windows. Linux hosts leave it out, as
   * libcVersion is what counts there.
   */
  readonly osVersion?: string;
  /** Absent where it can't be told. */
  readonly libc?: Libc;
  /**
   * Comes only from the process report, so it is absent for musl and where glibc is known by the
   * text of ldd alone.
   */
  readonly libcVersion?: string;
  /** This process is made for x64 and runs on another processor. */
  readonly translated: boolean;
  readonly wasm: { readonly threads: boolean };
}

/** What is asked of the machine. */
export interface HostProbes {
  readonly platform: string;
  readonly arch: string;
  /** The version of the system's kernel. */
  readonly release: string;
  readonly threads: boolean;
  readText(path: string): Promise<string | undefined>;
  execute(command: string, arguments_: readonly string[]): Promise<string | undefined>;
  report(): { readonly glibcVersion?: string; readonly sharedObjects: readonly string[] };
}

export function detectHostIndicators(): Promise<HostIndicators | undefined> {
  return readHostIndicators({
    platform: process.platform,
    arch: process.arch,
    release: release(),
    threads: typeof SharedArrayBuffer !== 'undefined',
    readText: (path) => readFile(path, 'utf8').catch(() => undefined),
    execute: (command, arguments_) =>
      promisify(execFile)(command, arguments_).then(
        ({ stdout }) => stdout.trim(),
        () => undefined,
      ),
    report: readProcessReport,
  });
}

/** What this machine is, or undefined where no native kernel is made for it. */
export async function readHostIndicators(probes: HostProbes): Promise<HostIndicators | undefined> {
  const { platform: os, arch, release: kernel } = probes;
  const wasm = { threads: probes.threads };
  if (arch !== 'arm64' && arch !== 'x64') return undefined;
  switch (os) {
    case 'darwin': {
      const osVersion = await macosVersion(probes);
      // A function, so that no command is started for an arm64 process. A failed command gives
      // undefined, which counts as not translated.
      const isTranslated = async () =>
        (await probes.execute('sysctl', ['-n', 'sysctl.proc_translated'])) === '1';
      const translated = arch === 'x64' && (await isTranslated());
      return { os, arch, ...(osVersion && { osVersion }), translated, wasm };
    }
    case 'linux':
      return { os, arch, ...(await linuxLibc(probes)), translated: false, wasm };
    case 'win32':
      return { os, arch, osVersion: kernel, translated: false, wasm };
    default:
      return undefined;
  }
}

async function macosVersion({ readText, release: kernel }: HostProbes) {
  const text = await readText('/System/Library/CoreServices/SystemVersion.plist');
  const named = /<key>ProductVersion<\/key>\s*<string>([\d.]+)<\/string>/.exec(text ?? '')?.[1];
  const darwin = Number.parseInt(kernel, 10);
  // The file's version wins. Otherwise Darwin 23.1.0 gives 23 - 9, so "14.0". Below 20 the two
  // numbers aren't 9 apart, and an empty release parses to NaN, so both give undefined.
  return named ?? (darwin >= 20 ? `${darwin - 9}.0` : undefined);
}

async function linuxLibc({
  readText,
  report,
}: HostProbes): Promise<Pick<HostIndicators, 'libc' | 'libcVersion'>> {
  const ldd = await readText('/usr/bin/ldd');
  const { glibcVersion, sharedObjects } = report();
  // A readable ldd settles this alone. Without it, musl needs two signs: no glibc version in the
  // report, and a loaded library with musl's file name.
  const isMusl =
    ldd === undefined
      ? glibcVersion === undefined &&
        sharedObjects.some((path) => /(?:libc\.musl-|ld-musl-)/.test(path))
      : ldd.includes('musl');
  if (isMusl) return { libc: 'musl' };
  if (glibcVersion !== undefined) return { libc: 'glibc', libcVersion: glibcVersion };
  // An empty result means that the C library is unknown, which hostKey later names so that no
  // target fits.
  return ldd?.includes('GNU C Library') ? { libc: 'glibc' } : {};
}

function readProcessReport(): ReturnType<HostProbes['report']> {
  // The setting belongs to the whole process, so its old value is put back in the finally block
  // even when the report throws.
  const report = process.report as NodeJS.ProcessReport & { excludeNetwork: boolean };
  const { excludeNetwork } = report;
  report.excludeNetwork = true; // looking up the names of all connections can take seconds
  try {
    const { header, sharedObjects } = report.getReport() as unknown as {
      readonly header: { readonly glibcVersionRuntime?: string };
      readonly sharedObjects?: readonly string[];
    };
    const { glibcVersionRuntime: glibcVersion } = header;
    return { ...(glibcVersion && { glibcVersion }), sharedObjects: sharedObjects ?? [] };
  } finally {
    report.excludeNetwork = excludeNetwork;
  }
}
