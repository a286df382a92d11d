import { enableCompileCache } from 'node:module';
import { join } from 'node:path';
import { desktopEnvironment } from './environment/desktop-environment.ts';
import { programFolder } from '../version.ts';
import { readSettings } from './settings.ts';
import { packagedBuild, packagedChannel } from './updates/identity/packaged-channel.ts';

const channel = packagedChannel(programFolder);
const environment = desktopEnvironment(process.env, {
  locked: channel !== undefined,
  ...(channel && { channel }),
  build: packagedBuild(programFolder),
});
for (const name of Object.keys(process.env)) if (!(name in environment)) delete process.env[name];
Object.assign(process.env, environment);
// Windows would look for programs in the current folder first, which is that of a model after a double click on it.
process.env['NoDefaultCurrentDirectoryInExePath'] = '1';
const settings = readSettings();
enableCompileCache(join(settings.userData, 'compile-cache'));

// Only what is loaded from here on comes from the cache.
const args = process.argv.slice(2);
if (args[0] === 'prepare') {
  const { runPrepareCommand } = await import('./native-kernels/prepare-command.ts');
  process.exitCode = await runPrepareCommand(args.slice(1), settings);
} else {
  const { bootstrapDesktopApp } = await import('./lifecycle/start.ts');
  await bootstrapDesktopApp(settings, args);
}
