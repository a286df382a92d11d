import { cp, glob, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

export interface BuiltInterface {
  readonly clientRoot: string;
  readonly preload: string;
  /** The script before that of the recovery page. */
  readonly recoveryPreload: string;
}

const sourcePath = (path: string) => fileURLToPath(new URL(`../../../${path}`, import.meta.url));

const clientSource = sourcePath('client/src');

/** Bundles what runs in the pages. Everything else runs as it is written. */
export async function buildInterface(folder: string): Promise<BuiltInterface> {
  const { build, stop } = await import('esbuild');
  const clientRoot = join(folder, 'client');
  const preload = join(folder, 'preload.js');
  const recoveryPreload = join(folder, 'recovery-preload.js');
  const common = { bundle: true, logLevel: 'silent' } as const;
  const styles = await importAllStyles();
  await mkdir(clientRoot, { recursive: true }); // copying fails where a bundle makes it at the same moment
  await Promise.all([
    copyPublicFiles(clientRoot),
    build({
      ...common,
      entryPoints: [sourcePath('client/src/index.tsx')],
      outdir: clientRoot,
      chunkNames: 'scripts/[name]-[hash]',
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
  ]).finally(stop); // or its process would keep more than 100 MB until the application ends
  return { clientRoot, preload, recoveryPreload };
}

/** What the page fetches as it stands: its own files, and the guides to our languages. */
async function copyPublicFiles(clientRoot: string): Promise<void> {
  await cp(sourcePath('client/public'), clientRoot, { recursive: true });
  for (const guide of ['kestrelio.md', 'granulith.md']) {
    await cp(sourcePath(`docs/${guide}`), join(clientRoot, 'guides', guide));
  }
}

/** One style sheet for the page: the common one, and then that of each folder. */
async function importAllStyles(): Promise<string> {
  const ofFolders = await Array.fromAsync(glob('*/**/*.css', { cwd: clientSource }));
  const paths = ['style.css', ...ofFolders.toSorted()];
  return paths.map((path) => `@import './${path.replaceAll('\\', '/')}';`).join('\n');
}
