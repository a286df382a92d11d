/*
 * Holds the recording against Git itself. For each line of attributes and each value of autocrlf,
 * the same files go through the capture and through git add, which have to give the same tree id.
 * Then Git writes the files from its index, and the tree's contents with the line ends they are
 * given must match what it wrote.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { NodeFsProvider } from '@zorlen/filesystem';
import { expect, test } from 'vitest';
import { captureRevisionTree } from '../capture/capture.ts';
import { asOnDisk } from '../capture/line-ends.ts';
import { createRepository } from '../fixtures/git-folder.ts';
import { createNativeGitRevisionPort } from '../git/port.ts';
import { revisionTreeId } from '../objects/tree-ids.ts';
import { createRecording } from './recording.ts';

/**
 * Lone carriage returns, a zero byte and control characters are among them because a guessing rule
 * looks at the content before it converts.
 */
const texts = {
  singles: 'one\ntwo\n',
  pairs: 'one\r\ntwo\r\n',
  none: 'one',
  empty: '',
  returns: 'one\rtwo\r\n',
  zero: 'one\0\r\ntwo\r\n',
  controls: `${'\u0001'.repeat(9)}${'x'.repeat(900)}\r\n`,
  text: `\u0001${'x'.repeat(900)}\r\n`,
  'dos-end': `${'x'.repeat(100)}\r\n\u001a`,
};
const mixed = { mixed: 'one\r\ntwo\nthree\r\n' };

const attributes = [
  '',
  '* text=auto',
  '* text',
  '* eol=lf',
  '* eol=crlf',
  '* text=auto eol=crlf',
  '* -text',
  '* binary',
  '* text eol=crlf\ns* !eol',
  '* crlf=input',
  '*s -crlf',
];

test.each(attributes)('texts are stored and written as Git does it, with "%s"', async (line) => {
  const { folder, git } = createRepository();
  for (const autocrlf of ['false', 'true', 'input']) {
    git('config', 'core.autocrlf', autocrlf);
    const port = createNativeGitRevisionPort({ repositoryPath: folder });
    const recording = createRecording(port);
    // Where Git only guesses, a file with both kinds of line ends is stored as it is, to come back so.
    const isGuess = /auto|^$|^\*s/.test(line);
    const files = { '.gitattributes': line, ...texts, ...(isGuess ? {} : mixed) };
    for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text);
    const tree = await captureRevisionTree(new NodeFsProvider(folder), {
      exclude: (path) => path === '.git',
      texts: recording.textsOver(undefined),
    });
    // An index from the last round has entries made under another autocrlf, and Git may keep them
    // for files that look unchanged.
    rmSync(join(folder, '.git/index'), { force: true });
    git('add', '--all');
    expect(revisionTreeId(tree, 'sha1'), autocrlf).toBe(git('write-tree'));

    // Without force, checkout-index leaves files alone that are there already.
    for (const name of Object.keys(files)) rmSync(join(folder, name));
    git('checkout-index', '--all');
    // Only the contents are passed on, so the line ends come from the rules and not from the
    // capture.
    const written = await recording.withLineEnds(
      tree.with(new Map(Array.from(tree.entries(), ({ path, content }) => [path, { content }]))),
      Object.keys(files),
    );
    for (const { path, content, lineEnds } of written.entries()) {
      const onDisk = Buffer.from(asOnDisk(content, lineEnds)).toString();
      expect(onDisk, `${path} with ${autocrlf}`).toBe(readFileSync(join(folder, path), 'utf8'));
    }
  }
});
