import { cp } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

export interface BuiltInterface {
  readonly clientRoot: string;
  readonly preload: string;
}

const sourcePath = (path: string) => fileURLToPath(new URL(`../../../${path}`, import.meta.url));

/** Bundles what runs in the pages. Everything else runs as it is written. */
export async function buildInterface(folder: string): Promise<BuiltInterface> {
  const { build, stop } = await import('esbuild');
  const clientRoot = join(folder, 'client');
  const preload = join(folder, 'preload.js');
  const common = { bundle: true, logLevel: 'silent' } as const;
  await Promise.all([
    cp(sourcePath('client/public'), clientRoot, { recursive: true }),
    build({
      ...common,
      entryPoints: [sourcePath('client/src/index.ts')],
      outfile: join(clientRoot, 'index.js'),
      format: 'esm',
      sourcemap: 'linked', // within the script it would take longer to read than the script
    }),
    build({
      ...common,
      entryPoints: [sourcePath('src/preload/page.ts')],
      outfile: preload,
      format: 'iife',
      sourcemap: 'inline',
    }),
  ]).finally(stop); // or its process would keep more than 100 MB until the application ends
  return { clientRoot, preload };
}
