import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isPlainRecord } from '@zorlen/core';
import type { ReleaseChannel } from './release.ts';

/** What a released copy was built for, by its package record. Sources don't have it. */
export function packagedChannel(programFolder: string): ReleaseChannel | undefined {
  const record: unknown = JSON.parse(readFileSync(join(programFolder, 'package.json'), 'utf8'));
  const build = isPlainRecord(record) ? record['qivDesktop'] : undefined;
  if (!isPlainRecord(build)) return undefined;
  return build['channel'] === 'staging' ? 'staging' : 'production';
}
