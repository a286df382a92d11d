import type { NamedFile } from '../backend/contract.ts';

/** Tells why a library refuses a file: it may only be too old. */
export function unreadableFile({ name, bytes }: NamedFile, cause?: unknown): Error {
  const version = oldVersionOf(bytes);
  const message = version
    ? `${name} is ${version.found} file, which is too old. Save it as ${version.wanted}`
    : `${name} is damaged, or has something that can't be read`;
  return new Error(message, { cause });
}

function oldVersionOf(bytes: Uint8Array) {
  const start = Buffer.from(bytes.subarray(0, 10_000)).toString('latin1');
  if (/^\s*#VRML V1/.test(start)) return { found: 'a VRML 1.0', wanted: 'VRML 2.0' };
  const [, collada] = /<COLLADA\b[^>]*\bversion\s*=\s*["'](1\.[0-3])/.exec(start) ?? [];
  if (collada) return { found: `a COLLADA ${collada}`, wanted: 'COLLADA 1.4' };
  const fbx = fbxVersionOf(start) / 1000;
  return fbx < 7 ? { found: `an FBX ${fbx.toFixed(1)}`, wanted: 'FBX 7.4' } : undefined;
}

/** Such as 7400, or NaN for any other file. */
function fbxVersionOf(start: string): number {
  const place = 23; // in binary files, behind their title
  if (start.startsWith('Kaydara FBX Binary')) {
    return start.charCodeAt(place) + start.charCodeAt(place + 1) * 256;
  }
  return Number(/\bFBXVersion:\s*(\d+)/.exec(start)?.[1]);
}
