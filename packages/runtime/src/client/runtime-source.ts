import { assertRootedPath, fileNameOf, parentPathOf, type PlainRecord } from '@zorlen/core';
import type { GeometryFile } from '../contracts/document-protocol/values.ts';

/** The model to work on: a file that the host reaches, or files that it is given. */
export type RuntimeSource =
  | { readonly path: string }
  | {
      readonly files: Readonly<Record<string, FileContent>>;
      /** The path of the model's entry, one of `files`; needed when there are several. */
      readonly entry?: string;
    };

/** Text is written as UTF-8. */
export type FileContent = string | Uint8Array;

/** Files by rooted path, which the host writes before it works. */
export type Stage = Readonly<Record<string, Uint8Array>>;

/** A source as it is sent. */
export interface LocatedSource {
  readonly file: GeometryFile;
  readonly stage?: Stage;
}

/** Refuses a bad source before anything is sent. */
export function normalizeRuntimeSource(source: RuntimeSource): LocatedSource {
  const members = membersOf(source);
  if ('files' in members) return locateFiles(members['files'], members['entry']);
  const { path } = members;
  if (typeof path === 'string') return { file: locatorOf(canonicalFile(path)) };
  throw new TypeError('Runtime source must include either `files` or `path`.');
}

/** Adds files to a source; they replace what it stages under the same paths. */
export function withStagedFiles(
  source: LocatedSource,
  stage: Readonly<Record<string, FileContent>> | undefined,
): LocatedSource {
  if (stage === undefined) return source;
  if (!isRecord(stage)) {
    throw new TypeError('Runtime `stage` must be a map of runtime paths to bytes.');
  }
  const added = Object.entries(stage).map(([path, content]) => [
    canonicalFile(path),
    bytesOf(path, content),
  ]);
  return { ...source, stage: { ...source.stage, ...Object.fromEntries(added) } };
}

function membersOf(source: unknown): PlainRecord {
  if (!isRecord(source)) {
    throw new TypeError('Runtime source must be an object with either `files` or `path`.');
  }
  if ('files' in source && 'path' in source) {
    throw new TypeError('Runtime source must use either `files` or `path`.');
  }
  return source;
}

function locateFiles(files: unknown, entry: unknown): LocatedSource {
  if (!isRecord(files)) {
    throw new TypeError('Runtime source `files` must be a non-empty file map.');
  }
  const keys = Object.keys(files);
  if (keys.length === 0) {
    throw new TypeError('Runtime source `files` must contain at least one file.');
  }
  const entryKey = typeof entry === 'string' ? entry : keys.length === 1 && keys[0];
  if (!entryKey) {
    throw new TypeError('Runtime source `entry` is required when `files` contains multiple files.');
  }
  const keyByPath = new Map<string, string>();
  const staged = keys.map((key) => {
    const path = canonicalFile(key);
    const rival = keyByPath.get(path);
    if (rival !== undefined) {
      throw new TypeError(
        `Runtime source files ${JSON.stringify(rival)} and ${JSON.stringify(key)} resolve to ${path}.`,
      );
    }
    keyByPath.set(path, key);
    return [path, bytesOf(key, files[key])] as const;
  });
  const entryPath = canonicalFile(entryKey);
  if (!keyByPath.has(entryPath)) {
    throw new TypeError(
      `Runtime source entry ${JSON.stringify(entryKey)} must be one of the files keys.`,
    );
  }
  return { file: locatorOf(entryPath), stage: Object.fromEntries(staged) };
}

/** The host answers no request for the root itself, so it is refused here. */
function canonicalFile(path: string): string {
  const canonical = assertRootedPath(path);
  if (canonical === '') {
    throw new TypeError(`Runtime source path ${JSON.stringify(path)} names a folder, not a file.`);
  }
  return canonical;
}

function locatorOf(path: string): GeometryFile {
  return { path: parentPathOf(path), filename: fileNameOf(path) };
}

function bytesOf(key: string, content: unknown): Uint8Array {
  if (typeof content === 'string') return new TextEncoder().encode(content);
  if (content instanceof Uint8Array) return content;
  throw new TypeError(`Runtime source file ${JSON.stringify(key)} must hold text or bytes.`);
}

function isRecord(value: unknown): value is PlainRecord {
  return typeof value === 'object' && value !== null;
}
