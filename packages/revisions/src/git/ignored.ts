import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, parentPathOf } from '@zorlen/core';
import { projectIdentityPath } from '@zorlen/project';
import { rulesFromTop } from '../capture/ignore-lines.ts';
import type { IgnoredPaths, IgnoreRule, RevisionPort } from '../contract/port.ts';
import { blobOid } from '../objects/blob-ids.ts';
import { createIgnoreLists } from './ignore-lists.ts';
import { textAt } from './files.ts';
import { lineOf } from './index-entries.ts';
import {
  findFiles,
  findIgnoreFiles,
  findOddIgnoreFiles,
  isOddIgnoreFile,
} from './odd-ignore-files.ts';
import { recordsOf } from './output.ts';
import { engineFailure, type GitStore } from './store.ts';
import { placeOf } from './worktrees.ts';

/** Paths of one command. Systems bound the length of a command line. */
const ignorePathspecBatch = 500;

/** Git seldom takes longer to look for ignored files. Then it may wait for an ignore file that is a pipe. */
const usualMilliseconds = 2000;

/** A disk can be this slow. */
const longestMilliseconds = 15 * 60 * 1000;

type IgnoreListing = Pick<
  RevisionPort,
  | 'ignoredPaths'
  | 'ignoredInRepositories'
  | 'newPaths'
  | 'savedThoughIgnored'
  | 'ignoredWith'
  | 'ignoreRulesFor'
  | 'ignoreContext'
  | 'stayingRules'
  | 'setStayingRules'
>;

export function createIgnoreListing(
  store: GitStore,
  ignoresCase: () => Promise<boolean>,
): IgnoreListing {
  const lists = createIgnoreLists(store);
  /** By their checkouts, ignore files that Git can't read. */
  const knownOdd = new Map<string, readonly string[]>();

  const settingsWith = async (excludesFile: string) => [
    '-c',
    excludesFile,
    '-c',
    `core.ignoreCase=${await ignoresCase()}`,
  ];

  /** What the odd ones had in the head goes on holding. Git gets all rules in one list then, and opens no ignore file. */
  const inOneList = async (root: string | undefined, odd: readonly string[]): Promise<string> => {
    const folder = root ?? store.repositoryPath;
    const texts = [await lists.linesFor(root)];
    for (const path of await findIgnoreFiles(folder)) {
      const inHead = [...placeOf(root), 'cat-file', 'blob', `HEAD:${path}`];
      const text = odd.includes(path) ? store.textIfAny(inHead) : textAt(join(folder, path));
      const rules = rulesFromTop(path, (await text) ?? '').filter((rule) => rule !== undefined);
      texts.push(rules.join('\n'));
    }
    return texts.join('\n');
  };

  /** Runs what reads the ignore files, and tells which of them it had to do without. */
  const pastOddFiles = async (
    root: string | undefined,
    run: (rules: readonly string[] | undefined, signal: AbortSignal) => Promise<Buffer>,
  ): Promise<{ readonly output: Buffer; readonly odd: readonly string[] }> => {
    const folder = root ?? store.repositoryPath;
    const known = knownOdd.get(folder) ?? [];
    const areOdd = await Promise.all(known.map((path) => isOddIgnoreFile(join(folder, path))));
    let odd = known.filter((_path, index) => areOdd[index]);
    if (odd.length === 0) {
      const look = lookMeanwhile(() => findOddIgnoreFiles(folder));
      try {
        return { output: await run(undefined, look.signal), odd };
      } catch (error) {
        odd = look.found() ?? (await findOddIgnoreFiles(folder));
        if (odd.length === 0) throw error;
      } finally {
        look.end();
      }
    }
    const draft = await mkdtemp(join(tmpdir(), 'qiv-ignored-'));
    try {
      odd = await findOddIgnoreFiles(folder);
      knownOdd.set(folder, odd);
      await writeFile(join(draft, 'rules'), await inOneList(root, odd));
      const rules = [`--exclude-from=${join(draft, 'rules')}`];
      return { output: await run(rules, new AbortController().signal), odd };
    } finally {
      await rm(draft, { recursive: true, force: true });
    }
  };

  const list = async (
    root: string | undefined,
    kinds: readonly string[],
    paths: readonly string[] = [],
    env?: NodeJS.ProcessEnv,
  ): Promise<IgnoredPaths> => {
    const { setting, rules: usual } = await lists.optionsFor(root);
    const command = [...placeOf(root), '--literal-pathspecs', ...(await settingsWith(setting))];
    const { output, odd } = await pastOddFiles(root, (rules = usual, signal) =>
      store.output([...command, 'ls-files', '-z', ...kinds, ...rules, '--', ...paths], {
        ...(env && { env }),
        signal,
        deadline: longestMilliseconds,
        endsWithHost: true,
      }),
    );
    const listed = Array.from(recordsOf(output), (record) => record.toString());
    // A folder is also listed where all files that it has now are left out. Others may come.
    const above = new Set(listed.flatMap(foldersAbove));
    return { paths: listed.filter((path) => !above.has(path)), odd };
  };

  /** Git looks into a repository below the folder only for what the index has, so these files stand in one of their own. */
  const ignoredInRepositories = async (root: string | undefined, paths: readonly string[]) => {
    if (paths.length === 0) return [];
    const draft = await mkdtemp(join(tmpdir(), 'qiv-ignored-'));
    try {
      const env = { GIT_INDEX_FILE: join(draft, 'index') };
      const empty = blobOid(new Uint8Array(), await store.format());
      const input = paths.map((path) => lineOf('100644', empty, Buffer.from(path)));
      const command = [...placeOf(root), 'update-index', '-z', '--index-info'];
      await store.output(command, { env, input });
      return [...(await list(root, ['--cached', '--ignored'], [], env)).paths];
    } finally {
      await rm(draft, { recursive: true, force: true });
    }
  };

  /** Asks Git about a folder that has these ignore files and nothing else. */
  const rulesIn = async (
    ignoreFiles: ReadonlyMap<string, Uint8Array>,
    paths: readonly string[],
    context?: string,
  ): Promise<Map<string, IgnoreRule>> => {
    const folder = await mkdtemp(join(tmpdir(), 'qiv-ignored-'));
    const write = async (path: string, content: string | Uint8Array) => {
      await mkdir(dirname(join(folder, path)), { recursive: true });
      await writeFile(join(folder, path), content);
    };
    try {
      for (const [path, content] of ignoreFiles) await write(path, content);
      let env: NodeJS.ProcessEnv = { GIT_WORK_TREE: folder };
      if (context !== undefined) {
        // As much of a repository as Git has to see to read other lines than those of the project's own.
        for (const name of ['objects', 'refs'])
          await mkdir(join(folder, '.git', name), { recursive: true });
        await write('.git/HEAD', 'ref: refs/heads/main\n');
        await write('.git/info/exclude', context);
        env = { ...env, GIT_DIR: join(folder, '.git') };
      }
      const settings = await settingsWith('core.excludesFile=');
      const { exitCode, stdout, stderr } = await store.run(
        [...settings, 'check-ignore', '--no-index', '--verbose', '-z', '--stdin'],
        { env, input: paths.map((path) => `${path}\0`) },
      );
      if (exitCode > 1) throw engineFailure('Native Git failed check-ignore.', stderr); // 1 means none
      return rulesOf(stdout);
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  };

  return {
    async ignoredPaths(root, paths) {
      const kinds = ['--others', '--ignored', '--directory'];
      if (!paths) return list(root, kinds);
      const found = new Set<string>();
      const odd = new Set<string>();
      for (let start = 0; start < paths.length; start += ignorePathspecBatch) {
        // Git begins to look in the folder that the paths have in common, and would miss that it is ignored itself.
        const batch = ['.git', ...paths.slice(start, start + ignorePathspecBatch)];
        const listed = await list(root, kinds, batch);
        for (const path of listed.paths) found.add(path);
        for (const path of listed.odd) odd.add(path);
      }
      return { paths: [...found].toSorted(), odd: [...odd] };
    },

    ignoredInRepositories,

    async newPaths(root) {
      const { paths } = await list(root, ['--others']);
      const repositories = paths.filter((path) => path.endsWith('/'));
      if (repositories.length === 0) return paths;
      const folders = repositories.map((path) => path.slice(0, -1));
      const below = await findFiles(root ?? store.repositoryPath, folders);
      const ignored = new Set(await ignoredInRepositories(root, below));
      return [...paths, ...below].filter((path) => !path.endsWith('/') && !ignored.has(path));
    },
    async savedThoughIgnored(root) {
      const { paths } = await list(root, ['--cached', '--ignored']);
      return paths.filter((path) => path !== projectIdentityPath); // revisions that have it keep it
    },

    ignoredWith: async (ignoreFiles, paths) => [...(await rulesIn(ignoreFiles, paths)).keys()],
    ignoreRulesFor: rulesIn,

    ignoreContext: async (root) =>
      `# core.ignoreCase=${await ignoresCase()}\n${await lists.linesFor(root)}`,

    stayingRules: lists.stayingIn,
    setStayingRules: lists.setStaying,
  };
}

function foldersAbove(path: string): string[] {
  const folder = parentPathOf(path.replace(/\/$/, ''));
  return folder === '' ? [] : [`${folder}/`, ...foldersAbove(folder)];
}

/** Looks for odd files now and then while Git is silent. Once there are some, the signal stops it. */
function lookMeanwhile(find: () => Promise<string[]>) {
  const stopping = new AbortController();
  let found: string[] | undefined;
  let isOver = false;
  let callOff = () => {};
  const look = async (wait: number) => {
    const odd = await find();
    if (isOver) return;
    if (odd.length === 0) return lookIn(wait * 2);
    found = odd;
    stopping.abort(new Error('an ignore file is no text'));
  };
  const lookIn = (wait: number) => {
    callOff = after(wait, () => void look(wait));
  };
  lookIn(usualMilliseconds);
  return {
    signal: stopping.signal,
    found: () => found,
    end() {
      isOver = true;
      callOff();
    },
  };
}

/** What "--verbose" prints: a file, a line, its pattern and the path in turn. */
function rulesOf(output: Buffer): Map<string, IgnoreRule> {
  const fields = output.toString().split('\0');
  const rules = new Map<string, IgnoreRule>();
  for (let index = 0; index + 3 < fields.length; index += 4) {
    const [file, line, pattern, path] = fields.slice(index) as [string, string, string, string];
    if (!pattern.startsWith('!')) rules.set(path, { file, line: Number(line) });
  }
  return rules;
}
