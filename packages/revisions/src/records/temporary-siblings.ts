import { fileNameOf, joinRootedPath, parentPathOf, randomUuid } from '@zorlen/core';

/**
 * Files that stand beside a file of the project while a tree is written into it: "staged" is about to take its place,
 * "backup" is the person's file, moved aside.
 */
export type SiblingRole = 'staged' | 'backup';

const temporarySiblingPattern = /^\.(.+)\.qiv-(\w+)-[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

/** Patterns that keep Git from showing such files. */
export const temporarySiblingIgnores = ['.*.qiv-staged-*', '.*.qiv-backup-*'];

export function temporarySiblingOf(path: string, role: SiblingRole): string {
  const name = `.${fileNameOf(path)}.qiv-${role}-${randomUuid()}`;
  return joinRootedPath(parentPathOf(path), name);
}

/** Returns nothing for any other path. */
export function parseTemporarySibling(
  path: string,
): { readonly originalPath: string; readonly role: SiblingRole } | undefined {
  const [, name, role] = temporarySiblingPattern.exec(fileNameOf(path)) ?? [];
  if (name === undefined || (role !== 'staged' && role !== 'backup')) return undefined;
  return { originalPath: joinRootedPath(parentPathOf(path), name), role };
}
