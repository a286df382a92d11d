import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { fill, temporaryFolder } from '../../fixtures/folders.ts';
import { InternalAuthority } from '../../served/internal-authority.ts';

test.runIf(process.platform === 'linux')(
  'reads and searches in one go what a consumer may read, and leaves out the rest',
  async () => {
    const folder = await temporaryFolder();
    await fill(folder, {
      outside: 'secret',
      'root/.git/config': '[core]',
      'root/git': { link: '.git' },
      'root/out': { link: '../outside' },
      'root/src/a': 'a',
      'root/src/binary': 'a\0',
      'root/src/empty': '',
      'root/src/large': 'x'.repeat(300_000),
      'root/way': { link: 'src' },
    });
    execFileSync('mkfifo', [join(folder, 'root/pipe')]);
    const authority = new InternalAuthority({ directory: await temporaryFolder() });
    onTestFinished(() => authority.close());
    authority.admit(join(folder, 'root'));
    const view = authority.executorViewFor(join(folder, 'root'));

    const readable = ['src/a', './src/empty'];
    const others = ['out', 'git/config', 'way/a', 'pipe', 'src', 'src/large', 'missing'];
    const contents = await view.readSmallFiles!([...others, ...readable]);
    expect(Array.from(contents, ([path, bytes]) => [path, textOf(bytes)])).toEqual([
      ['src/a', 'a'],
      ['./src/empty', ''],
    ]);
    const sought = { anyOf: ['missing', 'A'], ignoresCase: true };
    const { left, ...search } = await view.searchSmallFiles!(
      [...others, 'src/binary', ...readable],
      sought,
    );
    expect(left.toSorted()).toEqual(others.toSorted());
    const found = new Map([['src/a', new TextEncoder().encode('a')]]);
    expect(search).toEqual({ found, texts: 1, binaries: 1, bytes: 2 });

    const hidden = ['src/a', '.git/config'];
    for (const refused of [view.readSmallFiles!(hidden), view.searchSmallFiles!(hidden, sought)]) {
      await expect(refused).rejects.toMatchObject({ code: 'ENOENT' });
    }
  },
);

function textOf(bytes: Uint8Array): string {
  return new TextDecoder().decode(bytes);
}
