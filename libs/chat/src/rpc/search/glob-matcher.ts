import { CodedError } from '@zorlen/core';
import { braceExpand, Minimatch } from 'minimatch';

/** The most alternatives that braces may give one pattern: each is matched by itself. */
const maximumAlternatives = 1000;

/**
 * Tells whether a project's path matches. A pattern without "/" is matched against the names of files in all
 * folders, and dots at the beginnings of names are letters like others.
 */
export function globMatcher(pattern: string): (path: string) => boolean {
  const alternatives = braceExpand(pattern, { braceExpandMax: maximumAlternatives + 1 });
  if (alternatives.length > maximumAlternatives) {
    const message = `The glob pattern has more than ${maximumAlternatives} alternatives in braces.`;
    throw new CodedError('validationError', message);
  }
  const matcher = new Minimatch(pattern, {
    matchBase: true,
    dot: true,
    nocomment: true,
    nonegate: true,
    platform: 'linux', // paths in a project are joined by "/" everywhere
  });
  return (path) => matcher.match(path);
}
