// The files that models import as bytes, such as scans of many megabytes, and large texts stay out of the code, which
// every edit builds and reads again. All runs share them.

import { contentDigestOf } from '@zorlen/core';
import type { VmFileSystem } from './vm-file-system.ts';

const registryName = '@zorlen/module-vm/assets';
const registryKey = Symbol.for(registryName);

/** The form in which the code gets a file. */
export type AssetForm = 'bytes' | 'text';

/** Assets by digest, path and form. Model code reaches them through the global object. */
const realm = globalThis as { [registryKey]?: Map<string, Uint8Array | string> };
const assets = (realm[registryKey] ??= new Map());

/** How an expression goes on up to the asset's name, also after the engine has printed it anew. */
const lookup = `Symbol.for(${JSON.stringify(registryName)})].get("`;

/** The expression by which a model's code gets the content of a file. */
export function assetExpressionOf(path: string, digest: string, form: AssetForm): string {
  return `globalThis[${lookup}${digest} ${encodeURIComponent(path)} ${form}")`;
}

/** Has everything ready that the code will ask for, as it was when the code was bundled. */
export async function provideAssets(code: string, filesystem: VmFileSystem): Promise<void> {
  for (const rest of code.split(lookup).slice(1)) {
    const name = rest.slice(0, rest.indexOf('"'));
    const [digest = '', path = '', form] = name.split(' ').map(decodeURIComponent);
    if (isUnchanged(assets.get(name), digest)) continue;

    const bytes = new Uint8Array(await filesystem.readFile(path));
    if (contentDigestOf(bytes) !== digest) {
      throw new Error(`'${path}' has changed since the model was bundled.`);
    }
    dropVersionsOf(name);
    assets.set(name, form === 'text' ? new TextDecoder().decode(bytes) : bytes);
  }
}

/** Whether an asset still is what it was: models may write into bytes, which the next run must not find. */
function isUnchanged(asset: Uint8Array | string | undefined, digest: string): boolean {
  return typeof asset === 'string' || (asset !== undefined && contentDigestOf(asset) === digest);
}

/** A scan that is saved again and again must not fill the memory. */
function dropVersionsOf(name: string): void {
  const pathAndForm = name.slice(name.indexOf(' '));
  for (const known of assets.keys()) if (known.endsWith(pathAndForm)) assets.delete(known);
}
