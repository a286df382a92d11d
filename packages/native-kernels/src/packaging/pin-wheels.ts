/*
 * Pins wheels by the addresses they were found at, in two runs of pip. A dry run reports which
 * files it would install and from where; a second run downloads them, so that their bytes can be
 * hashed. The two are joined by file name.
 */
import { execFile } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { promisify } from 'node:util';
import { z } from 'zod';
import type { DependencyFile } from '../contract.ts';
import { pinFile } from './pin-file.ts';

const run = promisify(execFile);

const reportSchema = z.object({
  install: z.array(z.object({ download_info: z.object({ url: z.url() }) })),
});

/** Finds the wheels of a library and of all that it needs, as Python's own installer chooses them. */
export async function pinWheels(
  requirement: string,
  { pip, sitePackages }: { readonly pip: readonly string[]; readonly sitePackages: string },
): Promise<DependencyFile[]> {
  // The first word is the program and the others go before pip's own arguments, as in ["python3",
  // "-m", "pip"].
  const [program = 'pip', ...words] = pip;
  const folder = await mkdtemp(join(tmpdir(), 'qiv-wheels-'));
  try {
    const options = ['--only-binary=:all:', '--quiet', requirement];
    const { stdout } = await run(
      program,
      [...words, 'install', '--dry-run', '--ignore-installed', '--report=-', ...options],
      { maxBuffer: 256 * 1024 * 1024 },
    );
    const { install } = reportSchema.parse(JSON.parse(stdout));
    await run(program, [...words, 'download', `--dest=${folder}`, ...options]);
    // The await keeps the folder in place until each file is read; a bare return would let the
    // cleanup run first.
    return await Promise.all(
      install.map(({ download_info: { url } }) => {
        // An address may write "+" as "%2B", as in "a-1%2Bcpu.whl", while the file on disk is
        // "a-1+cpu.whl".
        const path = join(folder, decodeURIComponent(basename(new URL(url).pathname)));
        const origin = { kind: 'url', urls: [url] } as const;
        return pinFile(path, { format: 'wheel', destination: sitePackages, origin });
      }),
    );
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
