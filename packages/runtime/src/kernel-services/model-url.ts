import { tmpdir } from 'node:os';
import { dirname, join, relative, sep } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { assertRootedPath, joinRootedPath, parentPathOf } from '@zorlen/core';

/**
 * Where models find themselves, as `import.meta.url`. No file is there: stack traces name the bundle by it. In a folder of
 * this name, what the engine adds to the model's code doesn't count as the person's own.
 */
export const modelUrl = pathToFileURL(join(tmpdir(), 'runtime', 'model.mjs')).href;

/**
 * The file of the project that a model means by a path or a URL beside its own. Gives nothing for what lies elsewhere, such
 * as on the network, and throws for a path that leads out of the project.
 */
export function projectPathOf(address: string | URL, entryPath: string): string | undefined {
  const text = String(address);
  const scheme = /^[a-z][a-z\d+.-]+:/i.exec(text)?.[0].toLowerCase();
  if (scheme !== undefined && scheme !== 'file:') return undefined;
  if (scheme === undefined && text.startsWith('/'))
    return assertRootedPath(text.replace(/^\/+/, ''));
  const path = scheme ? relative(dirname(fileURLToPath(modelUrl)), fileURLToPath(text)) : text;
  return assertRootedPath(joinRootedPath(parentPathOf(entryPath), path.replaceAll(sep, '/')));
}
