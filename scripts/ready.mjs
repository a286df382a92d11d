// Brings what the commands need. It runs before them with whatever Node.js the machine has, so it
// stays plain JavaScript that Node.js 20 reads; everything after it runs with the pinned one.
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  copyFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs';
import { rm } from 'node:fs/promises';
import { connect, createServer } from 'node:net';
import { homedir, tmpdir } from 'node:os';
import { delimiter, dirname, join, resolve, sep } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';

const isWindows = process.platform === 'win32';
const root = join(dirname(fileURLToPath(import.meta.url)), '..');
const modules = join(root, 'node_modules');
export const pinnedNode = join(modules, 'node', 'bin', isWindows ? 'node.exe' : 'node');
const replaced = join(root, '.replaced');
const atomicLibrary = isOnPath('apt-get') ? 'libatomic1' : 'libatomic'; // its package

const installs = [
  root,
  // The circuit compiler needs other versions of packages than the rest of the application.
  join(root, 'packages', 'plugins', 'tscircuit', 'libraries'),
  // Their newest versions need each other's packages in versions of their own.
  join(root, 'libs', 'external-agents', 'adapters'),
];
// Here a start listens while it installs packages. Paths of sockets must be short, and those of clones may be long.
const clone = createHash('sha256').update(`${process.getuid?.()} ${root}`).digest('hex');
const installAddress = join(tmpdir(), `qiv-install-${clone.slice(0, 16)}`);
if (!isWindows) {
  await outwaitOtherInstall();
  await Promise.all(installs.map(settleFormer)); // an install may have been cut short
}
const folders = installs.filter(lacksPackages);
if (folders.length > 0 && (await isInUse())) {
  console.error('An older Qiv is still running. Quit it, then start again.');
  process.exit(1);
}
await bringSystemPackages();
if (isWindows) removeReplaced();
const letOthersGoOn = !isWindows && folders.length > 0 ? keepOthersWaiting() : undefined;
if (folders.length > 0) console.log('Installing packages …');
if (isWindows && folders.includes(root)) moveRunningNode();
const results = await Promise.all(folders.map(installPackages)); // mostly they wait for the network and the disk
letOthersGoOn?.();
const missed = folders.filter((_, index) => !results[index]);
if (missed.length > 0) {
  console.error(
    'Some packages weren’t installed. Without a network, start again once you have one.',
  );
  if (canStartWithout(missed)) {
    console.error('Until then, circuits can’t be built, and agents of other makers can’t answer.');
  } else {
    if (!isWindows && installs.every((folder) => existsSync(keptLock(folder)))) {
      console.error('Until then, the version that you had still starts: git switch --detach @{1}');
    }
    process.exit(1);
  }
}
requireNode();
installs.filter((folder) => !missed.includes(folder)).forEach(keepLock);

/**
 * Whoever ran "npm ci" and left for a train has only the packages of the root, and all else works with these. Outdated ones
 * won't do: what they build would be kept as if the new ones had built it.
 */
function canStartWithout(missed) {
  return (
    process.env.npm_lifecycle_event === 'start' &&
    missed.every((folder) => folder !== root && !existsSync(installedList(folder)))
  );
}

/** People start again where nothing seems to happen. An npm that fails would remove what another start has put back. */
function outwaitOtherInstall() {
  return new Promise((resolve) => {
    const other = connect(installAddress, () => {
      console.log('Another start is installing packages. Waiting for it …');
    });
    other.on('error', () => {}); // there is none
    other.on('close', resolve);
  });
}

function keepOthersWaiting() {
  const others = new Set();
  const server = createServer((other) => others.add(other.on('error', () => {})));
  server.on('error', () => {}); // then they don't wait
  rmSync(installAddress, { force: true }); // a start that was ended has left it
  server.listen(installAddress);
  return () => {
    server.close();
    for (const other of others) other.destroy();
  };
}

/** Whether a running Qiv would lose its packages, or wouldn't let this one start. */
async function isInUse() {
  const { program, address } = readInstance();
  if (!address || (program !== root && process.env.npm_lifecycle_event !== 'start')) {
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
  const installed = installedList(folder);
  if (!existsSync(installed)) return true;
  if (isOlder(installed, lock) && !isInstalledLock(folder)) return true;
  return folder === root && !findsOwnPackages();
}

/** npm writes this file last, so it is missing after an install that was cut short. */
function installedList(folder) {
  return join(folder, 'node_modules', '.package-lock.json');
}

/** Git writes the lock anew when people switch branches and back, and a copied folder may have it younger than the packages. */
function isInstalledLock(folder) {
  const kept = keptLock(folder);
  if (!existsSync(kept) || isOlder(kept, installedList(folder))) return false;
  return readFileSync(kept).equals(readFileSync(join(folder, 'package-lock.json')));
}

function keepLock(folder) {
  const kept = keptLock(folder);
  if (existsSync(kept) && !isOlder(kept, installedList(folder))) return;
  try {
    rmSync(kept, { force: true }); // a copy of the folder may share its files
    copyFileSync(join(folder, 'package-lock.json'), kept);
  } catch {
    // Somebody else installed Qiv here, and looks after its packages.
  }
}

/** The lock by which the packages were installed. */
function keptLock(folder) {
  return join(folder, 'node_modules', '.installed-lock.json');
}

function isOlder(path, other) {
  return statSync(path).mtimeMs < statSync(other).mtimeMs;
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
  if (existsSync(pinnedNode)) return;
  const { optionalDependencies } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  const pinned = optionalDependencies.node;
  const { stdout } = spawnSync('node --version', {
    encoding: 'utf8',
    env: { ...process.env, PATH: join(modules, '.bin') + delimiter + process.env.PATH },
    shell: true,
  });
  if (isAtLeast(stdout.trim().replace('v', ''), pinned)) return;
  if (existsSync(join(modules, 'node', 'package.json'))) {
    // People set npm to run no scripts of packages (`ignore-scripts`). This one puts the program there.
    spawnSync('npm rebuild node --ignore-scripts=false', {
      cwd: root,
      stdio: ['ignore', 'ignore', 'inherit'],
      shell: true,
    });
    if (existsSync(pinnedNode)) return;
  }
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

/**
 * npm removes all packages before it fetches others, and people on a train would be left with none. So the former ones lie
 * aside until it is done. Windows moves no folder of a program that runs.
 */
async function installPackages(folder) {
  if (!isWindows && existsSync(installedList(folder))) setFormerAside(folder);
  const npm = spawn('npm ci --no-audit --no-fund --loglevel=error', {
    cwd: folder,
    stdio: 'inherit',
    shell: true, // npm is a script on Windows
  });
  const isDone = await new Promise((resolve) => {
    npm.on('error', (error) => {
      console.error(error.message);
      resolve(false);
    });
    npm.on('exit', (code) => resolve(code === 0));
  });
  if (!isWindows) await settleFormer(folder);
  return isDone;
}

function setFormerAside(folder) {
  if (lstatSync(join(folder, 'node_modules')).isSymbolicLink()) return; // it stays one
  const { workspaces = [] } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
  const parts = workspaces.flatMap((pattern) => {
    if (!pattern.endsWith('/*')) return pattern;
    const parent = dirname(pattern);
    return readdirSync(join(folder, parent)).map((name) => join(parent, name));
  });
  try {
    mkdirSync(formerOf(folder), { recursive: true });
    for (const part of ['', ...parts]) {
      const path = join(part, 'node_modules');
      if (!existsSync(join(folder, path))) continue;
      renameSync(join(folder, path), join(formerOf(folder), encodeURIComponent(path)));
    }
  } catch {
    // A container may have them on a disk of their own, where npm replaces them all the same.
  }
}

/** Puts the former packages back where npm hasn't brought others. */
async function settleFormer(folder) {
  const former = formerOf(folder);
  if (!existsSync(former)) return;
  const list = join(former, 'node_modules', '.package-lock.json');
  if (existsSync(list) && !existsSync(installedList(folder))) {
    const names = readdirSync(former).filter((name) => name !== 'node_modules');
    // The folder's own come last, since their list tells that all are there.
    for (const name of [...names, 'node_modules']) {
      const path = join(folder, decodeURIComponent(name));
      if (!existsSync(dirname(path))) continue; // this version has no such folder
      await rm(path, { recursive: true, force: true });
      renameSync(join(former, name), path);
    }
  }
  await rm(list, { force: true }); // what is left of the others, should this be cut short, is never put back
  await rm(former, { recursive: true, force: true });
}

function formerOf(folder) {
  return join(folder, '.replaced');
}

/** Brings what npm doesn't have, or tells at once how to get it. */
async function bringSystemPackages() {
  const { programs, libraries } = systemNeeds();
  const findMissing = () => [
    ...new Set([
      ...Object.keys(libraries).flatMap((name) => (hasLibrary(name) ? [] : libraries[name])),
      ...Object.keys(programs).flatMap((name) => (isOnPath(name) ? [] : programs[name])),
    ]),
  ];
  let missing = findMissing();
  if (missing.length > 0 && (await installByApt(missing))) missing = findMissing();
  if (missing.length === 0) return;

  const required = process.env.CI ? missing : missing.filter((name) => name === atomicLibrary);
  if (required.length > 0) {
    const others = missing.filter((name) => !required.includes(name));
    const ofTests = others.length > 0 ? `, and its tests ${others.join(', ')}` : '';
    console.error(`Qiv needs ${required.join(', ')} here${ofTests}. ${wayToInstall(missing)}`);
    process.exit(1);
  }
  console.warn(`Tests that need ${missing.join(' or ')} are skipped. ${wayToInstall(missing)}`);
}

/** Programs and libraries, each with its package. */
function systemNeeds() {
  const needs = { programs: {}, libraries: {} };
  // Small systems don't have it. The pinned Node.js can't start without, and npm would fail after some minutes.
  if (process.platform === 'linux') needs.libraries['libatomic.so.1'] = atomicLibrary;
  if (process.argv.includes('--test-programs')) {
    const path = join(root, 'libs', 'core', 'src', 'testing', 'needs.json');
    const { programs, libraries } = JSON.parse(readFileSync(path, 'utf8'));
    Object.assign(needs.programs, programs);
    Object.assign(needs.libraries, libraries);
  }
  // These take a minute, so the tests in them are run only by "npm run test:browsers".
  if (process.argv.includes('--other-browsers')) {
    needs.programs['firefox-esr'] = 'firefox-esr';
    needs.programs.WebKitWebDriver = 'webkit2gtk-driver';
    needs.programs.Xvfb = 'xvfb';
  }
  return needs;
}

function wayToInstall(packages) {
  const install = `Install ${packages.length > 1 ? 'them' : 'it'}`;
  return isOnPath('apt-get')
    ? `${install}: sudo apt install ${packages.join(' ')}`
    : `${install} with the package manager of your system.`;
}

function hasLibrary(name) {
  try {
    process.dlopen({ exports: {} }, name);
  } catch (error) {
    return !error.message.includes('cannot open shared object'); // it is no module of Node.js, which doesn't matter
  }
  return true;
}

function isOnPath(name) {
  // Servers lie in "/usr/sbin", where ordinary users don't look.
  const folders = [...(process.env.PATH ?? '').split(delimiter), '/usr/sbin'];
  const endings = isWindows ? ['.exe', '.cmd'] : [''];
  return folders.some((folder) =>
    endings.some((ending) => existsSync(resolve(folder, name + ending))),
  );
}

/** Installs packages of Debian and its relatives, if that is allowed. */
async function installByApt(packages) {
  if (process.getuid?.() !== 0 || !isOnPath('apt-get')) return false;
  console.log(`Installing ${packages.join(', ')} …`);
  await runApt(['update']); // another source of packages may fail, and these be had all the same
  return runApt(['install', '-y', '--no-install-recommends', ...packages]);
}

/** New machines update themselves in their first minutes, and nobody else can install anything meanwhile. */
async function runApt(args) {
  const giveUpAt = Date.now() + 10 * 60_000;
  for (let isWaiting = false; ; isWaiting = true) {
    const { status, stderr } = spawnSync('apt-get', ['-qq', ...args], {
      stdio: ['ignore', 'ignore', 'pipe'],
      encoding: 'utf8',
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive', LC_ALL: 'C' },
    });
    if (status === 0) return true;
    if (!stderr.includes('Could not get lock') || Date.now() > giveUpAt) {
      console.error(stderr.trim());
      return false;
    }
    if (!isWaiting) console.log('The system installs something else. Waiting for it …');
    await wait(2000);
  }
}
