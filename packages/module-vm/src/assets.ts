// The files that models import as bytes, such as scans of many megabytes, stay out of the code, which every edit builds
// and reads again. All runs share them.

import { contentDigestOf } from '@zorlen/core';
import type { VmFileSystem } from './vm-file-system.ts';

const registryName = '@zorlen/module-vm/assets';
const registryKey = Symbol.for(registryName);

/** By digest and path. Model code reaches it through the global object. */
const realm = globalThis as { [registryKey]?: Map<string, Uint8Array> };
const assets = (realm[registryKey] ??= new Map());

/** How an expression goes on up to the asset's name, also after the engine has printed it anew. */
const lookup = `Symbol.for(${JSON.stringify(registryName)})].get("`;

/** The expression by which a model's code gets the bytes of a file. */
export function assetExpressionOf(path: string, bytes: Uint8Array): string {
  return `globalThis[${lookup}${contentDigestOf(bytes)} ${encodeURIComponent(path)}")`;
}

/** Has everything ready that the code will ask for, as it was when the code was bundled. */
export async function provideAssets(code: string, filesystem: VmFileSystem): Promise<void> {
  for (const rest of code.split(lookup).slice(1)) {
    const name = rest.slice(0, rest.indexOf('"'));
    const [digest = '', path = ''] = name.split(' ').map(decodeURIComponent);
    const known = assets.get(name);
    if (known && contentDigestOf(known) === digest) continue; // the model hasn't changed it

    const bytes = new Uint8Array(await filesystem.readFile(path));
    if (contentDigestOf(bytes) !== digest) {
      throw new Error(`'${path}' has changed since the model was bundled.`);
    }
    dropVersionsOf(name);
    assets.set(name, bytes);
  }
}

/** A scan that is saved again and again must not fill the memory. */
function dropVersionsOf(name: string): void {
  const path = name.slice(name.indexOf(' '));
  for (const known of assets.keys()) if (known.endsWith(path)) assets.delete(known);
}
