/*
 * Checks the helpers behind still pictures without a camera, a network or an installed ffmpeg.
 * Challenges, RTSP bytes, JPEG bytes and search paths are given as literals, and the results are
 * compared with values worked out by hand. The login test is one running sequence, in which each
 * step builds on the challenges before it.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { firstJpeg } from './capture.ts';
import { createRtspAuthenticator, isAnswerableDigest, parseChallenges } from './challenge.ts';
import { ffmpegCandidates } from './ffmpeg.ts';
import { createRtspSplitter } from './rtsp-units.ts';

test('a camera’s challenges are read, and the strongest that can be answered is', () => {
  // Raw text keeps the backslashes, so the realm holds escaped quotes. The nonce stands without
  // quotes, and the comma inside `qop` must not split the challenge.
  const header = String.raw`Digest realm="a \"b\"", nonce=1, qop="auth-int, auth" , Basic realm="c"`;
  const [digest, basic] = parseChallenges(header);
  assert.deepEqual([digest?.params.get('realm'), basic?.scheme], ['a "b"', 'basic']);
  assert(isAnswerableDigest(digest!));
  for (const unanswerable of [
    'Digest realm="a"',
    'Digest realm="a", nonce="1", algorithm=SHA-256',
    'Digest realm="a", nonce="1", qop="auth-int"',
  ]) {
    assert.equal(isAnswerableDigest(parseChallenges(unanswerable)[0]!), false);
  }
  const login = createRtspAuthenticator({ username: 'u', password: 'p' });
  assert.equal(login.authorization('PLAY', 'rtsp://a'), undefined);
  assert.equal(login.challenge(['Bearer x']), undefined);
  // The SHA-256 digest can't be answered, so the choice falls to Basic, where `dTpw` is `u:p` in
  // Base64.
  login.challenge(['Digest realm="a", nonce="1", algorithm=SHA-256', 'Basic realm="a"']);
  assert.equal(login.authorization('PLAY', 'rtsp://a'), 'Basic dTpw');
  // The count belongs to the nonce: it goes from 1 to 2 while nonce 1 is repeated, and starts at 1
  // again with nonce 2.
  const counts = ['1', '1', '2'].map((nonce) => {
    const stale = nonce === '2' ? ', stale=TRUE' : '';
    const verdict = login.challenge([`Digest realm="a", nonce="${nonce}", qop="auth"${stale}`]);
    return [verdict, /nc=(\d+)/.exec(login.authorization('PLAY', 'rtsp://a')!)?.[1]];
  });
  assert.deepEqual(counts, [
    ['fresh', '00000001'],
    ['fresh', '00000002'],
    ['stale', '00000001'],
  ]);
});

test('messages and frames come out whole, however they arrive', () => {
  // The body begins with the frame mark and ends in a line end, so only its stated length of 4
  // keeps it whole. The frame is 4 bytes of head and 3 of content, 7 in all, and its content looks
  // like a line end and another mark.
  const stream = Buffer.concat([
    Buffer.from('\r\nRTSP/1.0 200 OK\r\nContent-length: 4\r\n\r\n$ab\n'),
    Buffer.from([36, 0, 0, 3, 13, 10, 36]),
    Buffer.from('PLAY rtsp://a RTSP/1.0\r\n\r\n'),
  ]);
  // Steps of 1 cut the stream at every possible place, and 1000 delivers it in one piece.
  for (const step of [1, 7, 1000]) {
    const split = createRtspSplitter();
    const units = [];
    for (let start = 0; start < stream.length; start += step) {
      units.push(...split(stream.subarray(start, start + step)));
    }
    const told = units.map((unit) =>
      unit.type === 'frame' ? unit.bytes.length : `${unit.start}|${unit.body.toString()}`,
    );
    assert.deepEqual(told, ['RTSP/1.0 200 OK|$ab\n', 7, 'PLAY rtsp://a RTSP/1.0|']);
  }
  // The first states a body above the limit; the second passes 16 KiB without the blank line that
  // ends a head.
  for (const endless of ['a: b\r\nContent-Length: 1000000\r\n\r\n', 'x'.repeat(20_000)]) {
    const feed = () => createRtspSplitter()(Buffer.from(endless));
    assert.throws(feed, /MACHINE_STILL_STREAM_FAILED/);
  }
});

test('the first whole picture is taken, and none that is too large', () => {
  const picture = [0xff, 0xd8, 1, 2, 0xff, 0xd9];
  const two = Buffer.from([0, ...picture, ...picture]);
  assert.deepEqual(firstJpeg(two, 6), Uint8Array.from(picture));
  // These five bytes hold the start of a picture but not its end, so there is nothing to give yet.
  assert.equal(firstJpeg(two.subarray(0, 5), 6), undefined);
  assert.throws(() => firstJpeg(two, 5), /MACHINE_STILL_TOO_LARGE/);
  assert.throws(() => firstJpeg(new Uint8Array(7), 6), /MACHINE_STILL_TOO_LARGE/);
});

test('ffmpeg is looked for on the PATH, then where package managers put it', () => {
  // The relative folder `tools` is left out, and the folder named twice is tried once.
  assert.deepEqual(ffmpegCandidates('linux', { PATH: '/usr/bin:tools:/usr/bin' }), [
    '/usr/bin/ffmpeg',
    '/opt/homebrew/bin/ffmpeg',
    '/usr/local/bin/ffmpeg',
    '/opt/local/bin/ffmpeg',
  ]);
  const windows = { PATH: 'C:\\bin', USERPROFILE: 'C:\\Users\\me' };
  assert.deepEqual(ffmpegCandidates('win32', windows), [
    'C:\\bin\\ffmpeg.exe',
    'C:\\Users\\me\\scoop\\shims\\ffmpeg.exe',
  ]);
});
