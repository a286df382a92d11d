import { spawn } from 'node:child_process';
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { readlinkSync, rmSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { BrowserPipe } from './browser-pipe.ts';

const ANSWER_MILLISECONDS = 180_000; // its first start on a busy computer took more than a minute

// A browser that hangs must not keep the program from ending, but a slow one still writes what pages stored.
const CLOSE_MILLISECONDS = 30_000;

export interface BrowserOptions {
  profile: string;
  headless: boolean;
}

export interface RunningBrowser {
  program: string;
  child: ChildProcess;
  pipe: BrowserPipe;
}

/** Starts the first of the programs that is a browser and can be driven. */
export async function launchBrowser(
  programs: readonly string[],
  args: readonly string[],
): Promise<RunningBrowser | undefined> {
  for (const program of programs) {
    const child = spawn(program, ['--remote-debugging-pipe', ...args], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      detached: process.platform !== 'win32', // Ctrl+C in a terminal would close pages that still save
    });
    child.on('error', () => {}); // then it has no process id
    const pipe = new BrowserPipe(child);
    if (child.pid !== undefined && (await answers(pipe))) return { program, child, pipe };
    child.kill('SIGKILL');
  }
  return undefined;
}

/**
 * A browser that was killed leaves its lock on the profile, with the name of the computer. Once that has another name, as
 * in another network, the next browser takes the profile for one that is in use elsewhere, and doesn't start. Only for the
 * one process that uses the profile.
 */
export function unlockProfile(profile: string): void {
  const lock = join(profile, 'SingletonLock');
  try {
    const holder = readlinkSync(lock).replace(/-\d+$/, '');
    if (holder !== hostname()) rmSync(lock);
  } catch {
    // There is none, as on Windows.
  }
}

export async function closeBrowser({ child, pipe }: RunningBrowser): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  const exit = once(child, 'exit');
  pipe.browser.send('Browser.close').catch(() => {});
  const patience = setTimeout(() => child.kill('SIGKILL'), CLOSE_MILLISECONDS);
  await exit;
  clearTimeout(patience);
}

/** Also opens a further window: a second start hands its arguments to the running browser. */
export function windowArguments({ profile, headless }: BrowserOptions, page: string): string[] {
  return [
    ...profileArguments(profile),
    '--disable-quic',
    '--class=Qiv',
    '--enable-unsafe-swiftshader', // 3D on computers without a GPU; only our own pages run here
    ...(headless ? ['--headless=new', page] : [`--app=${page}`]),
  ];
}

/** Nobody listens here, and browsers don't even dial this port. */
const NOWHERE = 'http://127.0.0.1:1';

const unusedFeatures = [
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  // Pages for an address bar that no window of ours has. They would load at the same time as ours, which took 0.3 s longer.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
];

/** Keeps the browser from doing more than it is asked for. */
export function profileArguments(profile: string): string[] {
  return [
    `--user-data-dir=${profile}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    // Chromium 156 asks its maker for accounts, updates, the time and models all the same.
    `--gaia-url=${NOWHERE}`,
    `--component-updater=url-source=${NOWHERE}`,
    '--test-type', // or a bar across each window warns of arguments such as these
    `--disable-features=${unusedFeatures.join()}`,
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []), // it can't be had as root
  ];
}

async function answers(pipe: BrowserPipe): Promise<boolean> {
  const answer = pipe.browser.send('Browser.getVersion').then(
    () => true,
    () => false,
  );
  return Promise.race([answer, delay(ANSWER_MILLISECONDS, false, { ref: false })]);
}
