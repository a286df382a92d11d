/*
 * Runs KeptLayout against a hand-made project, window and dock, so that the test itself decides
 * when a write ends and when a change on the disk is heard of. The first test follows a layout
 * from the dock through the pause to the disk and back again. The second one needs no dock, as it
 * only reads a record.
 */
import { signal } from '@preact/signals';
import type { LayoutNode } from '@zorlen/workbench';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Dock } from '../dock/dock.tsx';
import type { Project } from '../project/project.ts';
import { Scope } from '../scope.ts';
import { KeptLayout } from './kept-layout.ts';

test('tabs stay where they are when we hear of our own arrangement before its write has ended', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const scope = new Scope();
  onTestFinished(() => scope.close());
  const layoutOf = (path: string): LayoutNode => ({ tabs: [{ kind: 'file', path }] });
  let onDisk = new Uint8Array();
  const written = Promise.withResolvers<void>();
  const files = {
    readFile: async () => onDisk,
    // The new bytes can be read at once, while the writer learns of its success only when the test
    // resolves `written`.
    async writeFileChecked({ data }: { readonly data: Uint8Array<ArrayBuffer> }) {
      onDisk = data;
      await written.promise;
      return { status: 'written' };
    },
  };
  let hear = async () => {};
  const project = {
    files: Promise.resolve(files),
    follow: (_path: string, read: () => Promise<void>) => (hear = read),
  };
  const page = new EventTarget();
  vi.stubGlobal('window', page);
  onTestFinished(() => void vi.unstubAllGlobals());
  const dock = {
    layout: signal(layoutOf('one.ts')),
    arrange: vi.fn<Dock['arrange']>(),
  };
  const kept = new KeptLayout(project as unknown as Project, scope);
  kept.keep(dock as unknown as Dock);

  // Without a first key or pointer press, keep() has nothing to compare with and would write
  // nothing.
  page.dispatchEvent(new Event('keydown'));
  dock.layout.value = layoutOf('two.ts');
  await vi.advanceTimersByTimeAsync(5000);
  expect(onDisk.length).toBeGreaterThan(0);
  const heard = hear();
  // A read that didn't queue behind the write would finish here, compare with the bytes of before,
  // and arrange the tabs.
  await vi.advanceTimersByTimeAsync(0);
  written.resolve();
  await heard;
  expect(dock.arrange).not.toHaveBeenCalled();

  onDisk = new TextEncoder().encode(JSON.stringify({ version: 1, root: layoutOf('three.ts') }));
  await hear();
  expect(dock.arrange).toHaveBeenCalledExactlyOnceWith(layoutOf('three.ts'), []);
});

test('a tab that has nothing to show in the next window is left out, and the one beside it is seen', async () => {
  const scope = new Scope();
  onTestFinished(() => scope.close());
  const earlier = { kind: 'panel', id: 'earlier' } as const;
  const tabs = [{ kind: 'model' }, earlier] as const;
  // Tab 1 is the one dropped, so `active` has to go from 1 to 0.
  const record = JSON.stringify({ version: 1, root: { tabs, active: 1 } });
  const files = { readFile: async () => new TextEncoder().encode(record) };
  const project = { files: Promise.resolve(files) } as unknown as Project;
  const layout = await new KeptLayout(project, scope).read();
  expect(layout).toEqual({ tabs: [{ kind: 'model' }], active: 0 });
});
