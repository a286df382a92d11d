// The modules of the files whose content stays out of the code.

import { contentDigestOf, isPlainRecord } from '@zorlen/core';
import { assetExpressionOf } from '../assets.ts';
import type { FileSource } from '../sources/source-resolution.ts';

/** How the module that `import` gets refers to the one that `require` gets. */
export const contentName = 'asset:content';

/** Fails when a JSON file holds something else. */
export function assetModuleOf(
  { path, intent }: FileSource,
  bytes: Uint8Array,
  isRequired: boolean,
): string {
  const digest = contentDigestOf(bytes);
  const names = intent === 'json' ? memberNamesOf(path, digest, bytes) : [];
  if (!isRequired) return importedModule(names);
  const content = assetExpressionOf(path, digest, intent === 'bytes' ? 'bytes' : 'text');
  // Models may change what JSON gives, so each run reads it anew.
  return `module.exports = ${intent === 'json' ? `JSON.parse(${content})` : content};`;
}

/** The content is the default export, and each member of a JSON record is one by its own name. */
function importedModule(names: readonly string[]): string {
  const content = `const content = require('${contentName}'); export default content;`;
  if (names.length === 0) return content;
  const keys = names.map((name) => JSON.stringify(name));
  // As calls without effects, those that nobody imports stay out of the code.
  const members = keys.map((key, index) => `member${index} = /* @__PURE__ */ memberOf(${key})`);
  const exported = keys.map((key, index) => `member${index} as ${key}`);
  return `${content}
    const memberOf = (name) => content[name];
    const ${members.join()};
    export { ${exported.join()} };`;
}

interface ReadNames {
  readonly digest: string;
  readonly names: readonly string[];
}

/** The names of the version that was bundled last, by path, since most builds find the same one again. */
const readNames = new Map<string, ReadNames>();

function memberNamesOf(path: string, digest: string, bytes: Uint8Array): readonly string[] {
  const known = readNames.get(path);
  if (known?.digest === digest) return known.names;
  const value: unknown = JSON.parse(new TextDecoder().decode(bytes));
  const names = isPlainRecord(value)
    ? Object.keys(value).filter((name) => name !== 'default' && name.isWellFormed())
    : [];
  readNames.set(path, { digest, names });
  return names;
}
