import { _asBytes } from '../values/files.ts';
import { _typeName } from '../values/text.ts';
import { fileFormats } from './formats.ts';
import type { FileFormat, ReadShapes } from './file-format.ts';
import { type Writable, _withArticle } from './items.ts';
import { _extensionOf } from './save.ts';

/** Writes shapes into a file. Its extension tells the format, whose own options can be given. */
export function exportFile(shapes: Writable, path: string, options: object = {}): void {
  writerFor(_extensionOf(path)).toPath(shapes, path, options);
}

/** What `exportFile` would write: text or bytes. */
export function toFile(shapes: Writable, name: string, options: object = {}): string | Uint8Array {
  const extension = _extensionOf(name);
  return writerFor(extension).toContents(shapes, options, extension);
}

/** The shapes in a file's contents. Of the name only the extension counts. */
export function fromFile(contents: unknown, name: string): ReadShapes {
  const readable = typeof contents === 'string' ? contents : _asBytes(contents);
  if (readable === null) {
    throw new TypeError(
      `fromFile reads a text or bytes (a Uint8Array or an ArrayBuffer), not ${_withArticle(_typeName(contents))}`,
    );
  }
  return readerFor(_extensionOf(name), 'fromFile').fromContents(readable);
}

/** Reads the shapes in a file of any format that the library knows. */
export function load(path: string): ReadShapes {
  return readerFor(_extensionOf(path), 'load').fromPath(path);
}

function writerFor(extension: string): NonNullable<FileFormat['writes']> {
  const writers = fileFormats.flatMap(({ writes }) => writes ?? []);
  const writer = writers.find(({ extensions }) => extensions.includes(extension));
  if (writer) return writer;
  const known = writers.map(({ extensions }) => extensions[0]!);
  throw new RangeError(`unknown file type '${extension}'; use ${inWords(known, 'or')}`);
}

function readerFor(extension: string, what: string): NonNullable<FileFormat['reads']> {
  const readers = fileFormats.flatMap(({ reads }) => reads ?? []);
  const reader = readers.find(({ extensions, rareExtensions = [] }) =>
    [...extensions, ...rareExtensions].includes(extension),
  );
  if (reader) return reader;
  const known = readers.flatMap(({ extensions }) => extensions);
  throw new RangeError(`unknown file type '${extension}'; ${what} reads ${inWords(known, 'and')}`);
}

function inWords(items: readonly string[], last: 'and' | 'or'): string {
  return `${items.slice(0, -1).join(', ')} ${last} ${items.at(-1)}`;
}
