/*
 * Plays a mill, its link and its host on fake timers, and holds `MachineStops` to what people are
 * told and what the mill does. Every 500 ms a report puts a new map into `entries`, which makes
 * the open page judge its stops again; its commands go back through `ask` and `stop` to the same
 * `mill` and `faults`. A reload replaces the page alone, while mill, reports and storage go on.
 * Waits end as a test advances the clock.
 */
import { signal } from '@preact/signals';
import { createRandom } from '@zorlen/core/testing';
import type {
  MachineDirectoryEntries,
  MachineDirectoryEntry,
  MachineOperations,
} from '@zorlen/runtime/machines';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Scope } from '../scope.ts';
import { MachineStops } from './stops.ts';
import { warningOfStop } from './words.ts';

type Receipt = Awaited<ReturnType<MachineOperations['stop']>>;

const REPORTS_EVERY = 500; // milliseconds

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A mill that works on by itself, the link to it, and the host that may begin anew. */
function createShop() {
  const entries = signal<MachineDirectoryEntries>();
  const mill = { program: 'part.nc' as string | undefined, stops: 0 };
  // `isCut` holds back commands and reports alike. With `losesAnswers` the mill does stop, but the
  // answer is 'unknown' after 30 seconds.
  const faults = { isCut: false, losesAnswers: false };
  let hostIsUpAt = 0;
  let heardAt = Date.now();
  const isHostUp = () => Date.now() >= hostIsUpAt;
  const answer = (status: string): Receipt => ({ status, reason: '', message: '' }) as never;
  const wait = (milliseconds: number) =>
    new Promise<void>((resolve) => setTimeout(resolve, milliseconds));

  const stop = async (): Promise<Receipt> => {
    if (!isHostUp()) {
      await wait(hostIsUpAt - Date.now());
      return answer('rejected'); // it hasn't connected the mill yet
    }
    // The faults are read after these 50 ms, so a link that breaks while the command is under way
    // still swallows it.
    await wait(50);
    if (faults.isCut) {
      await wait(2000);
      return answer('unknown');
    }
    mill.program = undefined;
    mill.stops += 1;
    if (!faults.losesAnswers) return answer('accepted');
    await wait(30_000);
    return answer('unknown');
  };
  const report = () => {
    // A host that is up needs 300 ms more to reach the mill: after `restartHost`, reports count
    // again once 1300 ms have passed.
    const isConnected = isHostUp() && !faults.isCut && Date.now() > hostIsUpAt + 300;
    if (isConnected) heardAt = Date.now();
    const { program: name } = mill;
    const shown = entries.value?.get('mill');
    const snapshot = isConnected
      ? {
          connection: 'connected',
          observedAt: new Date(heardAt).toISOString(),
          state: { status: name === undefined ? 'alarm' : 'active' },
          ...(name !== undefined && { run: { state: 'running', program: { name } } }),
        }
      : shown?.snapshot;
    // The network may be gone for a while before anybody notices.
    const isStale = !isConnected && Date.now() - heardAt > 3000;
    // With the link cut, the last snapshot stays as it was. The report 3000 ms after the last one
    // heard doesn't mark it stale yet, the one at 3500 does.
    const entry = {
      machineId: 'mill',
      name: 'Mill',
      snapshot,
      ...(isStale && { freshness: 'stale' }),
    };
    entries.value = new Map([['mill', entry as MachineDirectoryEntry]]);
  };
  report();
  const reporting = setInterval(report, REPORTS_EVERY);
  const kept = new Map<string, string>();
  const storage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
  };
  const openPage = () => {
    const scope = new Scope();
    const tellStopped = () => undefined;
    // The command reaches the mill even after a reload. Its answer mustn't settle then, or the
    // closed page would write its own stops over those in the shared storage.
    const ask = async () => {
      const receipt = await stop();
      return scope.signal.aborted ? new Promise<never>(() => undefined) : receipt; // nobody is there to hear it
    };
    return {
      scope,
      stops: new MachineStops({ stop: ask }, entries, { scope, storage, tellStopped }),
    };
  };
  let page = openPage();
  return {
    mill,
    faults,
    get stops() {
      return page.stops;
    },
    // The new page takes up as missed what `kept` holds, except for stops that were already heard.
    reload: () => {
      page.scope.close();
      page = openPage();
    },
    close: () => {
      page.scope.close();
      clearInterval(reporting);
    },
    restartHost: () => void (hostIsUpAt = Date.now() + 1000),
    press: () => void page.stops.stop(entries.value!.get('mill')!),
    warning: () => {
      const open = page.stops.open.value.get('mill');
      return open && warningOfStop(open);
    },
  };
}

test('whatever fails around a stop, it is told, and the machine stops once it is heard again', async () => {
  for (let seed = 1; seed <= 60; seed += 1) {
    const roll = createRandom(seed);
    const shop = createShop();
    const { mill, faults } = shop;
    const disturb = () =>
      [
        () => void (faults.isCut = !faults.isCut),
        () => void (faults.losesAnswers = !faults.losesAnswers),
        shop.restartHost,
        shop.reload,
        () => undefined,
      ][roll(5)]!();
    for (let count = roll(3); count > 0; count -= 1) {
      disturb();
      await vi.advanceTimersByTimeAsync(roll(4000));
    }
    shop.press();
    for (let count = 1 + roll(4); count > 0; count -= 1) {
      disturb();
      // At least 1100 ms, as a stop may go 1000 without an answer before the warning is due.
      await vi.advanceTimersByTimeAsync(1100 + roll(8000));
      if (mill.program !== undefined) expect(shop.warning(), `${seed}`).toMatch(/hasn’t confirmed/);
    }
    faults.isCut = false;
    faults.losesAnswers = false;
    // Outlasts the 5000 ms between repeats, so that a stop repeated in vain just before gets
    // another try.
    await vi.advanceTimersByTimeAsync(8000);
    expect([mill.program, shop.stops.open.value.size], `${seed}`).toEqual([undefined, 0]);
    shop.close();
  }
});

test('a program that was settled at the machine is left alone', async () => {
  const settle = {
    'by another program': ({ mill }) => void (mill.program = 'other.nc'),
    'by saying so': ({ stops }) => stops.letRun('mill'),
  } satisfies Record<string, (shop: ReturnType<typeof createShop>) => void>;
  for (const [how, settled] of Object.entries(settle)) {
    const shop = createShop();
    shop.faults.isCut = true;
    shop.press();
    // The stop is missed after 2050 ms at the latest. Without `settled`, it would be repeated once
    // the mill is heard again.
    await vi.advanceTimersByTimeAsync(10_000);
    settled(shop);
    shop.faults.isCut = false;
    await vi.advanceTimersByTimeAsync(10_000);
    // 'other.nc' differs from the 'part.nc' noted at the press, so the stop is over before a
    // repeat is considered; `letRun` has removed it already. No stops counted means that no
    // command got through.
    expect([shop.mill.stops, shop.stops.open.value.size], how).toEqual([0, 0]);
    shop.close();
  }
});
