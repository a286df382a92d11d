import { codeOf } from '@zorlen/core';

const codes: ReadonlySet<string | undefined> = new Set([
  'EPERM',
  'EACCES',
  'ENOTSUP',
  'EOPNOTSUPP',
  'ENOSYS',
  'EINVAL',
  'EMLINK',
]);

/** Whether a link failed because the disk has none, such as a memory card or a network share. */
export function lacksHardLinks(error: unknown): boolean {
  return codes.has(codeOf(error));
}
