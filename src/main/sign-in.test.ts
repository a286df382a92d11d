/*
 * Stores different credential files and checks which of them yield a token.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createSignIn } from './sign-in.ts';

test('a damaged credential signs nobody in', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'sign-in-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const credentialPath = join(folder, 'credential');
  const read = async (stored: string) => {
    await writeFile(credentialPath, stored);
    const signIn = createSignIn({ credentialPath, log: { log: () => undefined } });
    // Until the file has been read, token() gives undefined even for a good credential.
    await signIn.ready;
    return signIn.token();
  };
  // The newline at the end is trimmed, while one in the middle makes the credential invalid.
  expect(await read('token\n')).toBe('token');
  expect(await read('token\nrest')).toBeUndefined();
  expect(await read('')).toBeUndefined();
});
