/*
 * Checks the protocol layer against exact texts and bytes, with no controller behind it. Received
 * text passes through the splitter and the line parser, commands are counted against the
 * controller's buffer, and feed changes and lengths become what is sent. Broken input counts as
 * much as good input: noise has to end as plain text, an absent field or a dropped rest. The tests
 * share no state, so their order is free.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { decimal } from '@zorlen/runtime/machines/gcode';
import { GrblCharacterCounter } from './flow.ts';
import { createGrblLineSplitter, parseGrblLine, parseStatus, type GrblLine } from './lines.ts';
import { grblFeedOverrideBytes, grblRealtime } from './realtime.ts';

/**
 * Texts that miss their pattern come back whole as "other": "error:" has no digits, and 1.0#0 is
 * not a number, so neither a code nor a place is made up. A key ends at the first colon, so VER
 * keeps the colon within its value.
 */
const lines: readonly (readonly [received: string, read: GrblLine])[] = [
  [' ok \r', { kind: 'ok' }],
  ['error:9', { kind: 'error', code: 9 }],
  ['error:', { kind: 'other', text: 'error:' }],
  ['ALARM:1', { kind: 'alarm', code: 1 }],
  ['ALARM:x', { kind: 'other', text: 'ALARM:x' }],
  ["Grbl 1.1h ['$' for help]", { kind: 'welcome', firmware: 'Grbl', version: '1.1h' }],
  ["GrblHAL 1.1f ['$' for help]", { kind: 'welcome', firmware: 'GrblHAL', version: '1.1f' }],
  ['$110=4000.000 (x rate)', { kind: 'setting', id: 110, value: 4000 }],
  ['[MSG:Caution: Unlocked]', { kind: 'message', text: 'Caution: Unlocked' }],
  ['[GC:G0 G54  M5]', { kind: 'parser', words: ['G0', 'G54', 'M5'] }],
  ['[PRB:1.000,2.000,-3.500:0]', { kind: 'probe', position: [1, 2, -3.5], isSuccess: false }],
  ['[PRB:1.0#0,2.000,-3.500:1]', { kind: 'other', text: '[PRB:1.0#0,2.000,-3.500:1]' }],
  ['[TLO:0.000]', { kind: 'offset', name: 'TLO', values: [0] }],
  ['[G28:0,1,2]', { kind: 'offset', name: 'G28', values: [0, 1, 2] }],
  [
    '[VER:1.1h.20190830:LongMill]',
    { kind: 'feedback', key: 'VER', value: '1.1h.20190830:LongMill' },
  ],
];
test.for(lines)('reads %j', ([received, read]) => {
  assert.deepEqual(parseGrblLine(received), read);
});

test('reads status reports, and no place that noise has touched', () => {
  assert.deepEqual(parseStatus('Idle'), { native: 'Idle', state: 'Idle' });
  // Substate 0 has to survive, so presence is told by undefined and not by truthiness. Ov:120
  // carries one number; the two that are absent read as 100.
  assert.deepEqual(parseStatus('Hold:0|MPos:1.5,0,-2|Bf:15,128|FS:500,8000|Pn:PX|Ov:120|A:SF'), {
    native: 'Hold:0',
    state: 'Hold',
    substate: 0,
    machine: [1.5, 0, -2],
    buffer: { blocks: 15, bytes: 128 },
    feed: 500,
    spindle: 8000,
    pins: 'PX',
    overrides: { feed: 120, rapid: 100, spindle: 100 },
    accessories: 'SF',
  });
  assert.equal(parseStatus('Run|Ov:100,100,100').accessories, '');
  assert.equal(parseStatus('Run|MPos:1.0.5,0,0').machine, undefined);
  assert.equal(parseStatus('Run|WCO:1,2').workOffset, undefined);
});

test('lines are put together from chunks, and noise without end is dropped', () => {
  const split = createGrblLineSplitter();
  const bytes = (text: string) => new TextEncoder().encode(text);
  // The carriage return stays on the line here, and parseGrblLine trims it.
  assert.deepEqual(split(bytes('ok\r\n<Id')), ['ok\r']);
  assert.deepEqual(split(bytes('le>\r\n')), ['<Idle>\r']);
  // 5000 characters without a line end exceed the limit of 4096, so the rest is emptied and the
  // next ok comes out whole.
  split(bytes('#'.repeat(5000)));
  assert.deepEqual(split(bytes('ok\n')), ['ok']);
});

test('the counter fills the buffer to its last byte, and learns its size while it is empty', () => {
  const counter = new GrblCharacterCounter();
  const learn = (bytes: number) =>
    counter.learn({ native: 'Idle', state: 'Idle', buffer: { blocks: 15, bytes } });
  // The line end counts too: 127 + 1 bytes just fill 128, while 128 + 1 do not fit.
  assert.deepEqual([counter.fits('x'.repeat(127)), counter.fits('x'.repeat(128))], [true, false]);
  counter.sent('G0X1');
  counter.sent('ü');
  // Bytes are counted, not characters: 4 + 1 for G0X1 and 2 + 1 for the ü in UTF-8 make 8.
  assert.deepEqual([counter.used, counter.pending], [8, 2]);
  learn(1024);
  // While lines are pending, the free bytes in a report are not the whole size, so 1024 is not
  // taken over.
  assert.equal(counter.capacity, 128);
  counter.acknowledged();
  assert.deepEqual([counter.used, counter.pending], [3, 1]);
  counter.clear();
  learn(0);
  assert.equal(counter.capacity, 128);
  learn(1024);
  assert.deepEqual([counter.capacity, counter.used, counter.pending], [1024, 0, 0]);
});

const { feedUp10, feedUp1, feedDown10, feedDown1, feedReset } = grblRealtime;
/**
 * From 100 to 137 takes three tens and seven ones. 100 is reached by the reset byte alone, and 999
 * is first cut to 200, which leaves one ten from 190.
 */
const overrides: readonly (readonly [from: number, to: number, bytes: readonly number[]])[] = [
  [100, 137, [feedUp10, feedUp10, feedUp10, ...Array<number>(7).fill(feedUp1)]],
  [150, 95, [...Array<number>(5).fill(feedDown10), ...Array<number>(5).fill(feedDown1)]],
  [120, 100, [feedReset]],
  [190, 999, [feedUp10]],
];
test.for(overrides)('moves the feed from %i to %i %%', ([from, to, bytes]) => {
  assert.deepEqual(grblFeedOverrideBytes(from, to), bytes);
});

test('lengths are written as plain decimals, and never without being one', () => {
  assert.deepEqual([1e-7, -0, 12.34567, -40].map(decimal), ['0', '0', '12.3457', '-40']);
  assert.throws(() => decimal(Number.NaN), RangeError);
});
