import type { Loader } from 'esbuild';

/** The form in which model code gets a source that it imports. */
export type SourceIntent = 'script' | 'json' | 'text' | 'bytes';

const scriptLoaders: Readonly<Record<string, Loader>> = {
  '': 'js',
  '.js': 'js',
  '.mjs': 'js',
  '.cjs': 'js',
  '.jscad': 'js',
  '.jsx': 'jsx',
  '.ts': 'ts',
  '.mts': 'ts',
  '.cts': 'ts',
  '.tsx': 'tsx',
};
const textExtensions = ['.txt', '.md', '.csv', '.tsv', '.svg'];

/** What the import asks for with `{ type: "text" }`, else what the file's extension means. */
export function intentOf(
  path: string,
  { type }: Readonly<Record<string, string>> = {},
  unknownExtension: SourceIntent = 'bytes',
): SourceIntent {
  if (type === 'json' || type === 'text' || type === 'bytes') return type;
  const extension = extensionOf(path);
  if (extension === '.json') return 'json';
  if (textExtensions.includes(extension)) return 'text';
  return Object.hasOwn(scriptLoaders, extension) ? 'script' : unknownExtension;
}

export function loaderOf(path: string, intent: SourceIntent): Loader {
  if (intent === 'script') return scriptLoaders[extensionOf(path)] ?? 'js';
  return intent === 'bytes' ? 'binary' : intent;
}

function extensionOf(path: string): string {
  return /(?<=[^/])\.[^./]*$/.exec(path)?.[0].toLowerCase() ?? '';
}
