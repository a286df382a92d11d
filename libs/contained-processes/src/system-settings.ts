import { isSandboxVector, type SandboxVector } from './sandbox-vector.ts';

const mount = ' --proc /proc ';

/**
 * Keeps a sandboxed command on Linux from changing the settings of the whole system, which root may do. One of them names
 * a program that the kernel starts outside of every sandbox. Fails when the command has another form than expected.
 */
export function refuseSystemSettings(
  vector: readonly string[],
  platform = process.platform,
): SandboxVector {
  if (!isSandboxVector(vector)) {
    throw new Error('the sandbox runtime returned a vector Qiv does not recognise.');
  }
  if (platform !== 'linux') return vector;
  const [shell, option, line] = vector;
  const parts = line.split(mount);
  if (parts.length !== 2) {
    throw new Error('the sandbox runtime did not mount /proc once, so it cannot be protected.');
  }
  return [shell, option, parts.join(`${mount}--ro-bind /proc/sys /proc/sys `)];
}
