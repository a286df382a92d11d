/*
 * Checks that commits, tags, signatures and revision messages read back as they were written, and
 * that Git accepts the encoded objects and gives them the same ids. The tests share the samples
 * `ada`, `provenance` and `trailer`, and spread them into variants instead of changing them. For
 * both object formats, the first test follows the whole path from trailer to message, commit and
 * tag, with Git as the judge. The others pin down exact texts, the reading of commits made
 * elsewhere, and the errors for malformed input.
 */
import { expect, test } from 'vitest';
import type { ObjectFormat } from '../contract/port.ts';
import type { RevisionProvenance, RevisionTrailer } from '../contract/provenance.ts';
import { createRepository } from '../fixtures/git-folder.ts';
import { decodeCommit, encodeCommit, type NewCommit } from './commit.ts';
import { encodeObject } from './object-format.ts';
import { encodeSignature, parseSignature, signatureOf, type GitSignature } from './signature.ts';
import { decodeTag, encodeTag } from './tag.ts';
import { changeIdOf, parseRevisionCommitMessage, revisionCommitMessage } from './trailer.ts';

/**
 * A negative offset with a half hour puts both the sign and the split into hours and minutes to
 * the test: -330 is written as -0530.
 */
const ada: GitSignature = {
  name: 'Ada Lovelace',
  email: 'ada@example.org',
  seconds: 1_700_000_000,
  offsetMinutes: -330,
};

/**
 * The person's name carries a line break and then the prefix of the line that the parser looks
 * for. If it reached the message unescaped, the parser could take it for the trailer.
 */
const provenance: RevisionProvenance = {
  source: 'agent',
  actor: {
    kind: 'agent',
    id: 'helper',
    runId: 'run-1',
    onBehalfOf: { kind: 'person', id: 'p1', name: 'Ada\nQiv-Revision: {}' },
  },
  capture: 'turn',
  via: 'desktop',
  runId: 'run-1',
  attempt: 2,
  turnId: 'turn-1',
  turnCut: 'result',
  heldRunIds: ['run-2'],
  createdAt: 1_700_000_000_123,
};
/**
 * Line breaks and a trailing space in the summary show the difference between the two places it
 * goes to: the title becomes "Wider bracket", while the JSON keeps the text exactly.
 */
const trailer: RevisionTrailer = {
  parents: [],
  provenance,
  summary: { generated: 'Wider\r\n\r\nbracket ' },
};

for (const format of ['sha1', 'sha256'] satisfies ObjectFormat[]) {
  test(`Git takes commits and tags in ${format} repositories, and they read back`, () => {
    const { git } = createRepository(format);
    const tree = encodeObject('tree', Buffer.alloc(0), format).oid;
    // `encodeObject` only computes an id. The empty tree has to be in the repository as well,
    // because the commits below name it and `fsck` follows such links.
    git('hash-object', '-t', 'tree', '-w', '--stdin', { input: '' });
    // Git hashes the body on its own, so an equal id proves the type, the length and each byte. It
    // also parses commits and tags here and refuses malformed ones.
    const store = (type: string, { oid, body }: { oid: string; body: Buffer }) => {
      expect(git('hash-object', '-t', type, '-w', '--stdin', { input: body })).toBe(oid);
      return oid;
    };
    const commit: NewCommit = {
      objectFormat: format,
      tree,
      parents: [],
      author: ada,
      committer: { ...ada, name: '', email: '', seconds: 1, offsetMinutes: 0 },
      message: revisionCommitMessage(trailer),
      changeId: changeIdOf(format, tree, trailer),
    };
    const first = store('commit', encodeCommit(commit));
    // Three is the smallest number of sides allowed. The label with a space in it shows that
    // labels are separated by lines, while tree ids are separated by spaces. `first` must be
    // stored before this commit can name it as a parent.
    const conflicted: NewCommit = {
      ...commit,
      parents: [first, first],
      conflictLabels: ['ours', 'the base', 'theirs'],
      conflictedTrees: [tree, tree, tree],
    };
    const encoded = encodeCommit(conflicted);
    const second = store('commit', encoded);
    // The format is not part of a commit's body, so decoding can't return it.
    const { objectFormat: _, ...written } = conflicted;
    expect(decodeCommit(encoded.body)).toEqual(written);

    const tag = { object: second, tag: 'v2', tagger: ada, message: 'Printed\n' };
    const encodedTag = encodeTag({ ...tag, objectFormat: format });
    git('update-ref', 'refs/tags/v2', store('tag', encodedTag));
    expect(decodeTag(encodedTag.body)).toEqual({ ...tag, type: 'commit' });

    git('update-ref', 'refs/heads/main', second);
    git('fsck', '--strict'); // fails when it finds anything wrong
    expect(git('log', '--format=%s|%an|%ae|%at', '-1', first)).toBe(
      `Wider bracket|Ada Lovelace|ada@example.org|${ada.seconds}`,
    );
  });
}

test('reads commits of other programs', () => {
  const { git } = createRepository();
  git('commit', '--quiet', '--allow-empty', '--message=By hand\n\nWith a body');
  // Puts a signature header before the first empty line. Its value has an empty line too, written
  // as a single space, which must not be taken for the end of the headers.
  const signed = git('cat-file', 'commit', 'HEAD').replace(
    /\n\n/,
    '\ngpgsig -----BEGIN\n \n abc\n -----END\n\n',
  );
  const { changeId, message, author } = decodeCommit(Buffer.from(signed));
  expect({ changeId, message, name: author.name }).toEqual({
    changeId: undefined,
    message: 'By hand\n\nWith a body',
    name: 'Grace',
  });
  expect(parseRevisionCommitMessage(message)).toBeUndefined();
});

test('what is known of a revision survives in its message', () => {
  const message = revisionCommitMessage(trailer);
  expect(parseRevisionCommitMessage(message)).toEqual(trailer);
  // Comparing the text as well as the value shows that parsing loses nothing the message is built
  // from.
  expect(revisionCommitMessage(parseRevisionCommitMessage(message)!)).toBe(message);
  // Other versions of the application compare these texts, so their form stays as it is.
  expect(message).toMatchInlineSnapshot(`
    "Wider bracket

    Qiv-Revision: {"parents":[],"provenance":{"actor":{"id":"helper","kind":"agent","onBehalfOf":{"id":"p1","kind":"person","name":"Ada\\nQiv-Revision: {}"},"runId":"run-1"},"attempt":2,"capture":"turn","createdAt":1700000000123,"heldRunIds":["run-2"],"runId":"run-1","source":"agent","turnCut":"result","turnId":"turn-1","via":"desktop"},"summary":{"generated":"Wider\\r\\n\\r\\nbracket "}}
    Qiv-Actor: helper for Ada Qiv-Revision: {}
    Qiv-Trigger: turn
    "
  `);
  expect(changeIdOf('sha1', 'a'.repeat(40), trailer)).toMatchInlineSnapshot(
    `"lklstwxlmlwpxkkpzpuulnzltuzltsol"`,
  );

  // Only the line with the prefix is read back, so people may reword the title without losing the
  // provenance.
  const edited = message.replace('Wider bracket', 'Title: by hand');
  expect(parseRevisionCommitMessage(edited)).toEqual(trailer);
  // The last line with the prefix counts, even if it is broken: there is no falling back to the
  // good one above it. "{" is no JSON, and the other two don't fit the schema.
  for (const broken of ['{', '[]', '{"parents":[]}']) {
    expect(parseRevisionCommitMessage(`${message}\nQiv-Revision: ${broken}`)).toBeUndefined();
  }
  // A summary of nothing but line breaks shrinks to an empty title, for which the fixed one steps
  // in.
  const untitled = { ...trailer, summary: { generated: '\n\n' } };
  expect(revisionCommitMessage(untitled)).toMatch(/^Qiv revision\n/);
});

// 1439 minutes are 23 hours and 59 minutes, the largest offset allowed, hence 2359. The last row
// keeps the offset of `ada` and shows that times before 1970 survive.
test.each([
  [{ offsetMinutes: 0 }, '1700000000 +0000'],
  [{ offsetMinutes: 1439 }, '1700000000 +2359'],
  [{ offsetMinutes: -1439 }, '1700000000 -2359'],
  [{ seconds: -5 }, '-5 -0530'],
])('writes the time %j as "%s", and reads it back', (changed, text) => {
  const signature = { ...ada, ...changed };
  expect(encodeSignature(signature)).toBe(`Ada Lovelace <ada@example.org> ${text}`);
  expect(parseSignature(encodeSignature(signature))).toEqual(signature);
});

// Each row is just past a limit: 1440 is one minute too many, and 2 ** 53 is the first integer
// that is no longer safe. Half a minute fails as a time, since whole numbers are checked before
// the range.
test.each([
  [{ offsetMinutes: 1440 }, 'Invalid Git timezone offset.'],
  [{ offsetMinutes: 0.5 }, 'Invalid Git signature time.'],
  [{ seconds: 2 ** 53 }, 'Invalid Git signature time.'],
  [{ name: 'a<b' }, 'Invalid Git signature identity.'],
  [{ email: 'a\nb' }, 'Invalid Git signature identity.'],
])('refuses a signature with %j', (changed, message) => {
  expect(() => encodeSignature({ ...ada, ...changed })).toThrow(message);
});

// Each run of marks becomes one space, and so "Ada <3" gets two in a row: its own and the one for
// "<". 5999 milliseconds are rounded down to 5 seconds. When reading, the last pair of angle
// brackets holds the address, and earlier ones stay in the name.
test('people whose names have marks of Git in them can save', () => {
  const signature = signatureOf({ name: 'Ada <3\nGit>', email: '<ada@example.org>' }, 5999);
  expect(signature).toMatchObject({ name: 'Ada  3 Git', email: 'ada@example.org', seconds: 5 });
  expect(parseSignature('a <b> c <d@e> 1 +0000').name).toBe('a <b> c');
});

// The rows fail at successive stages: finding the empty line, joining continued lines, splitting
// name from value, and looking for the required headers.
test.each([
  ['tree x\n', 'Commit object has no message separator.'],
  [' x\n\n', 'Commit continuation line has no header.'],
  ['tree\n\n', 'Commit header line is malformed.'],
  ['tree x\n\n', 'Commit object is missing a required header.'],
])('refuses the commit %j', (body, message) => {
  expect(() => decodeCommit(Buffer.from(body))).toThrow(message);
});
