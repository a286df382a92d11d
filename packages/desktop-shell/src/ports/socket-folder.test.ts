/*
 * Runs the sweep of socket folders on real directories, in a temporary folder to which TMPDIR
 * points, so that makeSocketFolder and sweepSocketFolders both work inside it. Folders are aged by
 * setting their times to 0, because the sweep spares a folder without a socket for 60 seconds. The
 * first test compares what is left after a sweep, the second sweeps once while the owner listens
 * and once after it has closed.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import * as fs from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { onTestFinished, test, vi } from 'vitest';
import { listenOnSocket } from './process-sockets.ts';
import { makeSocketFolder, sweepSocketFolders } from './socket-folder.ts';

test.skipIf(process.platform === 'win32')(
  'what a killed process left is removed, but no folder that others could change meanwhile',
  async () => {
    const temporary = fs.mkdtempSync(join(tmpdir(), 'qiv-sweep-'));
    vi.stubEnv('TMPDIR', temporary);
    onTestFinished(() => {
      vi.unstubAllEnvs();
      fs.rmSync(temporary, { recursive: true });
    });
    // The times come last, since writing the file renews them.
    const deserted = () => {
      const { folder } = makeSocketFolder();
      fs.writeFileSync(join(folder, 'file'), '');
      fs.utimesSync(folder, 0, 0);
      return folder;
    };
    deserted();
    const open = deserted();
    // 0o755 & 0o077 is 0o055 and not 0, so isOwn turns the folder down although it is deserted.
    fs.chmodSync(open, 0o755);
    const isRoot = process.getuid!() === 0; // nobody else can give a folder away
    const foreign = isRoot ? [deserted()] : [];
    for (const folder of foreign) fs.chownSync(folder, 1, 1);
    const documents = join(temporary, 'documents');
    fs.renameSync(deserted(), documents);
    // The name has the prefix, but lstat sees a link and no directory.
    const link = join(temporary, 'qiv-sockets-link');
    fs.symlinkSync(documents, link);

    await sweepSocketFolders();
    const left = [open, ...foreign, documents, link].map((path) => basename(path));
    assert.deepEqual(fs.readdirSync(temporary).toSorted(), left.toSorted());
    assert.deepEqual(fs.readdirSync(documents), ['file']);
  },
);

test.each(['linux', 'win32'] as const)(
  'a folder stays as long as its owner listens (%s)',
  async (platform) => {
    const temporary = fs.mkdtempSync(join(tmpdir(), 'qiv-sweep-'));
    const before = process.cwd();
    process.chdir(temporary); // elsewhere, the address of a pipe is a file of this folder
    vi.stubEnv('TMPDIR', temporary);
    vi.spyOn(process, 'platform', 'get').mockReturnValue(platform);
    onTestFinished(() => {
      vi.restoreAllMocks();
      vi.unstubAllEnvs();
      process.chdir(before);
      fs.rmSync(temporary, { recursive: true });
    });
    const { folder, address } = makeSocketFolder();
    const server = listenOnSocket(address, () => undefined);
    await once(server, 'listening');
    fs.utimesSync(folder, 0, 0);
    await sweepSocketFolders();
    assert(fs.existsSync(folder));

    server.close();
    // Where the socket lies in the folder, closing removes it and renews the folder's time.
    fs.utimesSync(folder, 0, 0);
    await sweepSocketFolders();
    assert(!fs.existsSync(folder));
  },
);
