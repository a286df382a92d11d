import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isPlainRecord } from '@zorlen/core';

const desktopHostBuildFileName = 'host-build.json';
const buildPattern = /^[0-9a-f]{12}$/;

/** Tells one build of a version from another. It is empty for copies that weren't built. */
export function readDesktopHostBuild(folder: string): string {
  try {
    const record: unknown = JSON.parse(
      readFileSync(join(folder, desktopHostBuildFileName), 'utf8'),
    );
    const build = isPlainRecord(record) ? record['build'] : undefined;
    return typeof build === 'string' && buildPattern.test(build) ? build : '';
  } catch {
    return '';
  }
}
