import assert from 'node:assert/strict';
import { test } from 'vitest';
import { scrubFailureText, scrubHomePaths } from './private-text.ts';

for (const [home, text, scrubbed] of [
  ['/home/a', 'open /home/a/p and /HOME/A', 'open ~/p and ~'],
  ['/home/a', 'at /home/a.', 'at ~.'],
  [
    '/data/a',
    '/data/alice/x /data/a-b /data/a.b /data/a/x',
    '/data/alice/x /data/a-b /data/a.b ~/x',
  ],
  ['/home/a', '/home/alice/x, /home/a.lee/x', '~/x, ~/x'],
  ['/home/a', '/Users/b/x', '~/x'],
  ['/', '/srv/x', '/srv/x'],
  ['C:\\Users\\Ann Lee', 'C:/Users/Ann Lee/x C:\\Users\\ann lee\\x', '~/x ~\\x'],
  ['D:\\Ann Lee', '{"path":"D:\\\\Ann Lee\\\\x"}', '{"path":"~\\\\x"}'],
  ['/home/a', 'C:\\Users\\First Last\\x', '~\\x'],
  ['/home/a', '{"path":"C:\\\\Users\\\\First Last\\\\x"}', '{"path":"~\\\\x"}'],
  ['/home/a', "'\\Users\\First Last' is gone", "'~' is gone"],
] as const) {
  test(`with the home ${home}, ${text} becomes ${scrubbed}`, () => {
    assert.equal(scrubHomePaths(text, home), scrubbed);
  });
}

for (const [text, scrubbed] of [
  [
    "ENOENT: no such file or directory, open '/home/Ann Lee/x'",
    'ENOENT: no such file or directory, open <name>',
  ],
  [
    "couldn't reach https://ann:secret@example.com/x?key=1 in time",
    "couldn't reach <path> in time",
  ],
  ['cannot write C:\\Users\\Ann\\x: disk full', 'cannot write <path> disk full'],
] as const) {
  test(`a report says "${scrubbed}"`, () => assert.equal(scrubFailureText(text), scrubbed));
}
