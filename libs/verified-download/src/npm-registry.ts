import { execFile } from 'node:child_process';
import { homedir } from 'node:os';
import { promisify } from 'node:util';

/** The address of the package registry that npm is set to here; nothing where npm doesn't tell. */
export async function npmRegistryAddress(
  patienceMilliseconds: number,
): Promise<string | undefined> {
  try {
    const { stdout } = await promisify(execFile)('npm', ['config', 'get', 'registry'], {
      cwd: homedir(), // a project that came from elsewhere may have settings of its own
      timeout: patienceMilliseconds,
      shell: process.platform === 'win32', // npm is a script there
    });
    const address = new URL(stdout.trim());
    // Old versions of npm tell a password, too. No request takes one in its address, and failures would quote it.
    address.username = '';
    address.password = '';
    return address.href;
  } catch {
    return undefined;
  }
}
