// Brings what the commands need. It runs before them with whatever Node.js the machine has, so it
// stays plain JavaScript that Node.js 20 reads; everything after it runs with the pinned one.
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');

const folders = [
  root,
  // The circuit compiler needs other versions of packages than the rest of the application.
  join(root, 'packages', 'plugins', 'tscircuit', 'libraries'),
  // Their newest versions need each other's packages in versions of their own.
  join(root, 'libs', 'external-agents', 'adapters'),
].filter(lacksPackages);
if (folders.length > 0) console.log('Installing packages …');
const results = await Promise.all(folders.map(installPackages)); // mostly they wait for the network and the disk
if (!results.every(Boolean)) process.exit(1);
if (process.argv.includes('--test-programs')) installTestPrograms();

function lacksPackages(folder) {
  const lock = join(folder, 'package-lock.json');
  // npm writes this file last, so it is missing after an install that was cut short.
  const installed = join(folder, 'node_modules', '.package-lock.json');
  return !existsSync(installed) || statSync(installed).mtimeMs < statSync(lock).mtimeMs;
}

function installPackages(folder) {
  const npm = spawn('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: folder,
    stdio: 'inherit',
    shell: process.platform === 'win32', // npm is a script there
  });
  return new Promise((resolve) => {
    npm.on('error', (error) => {
      console.error(error.message);
      resolve(false);
    });
    npm.on('exit', (code) => resolve(code === 0));
  });
}

function installTestPrograms() {
  const missing = [
    { names: ['chromium', 'google-chrome', 'microsoft-edge', 'brave-browser'], debian: 'chromium' },
    { names: ['openssl'], debian: 'openssl' }, // for certificates of servers on this computer
    { names: ['git-lfs'], debian: 'git-lfs' },
    { names: ['bwrap'], debian: 'bubblewrap' },
    { names: ['socat'], debian: 'socat' },
    { names: ['rg'], debian: 'ripgrep' },
    { names: ['zsh'], debian: 'zsh' },
    { names: ['vsftpd'], debian: 'vsftpd' },
    { names: ['ffmpeg'], debian: 'ffmpeg' },
    { names: ['mosquitto'], debian: 'mosquitto' },
    // What models in Python need beside /usr/bin
    { names: ['../lib/python3/dist-packages/pip'], debian: 'python3-pip' },
    { names: librariesNamed('libGL.so.1'), debian: 'libgl1' },
    { names: librariesNamed('libX11.so.6'), debian: 'libx11-6' },
  ].filter(({ names }) => !names.some(isOnPath));
  if (missing.length === 0) return;

  const packages = missing.map(({ debian }) => debian);
  const mayInstall = process.getuid?.() === 0 && isOnPath('apt-get');
  if (mayInstall) {
    console.log(`Installing ${packages.join(', ')} for the tests …`);
    const installed =
      run('apt-get', ['update', '-qq']) &&
      run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...packages]);
    if (installed) return;
  }
  console.warn(
    `Tests that need ${packages.join(' or ')} are skipped. To run them too: ` +
      `sudo apt-get install ${packages.join(' ')}`,
  );
}

function librariesNamed(name) {
  return ['x86_64', 'aarch64'].map((processor) => `../lib/${processor}-linux-gnu/${name}`);
}

function isOnPath(name) {
  const folders = (process.env.PATH ?? '').split(process.platform === 'win32' ? ';' : ':');
  const endings = process.platform === 'win32' ? ['.exe', '.cmd'] : [''];
  return folders.some((folder) =>
    endings.some((ending) => existsSync(join(folder, name + ending))),
  );
}

function run(program, args) {
  const { status } = spawnSync(program, args, {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });
  return status === 0;
}
