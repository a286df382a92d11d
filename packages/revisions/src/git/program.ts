import { access, constants, stat } from 'node:fs/promises';
import { delimiter, isAbsolute, join } from 'node:path';

/**
 * Returns the whole path of a program, which is looked up in PATH alone. On Windows, Node.js would first take one from the
 * folder that the program is to work in, and a project's folder may come from anybody.
 */
export async function findProgram(name: string): Promise<string> {
  const fileName = process.platform === 'win32' ? `${name}.exe` : name;
  for (const folder of (process.env['PATH'] ?? '').split(delimiter)) {
    if (!isAbsolute(folder)) continue; // it would depend on where somebody works
    const path = join(folder, fileName);
    if (await isProgram(path)) return path;
  }
  throw new Error(`${name} is in no folder of PATH.`);
}

async function isProgram(path: string): Promise<boolean> {
  try {
    await access(path, constants.X_OK);
    return (await stat(path)).isFile();
  } catch {
    return false;
  }
}
