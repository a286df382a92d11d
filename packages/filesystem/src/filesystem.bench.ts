/*
 * Times bulk writes, reads, lookups, listings and hashing through one provider on a temporary
 * folder, and prints the milliseconds that each took. The measurements run one after another in
 * that same folder, which is removed at the end even if one of them throws. Within the first,
 * order matters: the reads need the files that the writes one by one have left under "single".
 */
import { execFileSync } from 'node:child_process';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ChangesetEntry } from '@zorlen/types';
import { applyChangesetToProvider, splitChangeset } from './changes/changeset.ts';
import { NodeFsProvider } from './disk/provider.ts';
import { qivPathPolicy } from './policy.ts';

const folder = await mkdtemp(join(tmpdir(), 'qiv-bench-'));
const files = new NodeFsProvider(folder, { policy: qivPathPolicy });

try {
  await measureWrites(2000);
  await measureListing(10_000);
  await measureHashing(256);
} finally {
  await rm(folder, { recursive: true });
}

async function measureWrites(count: number): Promise<void> {
  const entries = Array.from({ length: count }, (_, index): ChangesetEntry => {
    const path = `batch/${index % 20}/part-${index}.kcl`;
    return { op: 'write', path, data: `width = ${index}\n`.repeat(20) };
  });
  await report(`${count} small files in one changeset`, async () => {
    for (const piece of splitChangeset(entries)) {
      // Each piece is a changeset of its own. One that doesn't end as applied throws out of the
      // timed work, so no figure is printed for a partial run.
      const { state } = await applyChangesetToProvider(files, { entries: piece });
      if (state !== 'applied') throw new Error(`The changeset ended "${state}".`);
    }
  });
  await report(`${count} small files written one by one`, async () => {
    for (let index = 0; index < count; index += 1) {
      await files.writeFile(
        `single/${index % 20}/part-${index}.kcl`,
        `width = ${index}\n`.repeat(20),
      );
    }
  });
  await report(`${count} small files read one by one`, async () => {
    for (let index = 0; index < count; index += 1) {
      await files.readFile(`single/${index % 20}/part-${index}.kcl`);
    }
  });
  await report(`${count} missing files asked for one by one`, async () => {
    for (let index = 0; index < count; index += 1) {
      // The writes above made these names with ".kcl", so the folder is there and just the file is
      // missing.
      await files.exists(`single/${index % 20}/part-${index}.ts`);
    }
  });
}

async function measureListing(count: number): Promise<void> {
  await files.mkdir('many');
  // Written past the provider and before the clock starts, so the figures below hold the listing
  // alone.
  for (let index = 0; index < count; index += 1)
    await writeFile(join(folder, 'many', `${index}`), '');
  await report(`${count} entries listed with stats`, () => files.readdirWithStats('many'));
  await report(`${count} names listed`, () => files.readdir('many'));
}

async function measureHashing(megabytes: number): Promise<void> {
  // A pattern of 251 bytes doesn't line up with blocks whose size is a power of two, so
  // neighbouring blocks differ.
  const bytes = new Uint8Array(megabytes * 1024 * 1024).map((_, index) => index % 251);
  await writeFile(join(folder, 'large.bin'), bytes);
  await report(`${megabytes} MiB hashed`, () => files.hashFiles(['large.bin']));
  await report(`${megabytes} MiB hashed by sha256sum`, async () =>
    execFileSync('sha256sum', [join(folder, 'large.bin')]),
  );
}

async function report(what: string, work: () => Promise<unknown>): Promise<void> {
  const start = performance.now();
  await work();
  console.log(`${(performance.now() - start).toFixed(0).padStart(6)} ms  ${what}`);
}
