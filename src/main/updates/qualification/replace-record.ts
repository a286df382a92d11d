import { renameSync } from 'node:fs';
import { codeOf } from '@zorlen/core';

const qualificationRecordReplaceBoundMilliseconds = 5000;
const qualificationRecordReplacePauseMilliseconds = 50;

/** What Windows says while somebody else, such as a virus scanner, has the file open. */
const sharingViolations: ReadonlySet<string> = new Set(['EACCES', 'EBUSY', 'EPERM']);

export interface ReplaceSeams {
  readonly rename?: typeof renameSync;
  readonly now?: () => number;
  readonly pause?: (milliseconds: number) => void;
  readonly platform?: NodeJS.Platform;
}

/** Puts the new record in place of the old one before the next line runs. */
export function replaceQualificationRecord(
  source: string,
  target: string,
  {
    rename = renameSync,
    now = () => performance.now(),
    pause = pauseSynchronously,
    platform = process.platform,
  }: ReplaceSeams = {},
): void {
  const deadline = now() + qualificationRecordReplaceBoundMilliseconds;
  while (true) {
    try {
      rename(source, target);
      return;
    } catch (error) {
      const isHeldOpen = platform === 'win32' && sharingViolations.has(codeOf(error) ?? '');
      if (!isHeldOpen || now() >= deadline) throw error;
      pause(qualificationRecordReplacePauseMilliseconds);
    }
  }
}

function pauseSynchronously(milliseconds: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds);
}
