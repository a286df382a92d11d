import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

/** Where this copy of Qiv lies. */
export const programFolder = fileURLToPath(new URL('..', import.meta.url));

/** The version of this copy of Qiv. */
export const { version } = JSON.parse(
  readFileSync(join(programFolder, 'package.json'), 'utf8'),
) as { version: string };
