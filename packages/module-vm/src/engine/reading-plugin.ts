/*
 * Replaces a script's `require` of certain project files with a small module that hands the file's
 * path and content to the kernel's reader. It has to come before the source plugin, whose filter
 * takes every import.
 */
import type { RequiredFiles } from '@zorlen/runtime';
import type { Plugin } from 'esbuild';
import type { LoadableSource } from '../sources/source-resolution.ts';
import type { BundlerSourceSession } from '../sources/source-session.ts';
import { contentName } from './asset-modules.ts';
import { resolveInSession } from './source-plugin.ts';

const namespace = 'read';

/** Lets the kernel read the files for which its scripts call `require`, each time that the model runs. */
export function createReadingPlugin(
  session: BundlerSourceSession,
  { extensions, reader }: RequiredFiles,
): Plugin {
  // Upper case in the path doesn't matter, but `extensions` must be in lower case and without the
  // dot.
  const isRead = (path: string) =>
    extensions.some((extension) => path.toLowerCase().endsWith(`.${extension}`));
  return {
    name: 'read-files',
    setup(build) {
      build.onResolve({ filter: /\.\w+$/ }, async (request) => {
        if (request.kind !== 'require-call' || !isRead(request.path)) return undefined;
        const found = await resolveInSession(session, request);
        const source = found.pluginData as LoadableSource | undefined;
        // Files from elsewhere keep their usual namespace. The source stays in `pluginData`, from
        // which the import of the content is resolved later.
        return source?.kind === 'project' ? { ...found, namespace } : found;
      });
      build.onLoad({ filter: /.*/, namespace }, ({ path, pluginData }) => ({
        contents: `const { read } = require(${JSON.stringify(reader)});
          module.exports = read(${JSON.stringify(path)}, require('${contentName}'));`,
        pluginData,
      }));
    },
  };
}
