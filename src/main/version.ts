import { readFileSync } from 'node:fs';

const packageFile = new URL('../../package.json', import.meta.url);

/** The version of this copy of Qiv. */
export const { version } = JSON.parse(readFileSync(packageFile, 'utf8')) as { version: string };
