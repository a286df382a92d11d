import { cpSync, globSync, realpathSync, rmSync } from 'node:fs';
import { readFile, readdir, writeFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { messageOf } from '@zorlen/core';
import type { BuildOptions } from 'esbuild';
import { programFolder } from '../../version.ts';
import { hashedScripts } from './app-protocol.ts';
import { buildOnce } from './build-once.ts';
import { nameScripts } from './page-document.ts';

export interface BuiltInterface {
  readonly clientRoot: string;
  readonly preload: string;
  /** The script before that of the recovery page. */
  readonly recoveryPreload: string;
}

const sourcePath = (path: string) => fileURLToPath(new URL(`../../../${path}`, import.meta.url));

const clientSource = sourcePath('client/src');
const publicFiles = sourcePath('client/public');
/** What the window shows of `docs`. */
export const guides = ['guide.md', 'environment.md', 'kestrelio.md', 'granulith.md'].map((name) =>
  sourcePath(`docs/${name}`),
);

/**
 * Bundles what runs in the pages, if it has changed since the last start. Everything else runs as it is written.
 * The bundler is a process of its own and has begun when this returns, so the caller may keep this thread busy.
 */
export async function buildInterface(folder: string): Promise<BuiltInterface> {
  const clientRoot = join(folder, 'client');
  const built = {
    clientRoot,
    preload: join(folder, 'preload.js'),
    recoveryPreload: join(folder, 'recovery-preload.js'),
  };
  await buildOnce(join(folder, 'built.json'), async () => {
    rmSync(clientRoot, { recursive: true, force: true }); // scripts that have changed have other names
    copyPublicFiles(clientRoot);
    const [bundled, ...ownFiles] = await Promise.all([
      bundle(built),
      allBelow(clientSource),
      allBelow(publicFiles),
    ]);
    return {
      inputs: [...ownFiles.flat(), ...guides, ...bundled, import.meta.filename],
      outputs: [...(await allBelow(clientRoot)), built.preload, built.recoveryPreload],
    };
  });
  return built;
}

/** Gives the paths of the sources. */
async function bundle({ clientRoot, preload, recoveryPreload }: BuiltInterface): Promise<string[]> {
  const { build, stop } = createRequire(import.meta.url)('esbuild') as typeof import('esbuild');
  const common = {
    absWorkingDir: programFolder,
    bundle: true,
    logLevel: 'silent',
    metafile: true,
  } as const satisfies BuildOptions;
  const styles = importAllStyles();
  const building = Promise.all([
    build({
      ...common,
      entryPoints: [sourcePath('client/src/index.tsx')],
      outdir: clientRoot,
      // A browser keeps scripts that are named by their content, and what it has compiled of them.
      entryNames: `${hashedScripts}/[name]-[hash]`,
      chunkNames: `${hashedScripts}/[name]-[hash]`,
      format: 'esm',
      splitting: true, // panels are loaded when they are first opened
      jsx: 'automatic',
      jsxImportSource: 'preact',
      sourcemap: 'linked', // within the script it would take longer to read than the script
    }),
    build({
      ...common,
      stdin: { contents: styles, loader: 'css', resolveDir: clientSource },
      outfile: join(clientRoot, 'style.css'),
    }),
    build({
      ...common,
      entryPoints: [sourcePath('src/preload/page.ts')],
      outfile: preload,
      format: 'iife',
      sourcemap: 'inline',
    }),
    build({
      ...common,
      entryPoints: [sourcePath('src/preload/recovery.ts')],
      outfile: recoveryPreload,
      format: 'iife',
    }),
  ]);
  const results = await building
    .catch((error: unknown) => Promise.reject(withCode(error)))
    .finally(stop); // or its process would keep more than 100 MB until the application ends
  const document = join(clientRoot, 'index.html');
  const scripts = {
    entry: realpathSync(sourcePath('client/src/index.tsx')),
    outputs: results[0].metafile.outputs,
    folder: programFolder,
    root: clientRoot,
  };
  await writeFile(document, nameScripts(await readFile(document, 'utf8'), scripts));
  const sources = results.flatMap(({ metafile }) => Object.keys(metafile.inputs));
  return sources.map((path) => join(programFolder, path));
}

/** The bundler tells only in words that the disk is full, once for each file, and the person has to hear of it. */
function withCode(error: unknown): unknown {
  const isDiskFull = /no space left on device|disk quota exceeded|not enough space on the disk/i;
  if (!isDiskFull.test(messageOf(error))) return error;
  const plain = new Error('The disk has no room for the interface.', { cause: error });
  return Object.assign(plain, { code: 'ENOSPC' });
}

/** What the page fetches as it stands: its own files, and the guides. */
function copyPublicFiles(clientRoot: string): void {
  cpSync(publicFiles, clientRoot, { recursive: true });
  for (const guide of guides) cpSync(guide, join(clientRoot, 'guides', basename(guide)));
}

/** One style sheet for the page: the common one, and then that of each folder. */
function importAllStyles(): string {
  const ofFolders = globSync('*/**/*.css', { cwd: clientSource });
  const paths = ['style.css', ...ofFolders.toSorted()];
  return paths.map((path) => `@import './${path.replaceAll('\\', '/')}';`).join('\n');
}

/** The paths of a folder and of all that is in it. */
async function allBelow(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true });
  return [folder, ...entries.map((entry) => join(folder, entry))];
}
