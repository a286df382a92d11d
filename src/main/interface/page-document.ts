import { relative, resolve } from 'node:path';
import type { Metafile } from 'esbuild';

interface PageScripts {
  /** The path of the source that the page begins with, which no link may be part of. */
  readonly entry: string;
  readonly outputs: Metafile['outputs'];
  /** What the paths of the sources and outputs begin at. */
  readonly folder: string;
  /** The folder that pages are served from. */
  readonly root: string;
}

/**
 * Has the document load the entry's script in place of "/index.js". It names all that the script imports too: otherwise
 * a browser would fetch one after the other.
 */
export function nameScripts(html: string, { entry, outputs, folder, root }: PageScripts): string {
  const addressOf = (path: string) =>
    `/${relative(root, resolve(folder, path)).replaceAll('\\', '/')}`;
  const [first] = Object.keys(outputs).filter(
    (path) => resolve(folder, outputs[path]!.entryPoint ?? '') === entry,
  );
  const needed = new Set([first!]);
  for (const path of needed) {
    for (const { path: imported, kind } of outputs[path]!.imports) {
      if (kind === 'import-statement') needed.add(imported);
    }
  }
  const links = Array.from(
    needed,
    (path) => `<link rel="modulepreload" href="${addressOf(path)}" />`,
  );
  return html
    .replace('</title>', `</title>\n    ${links.join('\n    ')}`)
    .replace('/index.js', addressOf(first!));
}
