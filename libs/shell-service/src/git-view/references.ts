import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '@zorlen/core';
import { storeText, viewLimits } from './store-files.ts';

export type Reference = readonly [name: string, value: string];

const objectId = /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/;

/** Names that Git itself allows for branches and tags. */
function isRefName(name: string): boolean {
  return (
    /^refs\/(?:heads|tags)\/./.test(name) &&
    !/[\0-\x20\x7f~^:?*[\\]|\.\.|@\{|\/\/|\/$|\.$/.test(name) &&
    name.split('/').every((part) => !part.startsWith('.') && !part.endsWith('.lock'))
  );
}

/** An object's id, or the name of another branch or tag. */
function isRefValue(value: string): boolean {
  const [, target] = /^ref: (\S+)$/.exec(value) ?? [];
  return target === undefined ? objectId.test(value) : isRefName(target);
}

/** The branch that a checkout is on, as its head names it. */
export function branchOfHead(head: string): string | undefined {
  const [, name] = /^ref: (refs\/heads\/\S+)\r?\n?$/.exec(head) ?? [];
  return name !== undefined && isRefName(name) ? name : undefined;
}

/** The references of a namespace that lie in files of their own. Nothing when one of them can't be read exactly. */
export async function looseReferences(
  commonDirectory: string,
  namespace: string,
): Promise<Reference[] | undefined> {
  const references: Reference[] = [];
  let level = [namespace];
  for (let depth = 0; level.length > 0; depth += 1) {
    if (depth > viewLimits.depth) return undefined;
    const next: string[] = [];
    for (const folder of level) {
      const entries = await list(join(commonDirectory, folder));
      if (!entries) return undefined;
      for (const entry of entries) {
        const name = `${folder}/${entry.name}`;
        if (entry.isDirectory()) {
          next.push(name);
          continue;
        }
        if (name.endsWith('.lock')) continue; // somebody is about to write it
        const text = isRefName(name) && (await storeText(join(commonDirectory, name)));
        if (typeof text !== 'string' || !isRefValue(text.trimEnd())) return undefined;
        references.push([name, text.trimEnd()]);
        if (references.length > viewLimits.refs) return undefined;
      }
    }
    level = next;
  }
  return references;
}

async function list(folder: string) {
  try {
    return await readdir(folder, { withFileTypes: true });
  } catch (error) {
    return codeOf(error) === 'ENOENT' ? [] : undefined;
  }
}

/** The lines of a packed-refs file that tell of branches and tags. Nothing when the file has another form. */
export function packedBranchesAndTags(text: string): string | undefined {
  const kept: string[] = [];
  let references = 0;
  let isKept = false;
  for (const line of text.split('\n')) {
    if (line === '') continue;
    if (line.startsWith('# pack-refs with:')) {
      kept.push(line);
      continue;
    }
    if (line.startsWith('^')) {
      if (!objectId.test(line.slice(1))) return undefined;
      if (isKept) kept.push(line);
      continue;
    }
    const [id = '', name = '', ...rest] = line.split(' ');
    if (!objectId.test(id) || !name.startsWith('refs/') || rest.length > 0) return undefined;
    isKept = isRefName(name);
    if (!isKept) continue;
    kept.push(line);
    references += 1;
    if (references > viewLimits.refs) return undefined;
  }
  return references === 0 ? '' : kept.map((line) => `${line}\n`).join('');
}
