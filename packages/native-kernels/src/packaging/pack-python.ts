// Makes a Python that runs from any folder out of the one that Debian and its relatives install.

import { execFile } from 'node:child_process';
import { cp, mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { promisify } from 'node:util';

const run = promisify(execFile);

/** Parts of the standard library that no model needs, by the names of their folders. */
const unneeded = new Set([
  '__pycache__',
  'dist-packages',
  'ensurepip',
  'idlelib',
  'lib2to3',
  'site-packages',
  'test',
  'tests',
  'tkinter',
  'turtledemo',
]);

/** The system's own packages stay out, and those that are unpacked beside the library come in. */
const startUp = `import os, sys
library = os.path.dirname(os.__file__)
sys.path[:] = [path for path in sys.path if path.startswith(library)]
sys.path.append(os.path.join(library, "site-packages"))
`;

export interface PackedPython {
  /** Such as "3.11". */
  readonly version: string;
  /** Where packages have to be unpacked, beside the archive's own files. */
  readonly sitePackages: string;
  readonly unpackedByteLength: number;
}

/** Writes a tar.gz whose one folder is "python". */
export async function packPython(
  archive: string,
  python = '/usr/bin/python3',
): Promise<PackedPython> {
  const question =
    'import sys, sysconfig; print(sysconfig.get_python_version(), sysconfig.get_path("stdlib"), sys.platlibdir, sep="\\n")';
  const { stdout } = await run(python, ['-I', '-c', question]);
  const [version = '', library = '', libraryFolder = 'lib'] = stdout.trim().split('\n');
  const staging = await mkdtemp(join(await realpath(tmpdir()), 'qiv-python-'));
  try {
    const root = join(staging, 'python');
    await mkdir(join(root, 'bin'), { recursive: true });
    await cp(await realpath(python), join(root, 'bin', 'python3'));
    const target = join(root, 'lib', `python${version}`);
    await cp(library, target, {
      recursive: true,
      dereference: true,
      filter: (source) =>
        !unneeded.has(basename(source)) && !basename(source).startsWith('config-'),
    });
    // Fedora's looks for its modules in "lib64".
    if (libraryFolder !== 'lib') await symlink('lib', join(root, libraryFolder));
    await writeFile(join(target, 'sitecustomize.py'), startUp);
    await mkdir(dirname(archive), { recursive: true });
    const sorted = ['--sort=name', '--mtime=@0', '--owner=0', '--group=0', '--numeric-owner'];
    await run('tar', [...sorted, '-C', staging, '-czf', archive, 'python']);
    const { stdout: size } = await run('du', ['-sb', root]);
    return {
      version,
      sitePackages: `python/lib/python${version}/site-packages`,
      unpackedByteLength: Number.parseInt(size, 10),
    };
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
}
