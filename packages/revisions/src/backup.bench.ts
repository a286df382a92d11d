// How long a project with a long history takes to its backup and to another device, beside Git alone.
// A backed-up save starts Git six times: three times for the save, then to note it in the log, to push, and to note what the
// backup has. Each start takes 10 to 20 ms. Only the push itself, some 70 ms, is Git at work.
// Arguments: revisions, and chats of 5 MB.
import { execFileSync } from 'node:child_process';
import { appendFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createProjectOpener } from './fixtures/open-projects.ts';
import type { ProjectRevisions } from './service/service.ts';

const [revisionCount = 20_000, chatCount = 100] = process.argv.slice(2).map(Number);
const home = mkdtempSync(join(tmpdir(), 'qiv-bench-backup-'));
const { open, close } = createProjectOpener(home);

const git = (cwd: string, args: readonly string[], input?: string) =>
  execFileSync('git', args, {
    cwd,
    encoding: 'utf8',
    stdio: ['pipe', 'pipe', 'ignore'],
    ...(input !== undefined && { input }),
  });

async function report(name: string, run: () => unknown): Promise<void> {
  const since = performance.now();
  await run();
  console.log(`${name}: ${((performance.now() - since) / 1000).toFixed(1)} s`);
}

function createProject(folder: string): void {
  mkdirSync(folder);
  git(folder, ['init', '--quiet', '--initial-branch=main']);
  const commits = Array.from({ length: revisionCount }, (_, index) => {
    const who = `committer Ada <ada@example.org> ${1_700_000_000 + index} +0000`;
    const content = `width = ${index}\n`;
    return `commit refs/heads/main\n${who}\ndata 5\nSaved\nM 100644 inline part-${index % 500}.kcl\ndata ${content.length}\n${content}\n`;
  });
  git(folder, ['fast-import', '--quiet'], commits.join(''));
  git(folder, ['reset', '--quiet', '--hard']);
}

/** Settles when the backup gets to the state, however long that takes. */
async function untilSync(revisions: ProjectRevisions, isIt: (state: string) => boolean) {
  const reached = Promise.withResolvers<void>();
  const look = () => isIt(revisions.status.sync.state) && reached.resolve();
  const stop = revisions.frames.subscribe(look);
  look();
  await reached.promise.finally(stop);
}

const isBackedUp = (revisions: ProjectRevisions) =>
  untilSync(revisions, (state) => state === 'backedUp');

async function connect(revisions: ProjectRevisions, url: string): Promise<void> {
  revisions.send({ type: 'remote', event: { type: 'connect', kind: 'folder', url } });
  await isBackedUp(revisions);
}

try {
  const [folder, disk, plain, other] = ['project', 'disk', 'plain.git', 'other'].map((name) =>
    join(home, name),
  ) as [string, string, string, string];
  createProject(folder);
  mkdirSync(disk);
  git(home, ['init', '--quiet', '--bare', plain]);
  console.log(`${revisionCount} revisions`);
  await report('git push of all', () => git(folder, ['push', '--quiet', plain, 'main']));
  const revisions = await open(folder);
  await report('connected and backed up', () => connect(revisions, disk));

  writeFileSync(join(folder, 'part-0.kcl'), 'width = 0.5');
  await revisions.save(); // which the backup hears of at once
  await report('one save backed up', () => isBackedUp(revisions));
  await report('git push of it', () => git(folder, ['push', '--quiet', plain, 'main']));

  const words = 'What a chat says takes some place.'.repeat(3);
  for (let chat = 0; chat < chatCount; chat += 1) {
    const log = join(folder, '.qiv/chats', `chat-${chat}`);
    mkdirSync(log, { recursive: true });
    const lines = Array.from({ length: 43_000 }, (_, line) => `{"${chat} ${line}":"${words}"}\n`);
    writeFileSync(join(log, 'events.jsonl'), lines.join(''));
  }
  const backUp = async () => {
    revisions.send({ type: 'sync', event: { type: 'retry' } });
    await untilSync(revisions, (state) => state !== 'backedUp');
    await isBackedUp(revisions);
  };
  await report(`${chatCount} chats of 5 MB backed up`, backUp);
  if (chatCount > 0) {
    appendFileSync(join(folder, '.qiv/chats/chat-0/events.jsonl'), '{"more":1}\n');
    await report('one of them again', backUp);
  }

  await report('git clone', () => git(home, ['clone', '--quiet', `file://${plain}`, other]));
  const second = await open(other);
  await report('on the other device, with the chats', () => connect(second, disk));
  await second.close();
  await revisions.close();
} finally {
  await close();
  rmSync(home, { recursive: true, force: true });
}
