import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { sha256Hex } from '@zorlen/core';
import { textAt } from './files.ts';
import { recordsOf } from './output.ts';
import { engineFailure, type GitStore } from './store.ts';

/** Paths of one command. Systems bound the length of a command line. */
const ignorePathspecBatch = 500;

export function createIgnoreListing(store: GitStore, ignoresCase: () => Promise<boolean>) {
  const list = async (root: string | undefined, paths: readonly string[]): Promise<string[]> => {
    const place = root === undefined ? [] : ['-C', root];
    const settings = ['-c', 'core.excludesFile=', '-c', `core.ignoreCase=${await ignoresCase()}`];
    const question = ['-z', '--others', '--ignored', '--exclude-standard', '--directory'];
    const output = await store.output([
      ...place,
      '--literal-pathspecs',
      ...settings,
      'ls-files',
      ...question,
      '--',
      ...paths,
    ]);
    return Array.from(recordsOf(output), (record) => record.toString());
  };

  return {
    async ignoredPaths(root?: string, paths?: readonly string[]): Promise<string[]> {
      if (!paths) return list(root, []);
      const found = new Set<string>();
      for (let start = 0; start < paths.length; start += ignorePathspecBatch) {
        // Git begins to look in the folder that the paths have in common, and would miss that it is ignored itself.
        const batch = ['.git', ...paths.slice(start, start + ignorePathspecBatch)];
        for (const path of await list(root, batch)) found.add(path);
      }
      return [...found].toSorted();
    },

    async ignoredWith(
      ignoreFiles: ReadonlyMap<string, Uint8Array>,
      paths: readonly string[],
    ): Promise<string[]> {
      const folder = await mkdtemp(join(tmpdir(), 'qiv-ignored-'));
      try {
        for (const [path, content] of ignoreFiles) {
          await mkdir(dirname(join(folder, path)), { recursive: true });
          await writeFile(join(folder, path), content);
        }
        const settings = [
          '-c',
          'core.excludesFile=',
          '-c',
          `core.ignoreCase=${await ignoresCase()}`,
        ];
        const { exitCode, stdout, stderr } = await store.run(
          [...settings, 'check-ignore', '--no-index', '-z', '--stdin'],
          { env: { GIT_WORK_TREE: folder }, input: paths.map((path) => `${path}\0`) },
        );
        if (exitCode > 1) throw engineFailure('Native Git failed check-ignore.', stderr); // 1 means none
        return Array.from(recordsOf(stdout), (record) => record.toString());
      } finally {
        await rm(folder, { recursive: true, force: true });
      }
    },

    /** A text that changes with the rules outside the project's own files. */
    async ignoreContext(): Promise<string> {
      const excluded = (await textAt(join(store.gitFolder, 'info', 'exclude'))) ?? '';
      return sha256Hex(Buffer.from(JSON.stringify([await ignoresCase(), excluded])));
    },
  };
}
