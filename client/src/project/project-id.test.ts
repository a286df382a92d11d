import { expect, onTestFinished, test, vi } from 'vitest';
import { keepProjectId } from './project-id.ts';
import type { Project } from './project.ts';

/** A folder whose record of the id is a text that others may replace. */
function openFolder(root: string, record?: string) {
  const folder = { record };
  const files = {
    exists: async () => folder.record !== undefined,
    readFile: async () => new TextEncoder().encode(folder.record),
    async writeFileChecked({ data }: { readonly data: Uint8Array }) {
      folder.record = new TextDecoder().decode(data);
    },
  };
  const project = { root, files: Promise.resolve(files) } as unknown as Project;
  return { folder, idOf: () => keepProjectId(project) };
}

test('all connections with a folder tell one id, also when its record breaks', async () => {
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  });
  onTestFinished(() => void vi.unstubAllGlobals());

  const { folder, idOf } = openFolder('/lamp');
  const written = await idOf();
  expect(JSON.parse(folder.record!)).toEqual({ projectId: written });
  folder.record = '{}';
  expect(await Promise.all([idOf(), idOf()])).toEqual([written, written]);
  folder.record = '{"projectId":"other"}'; // another project lies there now
  expect(await idOf()).toBe('other');

  const broken = openFolder('/box', '{}');
  const madeUp = await Promise.all([broken.idOf(), broken.idOf()]);
  expect(new Set(madeUp)).toEqual(new Set([await broken.idOf()]));
  expect(madeUp).not.toContain('other');
});
