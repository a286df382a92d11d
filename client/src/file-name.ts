import { fileNameOf } from '@zorlen/core';
import { knownModelExtensions } from '@zorlen/desktop-runtime/kernel-ids';

/** Other points than the last one belong to what people call a file, such as "Board v1.2.step". */
const longEndings = [...knownModelExtensions, 'metrova.ts', 'metrova.js', 'gcode.3mf']
  .filter((extension) => extension.includes('.'))
  .map((extension) => `.${extension}`);

/** What people call a file, and what says its kind: "arm" and ".replicad.ts" for "parts/arm.replicad.ts". */
export function splitFileName(path: string): [stem: string, ending: string] {
  const name = fileNameOf(path);
  const long = longEndings.find((ending) => name.toLowerCase().endsWith(ending));
  const end = long === undefined ? name.lastIndexOf('.') : name.length - long.length;
  return end > 0 ? [name.slice(0, end), name.slice(end)] : [name, ''];
}

/** Whether people have to unpack it before they see what is in it. */
export function isArchive(path: string): boolean {
  return /\.(?:zip|rar|7z|tar|t?gz)$/i.test(path);
}
