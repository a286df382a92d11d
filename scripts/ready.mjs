// Brings what the commands need. It runs before them with whatever Node.js the machine has, so it
// stays plain JavaScript that Node.js 20 reads; everything after it runs with the pinned one.
import { spawn, spawnSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs';
import { connect } from 'node:net';
import { homedir } from 'node:os';
import { delimiter, dirname, join, sep } from 'node:path';
import { fileURLToPath } from 'node:url';

const isWindows = process.platform === 'win32';
const root = join(dirname(fileURLToPath(import.meta.url)), '..');
const modules = join(root, 'node_modules');
const replaced = join(root, '.replaced');

const folders = [
  root,
  // The circuit compiler needs other versions of packages than the rest of the application.
  join(root, 'packages', 'plugins', 'tscircuit', 'libraries'),
  // Their newest versions need each other's packages in versions of their own.
  join(root, 'libs', 'external-agents', 'adapters'),
].filter(lacksPackages);
if (folders.length > 0 && (await isInUse())) {
  console.error('An older Qiv is still running. Quit it, then start again.');
  process.exit(1);
}
if (isWindows) removeReplaced();
if (folders.length > 0) console.log('Installing packages …');
if (isWindows && folders.includes(root)) moveRunningNode();
const results = await Promise.all(folders.map(installPackages)); // mostly they wait for the network and the disk
if (!results.every(Boolean)) process.exit(1);
requireNode();
if (process.argv.includes('--test-programs')) installTestPrograms();

/** Whether a running Qiv would lose its packages, or wouldn't let this one start. */
async function isInUse() {
  const { program, address } = readInstance();
  if (!address || (program !== root && process.env.npm_lifecycle_event !== 'prestart')) {
    return false;
  }
  return new Promise((resolve) => {
    const socket = connect(address, () => {
      socket.destroy();
      resolve(true);
    });
    socket.on('error', () => resolve(false)); // it has ended
  });
}

/** What the last Qiv has left in its data folder, which "src/main/settings.ts" chooses in the same way. */
function readInstance() {
  const { QIV_USER_DATA: chosen, APPDATA: roaming, XDG_CONFIG_HOME: config } = process.env;
  const home = homedir();
  const usual = {
    win32: roaming ?? join(home, 'AppData', 'Roaming'),
    darwin: join(home, 'Library', 'Application Support'),
  };
  const folder =
    chosen ?? join(usual[process.platform] ?? (config || join(home, '.config')), 'Qiv');
  const read = (name) => {
    try {
      return readFileSync(join(folder, name), 'utf8');
    } catch {
      return undefined;
    }
  };
  return { program: read('instance-program'), address: read('instance-address') };
}

function lacksPackages(folder) {
  const lock = join(folder, 'package-lock.json');
  // npm writes this file last, so it is missing after an install that was cut short.
  const installed = join(folder, 'node_modules', '.package-lock.json');
  if (!existsSync(installed) || statSync(installed).mtimeMs < statSync(lock).mtimeMs) return true;
  return folder === root && !findsOwnPackages();
}

/** On Windows, npm's links to our own packages name the folder in which the clone once lay. */
function findsOwnPackages() {
  try {
    const own = realpathSync.native(join(modules, '@zorlen', 'core'));
    return own.startsWith(realpathSync.native(root) + sep);
  } catch {
    return false;
  }
}

/**
 * This script may run by the Node.js in "node_modules", which npm is about to remove. Windows removes no program that runs,
 * but lets it be moved.
 */
function moveRunningNode() {
  const node = join(modules, 'node');
  if (!existsSync(node)) return;
  const programs = readdirSync(node, { recursive: true }).filter((path) =>
    /\bnode\.exe$/.test(path),
  );
  mkdirSync(replaced, { recursive: true });
  programs.forEach((path, index) => {
    renameSync(join(node, path), join(replaced, `${Date.now()}-${index}.exe`));
  });
}

function removeReplaced() {
  try {
    rmSync(replaced, { recursive: true, force: true });
  } catch {
    // A copy of Qiv still runs by it. The next start tries again.
  }
}

/** The package "node" has no build for some systems. Then everything runs with the computer's own Node.js. */
function requireNode() {
  if (existsSync(join(modules, 'node', 'bin', isWindows ? 'node.exe' : 'node'))) return;
  const { optionalDependencies } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  const pinned = optionalDependencies.node;
  const { stdout } = spawnSync('node --version', {
    encoding: 'utf8',
    env: { ...process.env, PATH: join(modules, '.bin') + delimiter + process.env.PATH },
    shell: true,
  });
  if (isAtLeast(stdout.trim().replace('v', ''), pinned)) return;
  if (process.platform === 'linux') {
    // It has a build, which wasn't reached. The next start has npm try again.
    rmSync(join(modules, '.package-lock.json'), { force: true });
    console.error(
      `Node.js ${pinned} wasn’t downloaded. Start Qiv again, or get it from nodejs.org.`,
    );
  } else {
    console.error(
      `Qiv needs Node.js ${pinned} or newer. Install it from nodejs.org, then start Qiv again.`,
    );
  }
  process.exit(1);
}

function isAtLeast(version, wanted) {
  const [found, least] = [version, wanted].map((text) => text.split('.').map(Number));
  const index = least.findIndex((number, at) => number !== found[at]);
  return index < 0 || found[index] > least[index];
}

function installPackages(folder) {
  const npm = spawn('npm ci --no-audit --no-fund --loglevel=error', {
    cwd: folder,
    stdio: 'inherit',
    shell: true, // npm is a script on Windows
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
  const otherBrowsers = [
    { names: ['firefox-esr'], debian: 'firefox-esr' },
    { names: ['WebKitWebDriver'], debian: 'webkit2gtk-driver' },
    { names: ['Xvfb'], debian: 'xvfb' },
  ];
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
    // These take a minute, so the tests in them are run only by "npm run test:browsers".
    ...(process.argv.includes('--other-browsers') ? otherBrowsers : []),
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
  const folders = (process.env.PATH ?? '').split(delimiter);
  const endings = isWindows ? ['.exe', '.cmd'] : [''];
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
