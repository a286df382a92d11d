/*
 * Builds a repository whose own settings, hooks and LFS file name strange programs and addresses,
 * opens its history, and checks that none of them is used. A program that runs leaves a file in
 * one folder and a request leaves an entry in the listener's list, and both must be empty at the
 * end. In between, the history goes through a save, a switch, a connection to a backup that has
 * gone on elsewhere, and the loss and return of a large file, so that the traps get their chance.
 * They are laid only after the set-up's own commits and pushes, which might spring them.
 */
import { chmodSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { canRun, eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createRepository, gitIn, temporaryFolder } from '../fixtures/git-folder.ts';
import { openHistory } from '../fixtures/open-history.ts';
import { openRemoteServer } from '../fixtures/remote-server.ts';
import { pointerFileOf } from '../large-objects/pointer.ts';

/** Settings that name a program, as a folder from somebody else may have them. */
const programs = [
  'alias.lfs',
  'core.alternateRefsCommand',
  'core.askPass',
  'core.editor',
  'core.fsmonitor',
  'core.gitProxy',
  'core.pager',
  'core.sshCommand',
  'credential.helper',
  'diff.external',
  'diff.lfs.command',
  'diff.lfs.textconv',
  'filter.lfs.clean',
  'filter.lfs.process',
  'filter.lfs.smudge',
  'gc.recentObjectsHook',
  'gpg.program',
  'gpg.ssh.defaultKeyCommand',
  'gpg.ssh.program',
  'hook.x.command',
  'lfs.customtransfer.x.path',
  'lfs.extension.x.clean',
  'lfs.extension.x.smudge',
  'merge.lfs.driver',
  'remote.backup.receivepack',
  'remote.backup.uploadpack',
  'sequence.editor',
  'trailer.x.command',
  'uploadpack.packObjectsHook',
];

/** Settings that name a server. */
const servers = [
  'http.proxy',
  'lfs.pushurl',
  'lfs.url',
  'remote.backup.lfspushurl',
  'remote.backup.lfsurl',
  'remote.backup.proxy',
  'remote.backup.pushurl',
  'remote.backup.url',
  'remote.origin.url',
  'submodule.x.url',
];

/**
 * Settings that start nothing alone but bring others into play: commit.gpgSign has Git call
 * gpg.program, and hook.x.event gives hook.x.command from the first list its occasion.
 */
const others = [
  ['commit.gpgSign', 'true'],
  ['gc.auto', '1'],
  ['hook.x.event', 'reference-transaction'],
  ['lfs.standalonetransferagent', 'x'],
  ['log.showSignature', 'true'],
  ['maintenance.auto', 'true'],
  ['protocol.allow', 'always'],
  ['remote.backup.qivConnected', 'true'],
  ['remote.backup.vcs', 'ext'],
  ['tag.gpgSign', 'true'],
] as const;

/** A server that nobody may ask. */
async function openListener() {
  // Method and path of each request. The paths are made from the names of the settings, so a
  // failing check tells which one was followed.
  const heard: string[] = [];
  const server = createServer((request, response) => {
    heard.push(`${request.method} ${request.url}`);
    response.writeHead(404).end();
  });
  await new Promise<void>((resolve) => {
    // Port 0 has the system pick a free port, which is why the address can be read only once the
    // server listens.
    server.listen(0, '127.0.0.1', resolve);
  });
  onTestFinished(() => void server.close());
  return { heard, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

test.runIf(canRun('git-lfs')).each(['folder', 'server'])(
  'a folder from somebody else runs nothing and sends nothing away, and its backup to a %s is whole',
  async (kind) => {
    const { folder, git } = createRepository();
    const listener = await openListener();
    writeFileSync(join(folder, '.gitattributes'), '*.bin filter=lfs diff=lfs merge=lfs -text\n');
    writeFileSync(join(folder, '.lfsconfig'), `[lfs]\n\turl = ${listener.url}/lfsconfig\n`);
    writeFileSync(join(folder, 'part.kcl'), 'width = 1');
    git('add', '.');
    git('commit', '--quiet', '--message=By hand');

    // Another device has gone on with the project in its backup.
    const server = await openRemoteServer();
    const backup = server.folderOf('plate.git');
    git('push', '--quiet', backup, 'main');
    const copy = join(temporaryFolder(), 'copy');
    gitIn(backup)('clone', '--quiet', backup, copy);
    writeFileSync(join(copy, 'other.kcl'), 'height = 1');
    gitIn(copy)('add', '.');
    gitIn(copy)('commit', '--quiet', '--message=Elsewhere');
    gitIn(copy)('push', '--quiet', 'origin', 'main');

    // A planted program only touches a file of its own name in here, so the names that turn up are
    // the settings and hooks that were obeyed.
    const ran = join(temporaryFolder(), 'ran');
    mkdirSync(ran);
    for (const name of programs) {
      const program = join(temporaryFolder(), name);
      writeFileSync(program, `#!/bin/sh\ntouch '${ran}/${name}'\n`);
      chmodSync(program, 0o755);
      git('config', name, program);
    }
    for (const name of servers) git('config', name, `${listener.url}/${name}`);
    for (const [name, value] of others) git('config', name, value);
    // Git puts this address in place of the beginning of a URL. With "file:" for the folder and
    // "http:" for the server, the very URL that is connected below would lead to the listener if
    // the setting held.
    git(
      'config',
      `url.${listener.url}/insteadOf/.insteadOf`,
      kind === 'folder' ? 'file:' : 'http:',
    );
    const hooks = join(folder, '.git/hooks');
    for (const name of [
      'reference-transaction',
      'post-checkout',
      'pre-push',
      'post-index-change',
    ]) {
      writeFileSync(join(hooks, name), `#!/bin/sh\ntouch '${ran}/${name}'\n`, { mode: 0o755 });
    }

    const revisions = await openHistory(folder);
    // What stands under remote.backup.url is only proposed, although qivConnected is set to true
    // beside it.
    const proposed = { url: `${listener.url}/remote.backup.url` };
    await eventually(() => expect(revisions.status.remote).toMatchObject({ proposed }));
    // The name ends in .bin, so .gitattributes sends these bytes through LFS and the commit holds
    // only a pointer to them.
    const scan = Buffer.alloc(100_000, 'scan');
    writeFileSync(join(folder, 'scan.bin'), scan);
    await revisions.save();
    await revisions.switchTo({ requestId: 'r', branch: 'main' });
    const url = kind === 'folder' ? `file://${backup}` : server.urlOf('plate.git');
    revisions.send({ type: 'remote', event: { type: 'connect', kind: 'git', url } });
    await eventually(() => expect(revisions.status.sync).toMatchObject({ state: 'backedUp' }));
    expect(readFileSync(join(folder, 'other.kcl'), 'utf8')).toBe('height = 1');
    const head = revisions.status.headRevisionId;
    expect(gitIn(backup)('rev-parse', 'main')).toBe(head);

    // The bytes of the large file are lost here, and come back from the backup.
    const [, oid = ''] = /sha256:(\w+)/.exec(gitIn(backup)('show', 'main:scan.bin')) ?? [];
    // Without the local objects, the pointer that is written below can become the 100,000 bytes
    // again only with the help of the backup.
    rmSync(join(folder, '.git/lfs/objects'), { recursive: true });
    const pointer = Buffer.from(pointerFileOf({ oid, size: scan.length }));
    writeFileSync(join(folder, 'scan.bin'), pointer);
    await eventually(() => expect(readFileSync(join(folder, 'scan.bin')).equals(scan)).toBe(true));
    // Closed before the last two checks, so that what closing itself sets off counts in them too.
    await revisions.close();
    expect(readdirSync(ran)).toEqual([]);
    expect(listener.heard).toEqual([]);
  },
);
