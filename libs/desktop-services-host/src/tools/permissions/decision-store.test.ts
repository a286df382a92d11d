/*
 * Checks that decisions outlast the store that recorded them, follow the right folder and survive
 * files that can't be read. A new store over the same directory plays the part of a restart,
 * because it shares nothing with the earlier one but the files. Tests about moved or replaced
 * folders work on real ones, since identity comes from the disk; the others just use paths as
 * names. Some edit the stored JSON directly to bring about states that the store wouldn't write
 * itself.
 */
import { cp, mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { trustingDecisions } from '@zorlen/types';
import { expect, onTestFinished, test } from 'vitest';
import { createDecisionStore } from './decision-store.ts';

async function temporaryFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'qiv-decisions-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  return folder;
}

test('keeps the decisions of each project for the next start', async () => {
  const folder = await temporaryFolder();
  const decisionsOf = createDecisionStore(folder);
  const bracket = decisionsOf('/home/ada/bracket');
  const gear = decisionsOf('/home/ada/gear');
  // Plain objects inherit '__proto__' and 'constructor', and an empty key is easily taken for a
  // missing one. All have to come back from the JSON as ordinary keys.
  const keys = ['a=b', '__proto__', 'constructor', ''];
  // Each record reads the whole file and writes it again, so without the queue for each project,
  // changes made at once would overwrite one another.
  await Promise.all([
    ...keys.map((key) => bracket.record('model-host', key, { port: 443 })),
    gear.record('model-host', 'gear.example'),
  ]);
  await bracket.record('model-host', 'a=b', { port: 80 });

  const later = createDecisionStore(folder);
  const kept = await later('/home/ada/bracket').list('model-host');
  expect([...kept.keys()].toSorted()).toEqual(keys.toSorted());
  expect(kept.get('a=b')).toEqual({ port: 80 });
  expect(await later('/home/ada/gear').find('model-host', 'gear.example')).toEqual({});
  expect(await later('/home/ada/gear').find('model-host', 'a=b')).toBeUndefined();
  expect(await later('/home/ada/gear').find('approval', 'gear.example')).toBeUndefined();
  // A parent folder is a project of its own and gets nothing from those below it.
  expect(await later('/home/ada').list('model-host')).toEqual(new Map());
});

test('decisions follow a folder that gets another name or place, but no copy and no later folder', async () => {
  const [directory, home] = [await temporaryFolder(), await temporaryFolder()];
  const at = (name: string) => join(home, name);
  // Builds a new store for each question, so only the files and the folders on disk decide the
  // answer.
  const hasBackup = async (name: string) =>
    (await createDecisionStore(directory)(at(name)).find('remote', 'backup')) !== undefined;
  await mkdir(at('bracket'));
  await createDecisionStore(directory)(at('bracket')).record('remote', 'backup');
  // The original is still in its place, and the copy has an identity of its own, so nothing is
  // carried over.
  await cp(at('bracket'), at('copy'), { recursive: true });
  expect(await hasBackup('copy')).toBe(false);
  await mkdir(at('work'));
  await rename(at('bracket'), at('work/holder'));
  await mkdir(at('bracket-2'));
  // Asked before the moved folder is looked up, while the decisions still lie under the old path
  // and a wrong folder could claim them.
  expect(await hasBackup('copy')).toBe(false);
  expect(await hasBackup('bracket-2')).toBe(false);
  expect(await hasBackup('work/holder')).toBe(true);
  // The lookup at 'work/holder' wrote the decisions under the new path and removed the old file,
  // so nothing is left here.
  expect(await hasBackup('bracket')).toBe(false);

  // What was decided about a folder that was deleted isn't said of the one that takes its place.
  await createDecisionStore(directory)(at('copy')).record('remote', 'backup', { url: 'elsewhere' });
  await rm(at('copy'), { recursive: true });
  await rename(at('work/holder'), at('copy'));
  // Two files now compete: the one of the deleted 'copy' with a url, and the one that belongs to
  // the moved folder. The latter wins, hence the empty details below.
  const moved = createDecisionStore(directory)(at('copy'));
  expect(await moved.find('remote', 'backup')).toEqual({});
});

test('nobody has decided to trust the files of a later folder in the place of one, but its backup stays', async () => {
  const [directory, home] = [await temporaryFolder(), await temporaryFolder()];
  const root = join(home, 'bracket');
  await mkdir(root);
  const decisions = createDecisionStore(directory)(root);
  const { agentSettings, codeOrigin } = trustingDecisions;
  for (const kind of [agentSettings, codeOrigin, 'remote']) await decisions.record(kind, 'x');

  // A disk that was connected again has other numbers, and the same folder.
  const file = join(directory, (await readdir(directory))[0]!);
  const text = await readFile(file, 'utf8');
  // Changes the first two parts of the identity and leaves the last, the birth time. An identity
  // of 1:2:3 becomes 7:8:3, and since both end in :3 it counts as the same folder.
  await writeFile(file, text.replace(/"folder": "\d+:\d+:/, '"folder": "7:8:'));
  for (const one of [decisions, createDecisionStore(directory)(root)]) {
    expect(await one.find(agentSettings, 'x')).toEqual({});
  }

  await rm(root, { recursive: true });
  await mkdir(root);
  // Asks both the store that has met the earlier folder and a new one that knows only the file.
  for (const one of [decisions, createDecisionStore(directory)(root)]) {
    expect(await one.find(agentSettings, 'x')).toBeUndefined();
    expect(await one.find(codeOrigin, 'x')).toBeUndefined();
    expect(await one.find('remote', 'x')).toEqual({});
  }
  // A decision made now is stored with the identity of the new folder, so it holds from here on.
  await decisions.record(agentSettings, 'x');
  expect(await createDecisionStore(directory)(root).find(agentSettings, 'x')).toEqual({});
});

test('one caller alone takes a decision', async () => {
  const folder = await temporaryFolder();
  const decisions = createDecisionStore(folder)('/p');
  await decisions.record('approval', 'call-1', { answer: 'allow' });
  // The calls queue up for the project: the first finds the entry and deletes it, and the other
  // two find nothing.
  const taken = await Promise.all([1, 2, 3].map(() => decisions.take('approval', 'call-1')));
  expect(taken.filter((details) => details !== undefined)).toEqual([{ answer: 'allow' }]);
  expect(await createDecisionStore(folder)('/p').find('approval', 'call-1')).toBeUndefined();
});

test('what can’t be read counts as undecided, and isn’t lost', async () => {
  const folder = await temporaryFolder();
  const decisions = createDecisionStore(folder)('/p');
  await decisions.record('approval', 'a');
  const file = join(folder, (await readdir(folder))[0]!);

  // Only version 1 is read, so version 2 counts as undecided. A write has to fail here and leave
  // the text as it was.
  const newer = (await readFile(file, 'utf8')).replace('"version": 1', '"version": 2');
  await writeFile(file, newer);
  expect(await decisions.find('approval', 'a')).toBeUndefined();
  await expect(decisions.record('approval', 'b')).rejects.toThrow('A newer version of Qiv');
  expect(await readFile(file, 'utf8')).toBe(newer);

  await writeFile(file, '{"version":1,');
  // Finds nothing to take and therefore writes nothing; it is the record after it that replaces
  // the broken file and sets the old text aside.
  expect(await decisions.take('approval', 'a')).toBeUndefined();
  await decisions.record('approval', 'b');
  expect(await decisions.find('approval', 'b')).toEqual({});
  const kept = (await readdir(folder)).find((name) => name.includes('unreadable'))!;
  expect(await readFile(join(folder, kept), 'utf8')).toBe('{"version":1,');
});
