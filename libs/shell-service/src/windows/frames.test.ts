/*
 * Exercises the frame codec and the reading of helper frames without a helper process. Encoded
 * host frames go through the decoder under many different cuts, the payload limit is tried on
 * encoder and decoder alike, and hand-written payloads show what the helper-frame reader accepts
 * and how it words its errors.
 */
import { expect, test } from 'vitest';
import {
  createWindowsFrameDecoder,
  encodeWindowsFrame,
  maximumPayloadBytes,
  windowsHelperFrameType as types,
} from './frame-codec.ts';
import { decodeWindowsHelperFrame, encodeWindowsHostFrame } from './frames.ts';

test('frames arrive whole, however the pipe cuts them', () => {
  const frames = [
    encodeWindowsHostFrame({ kind: 'input', bytes: Buffer.from('dir\r') }),
    encodeWindowsHostFrame({ kind: 'terminate' }),
    encodeWindowsHostFrame({ kind: 'resize', size: { columns: 300, rows: 2 } }),
  ];
  const stream = Buffer.concat(frames);
  const whole = [...createWindowsFrameDecoder().push(stream)];
  expect(whole.map(({ payload }) => Buffer.from(payload).toString())).toEqual([
    'dir\r',
    '',
    '{"columns":300,"rows":2}',
  ]);
  // The stream has 9 + 5 + 29 = 43 bytes. The first cut visits each position and the second moves
  // on from it by sevens, so headers and payloads get split and some parts are empty.
  for (let first = 0; first <= stream.length; first += 1) {
    for (let second = first; second <= stream.length; second += 7) {
      const decoder = createWindowsFrameDecoder();
      const parts = [
        stream.subarray(0, first),
        stream.subarray(first, second),
        stream.subarray(second),
      ];
      expect(parts.flatMap((part) => [...decoder.push(part)])).toEqual(whole);
      expect(decoder.pending()).toBe(0);
    }
  }
});

test('a payload has 16 MiB at most, and a stream that announces more has failed for good', () => {
  const largest = encodeWindowsFrame(1, new Uint8Array(maximumPayloadBytes));
  const [frame] = createWindowsFrameDecoder().push(largest);
  expect(frame!.payload).toHaveLength(16_777_216);
  expect(() => encodeWindowsFrame(1, new Uint8Array(maximumPayloadBytes + 1))).toThrow(
    'A 16777217-byte payload exceeds the frame limit.',
  );
  expect(() => encodeWindowsFrame(256)).toThrow('Frame type 256 is not one byte.');

  const decoder = createWindowsFrameDecoder();
  // Type 7 without a payload, then type 1 whose length bytes 1, 0, 0, 1 read little-endian as 1 +
  // 2^24 = 16777217. Frames are pulled singly, because a spread would throw and lose the first.
  const frames = decoder.push(Buffer.from([7, 0, 0, 0, 0, 1, 1, 0, 0, 1]))[Symbol.iterator]();
  expect(frames.next().value).toMatchObject({ type: 7 });
  expect(() => frames.next()).toThrow('A 16777217-byte frame exceeds the frame limit.');
  // The generator checks for the earlier failure only when iterated, hence the spread. Even a
  // valid frame is refused now.
  expect(() => [...decoder.push(largest)]).toThrow('The frame stream already failed.');
});

test.each([
  [types.exit, '{"exitCode":1,"signal":"SIGKILL"}', { type: 'exit', exit: { signal: 'SIGKILL' } }],
  [types.exit, '{"exitCode":3221225786}', { type: 'exit', exit: { exitCode: 3_221_225_786 } }],
  [types.started, '{"shellPid":7}', { type: 'started', shellPid: 7 }],
  [types.exit, '{}', /^The helper's exit frame is malformed: /],
  [types['cleanup-failed'], '\xff', "The helper's cleanup-failed frame is not UTF-8 JSON."],
  [types.refused, '{"status":"no"}', /^The helper's refused frame is malformed: /],
  [0xab, '', 'The helper sent an unknown frame type 0xab.'],
])('a frame of type %i with %j is read as %j', (type, text, expected) => {
  // With latin1, '\xff' becomes the single byte 0xff, which cannot occur in UTF-8.
  const read = () => decodeWindowsHelperFrame({ type, payload: Buffer.from(text, 'latin1') });
  if (typeof expected === 'string' || expected instanceof RegExp) expect(read).toThrow(expected);
  else expect(read()).toEqual(expected);
});
