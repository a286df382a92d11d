/*
 * Turns a record of file names and sources into a module that tests can call. The record answers
 * each lookup that esbuild makes, so only the bundled code reaches the disk, for the moment that
 * importing it takes. Running code that is bundled already works alone too, and a small helper
 * hands back what a call throws.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, posix } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';

/** Bundles and runs a small model, whose first file is the entry, as a kernel host does it. */
export async function runModel(files: Readonly<Record<string, string>>) {
  const [entryPoint = ''] = Object.keys(files);
  const { outputFiles } = await build({
    entryPoints: [entryPoint],
    bundle: true,
    write: false,
    format: 'esm',
    minifyWhitespace: true,
    sourcemap: 'external',
    outdir: '/',
    plugins: [
      {
        name: 'model-files',
        // A relative import is joined to its importer's folder: './lid.ts' in 'parts/box.ts'
        // becomes 'parts/lid.ts'. Other names are looked up as written.
        setup({ onResolve, onLoad }) {
          onResolve({ filter: /.*/ }, ({ path, importer }) => ({
            path: path.startsWith('.') ? posix.join(posix.dirname(importer), path) : path,
            namespace: path.includes('node_modules/') ? 'package' : 'project',
          }));
          // A name that the record lacks loads as an empty file instead of failing here.
          onLoad({ filter: /.*/ }, ({ path }) => ({ contents: files[path] ?? '', loader: 'ts' }));
        },
      },
    ],
  });
  // The order counts: the source map is taken from the first output, the code from the second.
  const [sourceMap = '', code = ''] = outputFiles.map(({ text }) => text);
  return { code, sourceMap, ...(await runCode(code)) };
}

export async function runCode(code: string) {
  // A new folder for each run gives a new URL, so import can't answer with a module that it has
  // cached.
  const folder = await mkdtemp(join(tmpdir(), 'model-'));
  const entryUrl = pathToFileURL(join(folder, 'entry.mjs')).href;
  try {
    await writeFile(new URL(entryUrl), code);
    // What a model exports is known to its test alone.
    const value: Record<string, any> = await import(/* @vite-ignore */ entryUrl);
    return { entryUrl, value };
  } finally {
    await rm(folder, { recursive: true });
  }
}

export function thrownBy(call: () => unknown): unknown {
  try {
    call();
  } catch (error) {
    return error;
  }
  throw new Error('Nothing was thrown.');
}
