import { CodedError } from './errors.ts';

/** A path that no rooted operation accepts: outside the grammar, or leading out of its root. */
export class VirtualPathError extends CodedError {}

/**
 * The canonical spelling of a path below a root: segments joined by "/", the root itself "".
 *
 * "." and repeated slashes vanish and ".." steps up, but never past the root. Absolute paths, backslashes
 * and control characters are refused, so that one spelling means one file on every platform.
 */
export function assertRootedPath(path: string): string {
  if (typeof path !== 'string' || /[\\\u0000-\u001f\u007f]/.test(path)) {
    throw new VirtualPathError('INVALID_PATH', `Not a project path: ${JSON.stringify(path)}`);
  }
  if (!oddSegment.test(path)) return path;
  const segments: string[] = [];
  let leaves = path.startsWith('/');
  for (const segment of path.split('/')) {
    if (segment === '' || segment === '.') continue;
    if (segment !== '..') segments.push(segment);
    else if (segments.pop() === undefined) leaves = true;
  }
  if (leaves) {
    throw new VirtualPathError(
      'PATH_OUTSIDE_ROOT',
      `The path leaves its root: ${JSON.stringify(path)}`,
    );
  }
  return segments.join('/');
}

/** Nearly every path is canonical already. */
const oddSegment = /(?:^|\/)\.{0,2}(?:\/|$)/;

// The helpers below take canonical paths.

export function parentPathOf(path: string): string {
  return path.slice(0, Math.max(0, path.lastIndexOf('/')));
}

export function fileNameOf(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1);
}

export function joinRootedPath(folder: string, name: string): string {
  return folder === '' ? name : `${folder}/${name}`;
}

/** The ways in which a disk may have the same name: what was packed on a Mac has the dots of an "ö" apart. */
export function spellingsOf(path: string): string[] {
  return [...new Set([path, path.normalize('NFC'), path.normalize('NFD')])];
}

/** Whether the path is the folder itself or lies below it. */
export function isAtOrBelow(path: string, folder: string): boolean {
  return folder === '' || path === folder || path.startsWith(`${folder}/`);
}
