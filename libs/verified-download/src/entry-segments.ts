import { refused } from './archive-error.ts';

/** The folders and the name of an archive's member. Refuses what would lead out of the archive, on any system. */
export function entrySegments(name: string, archive: 'Tar' | 'Zip'): string[] {
  const segments = name.split('/').filter((segment) => segment !== '' && segment !== '.');
  if (name.startsWith('/') || /[\\\0]|^[A-Za-z]:/.test(name) || segments.includes('..')) {
    throw refused('unsafe-path', `${archive} member '${name}' has an unsafe path.`, name);
  }
  return segments;
}
