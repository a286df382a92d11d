/*
 * Brings a model's entry file into a single form, folder and name apart, and joins that form into
 * one path.
 */
import { assertRootedPath, fileNameOf, joinRootedPath, parentPathOf } from '@zorlen/core';
import type { GeometryFile } from '../../contracts/document-protocol/values.ts';

/** The one spelling of a model's entry file. */
export function canonicalGeometryFile({ path, filename }: GeometryFile): GeometryFile {
  const folder = assertRootedPath(path);
  // Refuses an empty name, "." and "..", and names with a slash or backslash; "..." passes.
  if (/^\.{0,2}$|[/\\]/.test(filename)) {
    throw new TypeError(
      'Runtime geometry files require a rooted directory path and basename filename',
    );
  }
  const entryPath = assertRootedPath(joinRootedPath(folder, filename));
  return { path: parentPathOf(entryPath), filename: fileNameOf(entryPath) };
}

/** Takes a canonical file. */
export function entryPathOf({ path, filename }: GeometryFile): string {
  return joinRootedPath(path, filename);
}
