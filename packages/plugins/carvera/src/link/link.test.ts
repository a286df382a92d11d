/*
 * Checks the framing, the status and diagnose lines, and the network broadcasts of the mill
 * against bytes and text built in memory, so no machine is needed. Frames are checked byte by byte
 * first, then as a damaged stream fed to a decoder in pieces. Lines are checked by what they parse
 * to, and also by writing the result out and parsing or comparing it again. Malformed lines and
 * broadcasts have to give undefined, not throw.
 */
import assert from 'node:assert/strict';
import { concatBytes } from '@zorlen/core';
import { createRandom } from '@zorlen/core/testing';
import { test } from 'vitest';
import { carveraFrameType } from '../device-values.ts';
import { parseCarveraBroadcast } from './broadcast.ts';
import { crc16 } from './crc16.ts';
import { carveraText, createCarveraFrameDecoder, encodeCarveraFrame } from './frames.ts';
import {
  formatCarveraDiagnose,
  formatCarveraStatus,
  parseCarveraDiagnose,
  parseCarveraStatus,
} from './lines.ts';

const bytesOf = (text: string) => new TextEncoder().encode(text);
const frameOf = (text: string) => encodeCarveraFrame(carveraFrameType.text, bytesOf(text));

test('a frame is its payload between header, length, checksum and footer', () => {
  assert.equal(crc16(bytesOf('123456789')), 0x31c3); // the published check value
  // Four payload bytes make 13: two of header, two of length, one of type, the payload, two of
  // checksum and two of footer. The length field says 7, since it counts type, payload and
  // checksum but not itself, and its high byte comes first.
  const frame = frameOf('ok\r\n');
  assert.equal(frame.length, 13);
  assert.deepEqual([...frame.subarray(0, 5)], [0x86, 0x68, 0, 7, 0x90]);
  assert.deepEqual([...encodeCarveraFrame(0x81).subarray(2, 4)], [0, 3]);
});

test('frames are found however they are cut, joined and damaged', () => {
  const damaged = frameOf('damaged');
  // The payload starts at index 5, so this turns the "m" into an "l" and the checksum no longer
  // fits.
  damaged[7]! ^= 1;
  // Takes away the footer and one checksum byte. The announced length then reaches three bytes
  // into the next frame, which must still be found.
  const cutShort = frameOf('cut short').subarray(0, -3);
  const stream = concatBytes([
    Uint8Array.of(1, 2, 0x86, 3, 0x86),
    frameOf('first'),
    damaged,
    Uint8Array.of(0x86, 0x68, 0, 2), // shorter than any
    frameOf('second'),
    Uint8Array.of(0x86, 0x68, 0xff, 0xff), // longer than any
    frameOf('third'),
    cutShort,
    frameOf('fourth'),
    frameOf(''),
  ]);
  const expected = ['first', 'second', 'third', 'fourth', ''];
  const random = createRandom(7);
  // Size 0 stands for a fresh random length at each step, because 0 is falsy; the 1 added there
  // keeps the loop moving. A decoder holds an unfinished frame between pushes, so each size gets
  // its own.
  for (const size of [1, 2, 7, stream.length, 0]) {
    const decoder = createCarveraFrameDecoder();
    const read: string[] = [];
    for (let at = 0; at < stream.length;) {
      const end = at + (size || 1 + random(40));
      read.push(
        ...decoder.push(stream.subarray(at, end)).map(({ payload }) => carveraText(payload)),
      );
      at = end;
    }
    assert.deepEqual(read, expected, `${size} bytes at a time`);
  }
});

const idle = '<Idle|MPos:0,0,0|WPos:0,0,0>';

test('a status line without more is that of a resting mill', () => {
  assert.deepEqual(parseCarveraStatus(` ${idle}\r\n`), {
    state: 'Idle',
    machine: { x: 0, y: 0, z: 0 },
    work: { x: 0, y: 0, z: 0 },
    feed: { current: 0, requested: 0, override: 100 },
    tool: { active: -1, lengthOffset: 0 },
    model: { model: 0, functions: 0, inches: false, absolute: true },
  });
  for (const line of [
    '<Idle|MPos:0,0,0>',
    '<Idle|MPos:0,x,0|WPos:0,0,0>',
    '<Jog|MPos:0,0,0|WPos:0,0,0>',
    `${idle} ok`,
    'ok',
  ]) {
    assert.equal(parseCarveraStatus(line), undefined, line);
  }
});

test('a mill set to inches is read in millimetres, but for what is no length', () => {
  // Positions, feeds, the tool's length offset and levelling are multiplied by 25.4, as in 0.5 to
  // 12.7 or F10 to 254. Overrides, spindle speeds, temperature and volts stay as they are.
  const read = parseCarveraStatus(
    '<Run:1|MPos:1,2,0.5,0,0|WPos:0,0,0|F:10,20,90|S:9000,10000,100,1,31.5|T:2,1,3|W:3.7|P:12,40,90|A:0|O:0.1|H:0|C:1,4,1,1>',
  );
  assert.deepEqual(read, {
    state: 'Run',
    machine: { x: 25.4, y: 50.8, z: 12.7 },
    work: { x: 0, y: 0, z: 0 },
    feed: { current: 254, requested: 508, override: 90 },
    spindle: {
      current: 9000,
      target: 10000,
      override: 100,
      vacuumFollows: true,
      temperature: 31.5,
    },
    tool: { active: 2, lengthOffset: 25.4, target: 3 },
    probeVolts: 3.7,
    playing: { line: 12, percent: 40, elapsed: 90 },
    levelling: 0.1 * 25.4,
    model: { model: 1, functions: 4, inches: true, absolute: true },
  });
});

test('what is written is read again', () => {
  const status = parseCarveraStatus(
    '<Alarm|MPos:-1.5,2,3|WPos:0,0,0|F:1.5,2,100|S:0,0,100,0,26|T:3,-1.25|W:3.70|P:7,2,1|A:2|O:0.5|H:10|C:1,0,0,0>',
  );
  assert(status);
  // The parsed values are compared, not the text, so 3.70 may be written as 3.7.
  assert.deepEqual(parseCarveraStatus(formatCarveraStatus(status)), status);

  const line = '{S:0,0|L:0,0|V:1,100|F:0,0|G:1|T:0|R:0|C:0|E:1,0,0,0,1,1|P:0,1|A:0,0|I:0}';
  const diagnose = parseCarveraDiagnose(line);
  assert.deepEqual(diagnose, {
    light: true,
    vacuum: true,
    air: false,
    coverClosed: true,
    probeTriggered: false,
    toolSetterTriggered: true,
    estopPressed: false,
    limits: ['x', 'z'],
  });
  assert.equal(formatCarveraDiagnose(diagnose), line);
  // Either of the first two figures of E reports x: the line above sets the first, this one the
  // second.
  assert.deepEqual(parseCarveraDiagnose('{E:0,1,0,0,1,1}')?.limits, ['x', 'z']);
  assert.equal(parseCarveraDiagnose('{E:0,0,0,0,0}'), undefined);
});

test('broadcasts that are no mill’s are passed over', () => {
  assert.deepEqual(parseCarveraBroadcast(bytesOf(' Carvera_1,192.168.1.7,2222,1\n')), {
    name: 'Carvera_1',
    address: '192.168.1.7',
    port: 2222,
    busy: true,
  });
  // In turn: a field too many, a name of 65 characters, no name, an address of three parts, ports
  // below and above 1 to 65535, and a busy flag that is neither 0 nor 1.
  for (const text of [
    'a,1.2.3.4,2222,0,1',
    `${'a'.repeat(65)},1.2.3.4,2222,0`,
    ',1.2.3.4,2222,0',
    'a,1.2.3,2222,0',
    'a,1.2.3.4,0,0',
    'a,1.2.3.4,65536,0',
    'a,1.2.3.4,2222,2',
  ]) {
    assert.equal(parseCarveraBroadcast(bytesOf(text)), undefined, text);
  }
  assert.equal(parseCarveraBroadcast(Uint8Array.of(0xff, 0x2c)), undefined);
});
