import { createFileSecretVault } from './file-vault.ts';
import { createKeychainSecretVaultWith, runSecurityTool } from './keychain-vault.ts';
import type { SecretVault } from './vault.ts';

export type { SecretVault } from './vault.ts';

/**
 * The keychain where there is one; else a file that only its owner can read. Each process needs a folder
 * of its own, since the file's writers wait for each other only within one.
 */
export function openSecretVault({
  directory,
  env,
}: {
  readonly directory: string;
  readonly env: NodeJS.ProcessEnv;
}): SecretVault {
  // A keychain asks its person, whom a test or a server doesn't have.
  const wantsFile = env['QIV_SECRETS'] === 'file';
  return process.platform === 'darwin' && !wantsFile
    ? createKeychainSecretVaultWith(runSecurityTool)
    : createFileSecretVault(directory);
}
