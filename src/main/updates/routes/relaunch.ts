import { spawn } from 'node:child_process';
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { accessSync, constants } from 'node:fs';
import { isAbsolute } from 'node:path';

/** What the runtime of AppImages tells the program inside of itself. */
const appImageRuntimeVariables: ReadonlySet<string> = new Set([
  'APPDIR',
  'APPIMAGE',
  'APPIMAGE_UUID',
  'ARGV0',
  'OWD',
]);

/** Variables with search paths, to which an AppImage may add its own folders. */
const appImageSearchPaths: ReadonlySet<string> = new Set([
  'GI_TYPELIB_PATH',
  'GSETTINGS_SCHEMA_DIR',
  'GST_PLUGIN_SYSTEM_PATH',
  'GST_PLUGIN_SYSTEM_PATH_1_0',
  'LD_LIBRARY_PATH',
  'PATH',
  'PERLLIB',
  'PYTHONPATH',
  'QT_PLUGIN_PATH',
  'XDG_DATA_DIRS',
]);

/** The environment as it was before the running image was started: the next one is mounted elsewhere. */
export function appImageRelaunchEnvironment(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const mount = environment['APPDIR'];
  const isInMount = (entry: string) =>
    mount !== undefined && (entry === mount || entry.startsWith(`${mount}/`));
  const kept: NodeJS.ProcessEnv = {};
  for (const [name, value = ''] of Object.entries(environment)) {
    if (appImageRuntimeVariables.has(name)) continue;
    if (!appImageSearchPaths.has(name)) {
      kept[name] = value;
      continue;
    }
    const entries = value.split(':').filter((entry) => !isInMount(entry));
    if (entries.length > 0) kept[name] = entries.join(':');
  }
  return kept;
}

const BASH = '/bin/bash';

// The waiting shell's input ends with the process that started it.
const appImageRelaunchScript = 'while read -r _; do :; done; exec "$@"';

/** The waiting shells, whose inputs stay open as long as this process lives. */
const relaunchWaiters = new Set<ChildProcess>();

/** Starts the image once this process has ended. Settles when that is sure. */
export async function relaunchAppImage(
  image: string,
  args: readonly string[] = [],
  environment: Readonly<Record<string, string>> = {},
): Promise<void> {
  if (!isAbsolute(image)) throw new Error('AppImage relaunch path must be absolute');
  accessSync(BASH, constants.X_OK);
  const waiter = spawn(BASH, ['-c', appImageRelaunchScript, 'qiv-relaunch', image, ...args], {
    detached: true,
    env: { ...appImageRelaunchEnvironment(process.env), ...environment },
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  await once(waiter, 'spawn');
  waiter.unref();
  relaunchWaiters.add(waiter);
}
