import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { PreparationError, type DependencyFile } from '../contract.ts';
import { pinFile } from './pin-file.ts';

const PROGRESS_MILLISECONDS = 250; // people see no more

// The first line ends pip together with the thread that has started it.
const pip = `
import ctypes, runpy, signal, sys
ctypes.CDLL(None).prctl(1, signal.SIGKILL)
sys.argv[0] = "pip"
runpy.run_module("pip", run_name="__main__", alter_sys=True)`;

const measure = `
import sys, zipfile
for path in sys.argv[1:]:
    print(sum(entry.file_size for entry in zipfile.ZipFile(path).infolist()))`;

interface WheelDownload {
  /** The Python that the wheels are for. It has pip. */
  readonly python: string;
  /** A list of packages with the digests of their files. */
  readonly lock: string;
  /** The folder of the manifest. The wheels land in "wheels" within it. */
  readonly folder: string;
  readonly sitePackages: string;
  readonly signal?: AbortSignal | undefined;
  /** Told how many bytes have come so far. */
  readonly onBytes?: ((count: number) => void) | undefined;
}

/**
 * Has pip bring the wheels of a lock, and pins them. Pip knows the index, the proxy and the certificates of this
 * computer, and compares the digests.
 */
export async function downloadWheels(download: WheelDownload): Promise<DependencyFile[]> {
  const { python, lock, folder, sitePackages, signal, onBytes } = download;
  const wheels = join(folder, 'wheels');
  const temporary = join(folder, 'pip');
  await Promise.all([wheels, temporary].map((path) => mkdir(path, { recursive: true })));
  const count = async () => onBytes?.(await bytesIn(temporary));
  const watch = setInterval(() => void count(), PROGRESS_MILLISECONDS);
  try {
    const options = ['--require-hashes', '--no-deps', '--only-binary=:all:', '--quiet'];
    // Isolated, since a "pip.py" in the working folder would run otherwise.
    await runPython(python, ['-I', '-c', pip, 'download', ...options, '-r', lock, '-d', wheels], {
      signal,
      // Many people have pip refuse to install anything outside of an environment, and it then downloads nothing either.
      env: { ...process.env, TMPDIR: temporary, PIP_REQUIRE_VIRTUALENV: 'false' },
    });
  } finally {
    clearInterval(watch);
    await rm(temporary, { recursive: true, force: true });
  }
  const paths = (await readdir(wheels)).toSorted().map((name) => join(wheels, name));
  const sizes = (await runPython(python, ['-I', '-c', measure, ...paths], { signal })).split('\n');
  const place = { folder, format: 'wheel', destination: sitePackages } as const;
  return Promise.all(
    paths.map((path, index) =>
      pinFile(path, { ...place, unpackedByteLength: Number(sizes[index]) }),
    ),
  );
}

/** What may end a download after its connection was lost for a moment. */
const endsAlsoOnline = /No space left on device|DO NOT MATCH THE HASHES/;

async function runPython(
  python: string,
  args: readonly string[],
  options: { readonly signal?: AbortSignal | undefined; readonly env?: NodeJS.ProcessEnv },
): Promise<string> {
  const child = spawn(python, args, { ...options, stdio: ['ignore', 'pipe', 'pipe'] });
  const output = Promise.all([text(child.stdout), text(child.stderr)]);
  const [exitCode] = await once(child, 'close');
  const [said, complaint] = await output;
  if (exitCode === 0) return said;
  const errors = complaint.split('\n').filter((line) => line.startsWith('ERROR: '));
  // Pip goes on without a connection, and then complains that there are no files.
  const broken = /after connection broken by '(.+)': /.exec(complaint)?.[1];
  if (broken !== undefined && !errors.some((line) => endsAlsoOnline.test(line))) {
    // A certificate or a proxy is worth telling. Else pip names an object of its own.
    const isOffline = /^(?:NewConnection|NameResolution|ConnectTimeout|ReadTimeout)Error/.test(
      broken,
    );
    const detail = isOffline ? '. Try again when you are online.' : `: ${broken}`;
    throw new PreparationError('DOWNLOAD_FAILED', `Python’s pip has no connection${detail}`);
  }
  const reason = errors.length > 0 ? errors.join('\n') : complaint.slice(-2000).trim();
  const message = `Python’s pip couldn’t bring the library. ${reason}`;
  throw new PreparationError('DOWNLOAD_FAILED', message);
}

/** Files come and go meanwhile. */
async function bytesIn(folder: string): Promise<number> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  const sizes = entries.map(async (entry) => {
    if (!entry.isFile()) return 0;
    const { size } = await stat(join(entry.parentPath, entry.name)).catch(() => ({ size: 0 }));
    return size;
  });
  return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
}
