import { open, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { randomUuid } from '@zorlen/core';
import { importModule, type ExecutedModule } from './execute-code.ts';

const executeFilePrefix = 'qiv-model-';
let executions = 0;

export async function executeCodeFromFile(code: string): Promise<ExecutedModule> {
  const folder = await realpath(tmpdir()); // stack frames carry the folder's real name
  executions += 1;
  const random = randomUuid().slice(0, 8);
  const name = `${executeFilePrefix}${process.pid}-${executions}-${random}.mjs`;
  const path = join(folder, name);
  const entryUrl = pathToFileURL(path).href;

  // Others may write to the folder too: nothing that is there already is used, and nobody else reads it.
  const file = await open(path, 'wx', 0o600);
  try {
    await file.writeFile(code).finally(() => file.close());
    return await importModule(entryUrl);
  } finally {
    await rm(path, { force: true }).catch(() => undefined); // the code has run all the same
  }
}
