  const address = await npmRegistryAddress();
  return address === undefined ? undefined : new URL(address).origin;
import { npmRegistryAddress } from '@zorlen/verified-download/npm-registry';

/** The origin of the package registry that npm is set to here; nothing where npm doesn't tell. */
export async function packageRegistryOrigin(): Promise<string | undefined> {
  try {
    const { stdout } = await promisify(execFile)('npm', ['config', 'get', 'registry'], {
      timeout: ANSWER_MILLISECONDS,
      shell: process.platform === 'win32', // npm is a script there
    });
    return new URL(stdout.trim()).origin;
  } catch {
    return undefined;
  }
}
