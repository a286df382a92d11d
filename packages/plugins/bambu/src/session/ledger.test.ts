/*
 * Checks which number a command gets, when it is sent, and what its receipt says when replies
 * fail, get lost or contradict the printer's status. The first group drives a bare BambuLedger;
 * the others go through a session with a simulated printer, whose `writes` show which commands
 * reached it. Faults given to openPrintingRoom make that printer misbehave. Where a test has to
 * outlast the ten-second reply window, it fakes the timers and moves them on by hand.
 */
import { Topic } from '@zorlen/core';
import { assert, describe, expect, test, vi } from 'vitest';
import { openPrintingRoom } from '../fixtures/printing-room.ts';
import type { BambuReply } from '../messages/replies.ts';
import { BambuLedger, bambuWireSequenceId, type BambuLedgerEntry } from './ledger.ts';

/**
 * Nothing keeps the controller, so this signal never aborts.
 */
const { signal } = new AbortController();
/**
 * "a2" gives the unit "ams-a" and the slot "a2".
 */
const slot = (slotId: string) => ({ slot: { unitId: `ams-${slotId[0]}`, slotId } });
/**
 * Has no receipt, so the ledger takes the command for open and keeps its number from others.
 */
const entryWith = (sequence: string): BambuLedgerEntry => ({
  kind: 'action',
  key: 'light:switch.set',
  sequence,
  command: 'ledctrl',
  sawActivity: false,
});
const reply = (sequence: string): BambuReply => ({
  family: 'print',
  command: 'pause',
  sequence,
  result: 'success',
  unauthorized: false,
  body: {},
});

describe('the numbers of commands', () => {
  const newLedger = () => new BambuLedger(new Topic<void>({ name: 'test' }));

  test('are never those of an open one, and begin again after the last', () => {
    const ledger = newLedger();
    // The number that the operation would get in an empty ledger. Another operation then holds it,
    // so the next one is expected.
    const own = bambuWireSequenceId('operation');
    ledger.record('another', entryWith(String(own)));
    assert.equal(ledger.sequenceFor('operation'), String(30_000 + ((own - 30_000 + 1) % 60_000)));
    let last = 0;
    // Looks for an operation whose hash falls on the last number, 89,999. Only such a one shows
    // the step back to 30,000: (59,999 + 1) % 60,000 is 0.
    while (bambuWireSequenceId(String(last)) !== 89_999) last += 1;
    ledger.record('the last', entryWith('89999'));
    assert.equal(ledger.sequenceFor(String(last)), '30000');
  });

  test('leave old replies behind', async () => {
    const ledger = newLedger();
    const sequence = ledger.sequenceFor('operation');
    ledger.takeReply(sequence, reply(sequence));
    // Asking for the number again drops the reply that came under it, or a new command would be
    // judged by an old answer.
    ledger.sequenceFor('operation');
    assert.isUndefined(ledger.replyTo(sequence));
    // One more than the 256 replies that are kept, so only the oldest, "0", has to go.
    for (let id = 0; id < 257; id += 1) ledger.takeReply(String(id), reply(String(id)));
    assert.isUndefined(ledger.replyTo('0'));
    assert.isDefined(ledger.replyTo('1'));
  });
});

describe('a command', () => {
  test('is sent once, however often it is asked for', async () => {
    const { use, simulator } = await openPrintingRoom();
    const ask = () => use('light:switch.set', { on: false }, { operationId: 'one' });
    assert.equal((await ask()).status, 'accepted');
    assert.equal((await ask()).status, 'accepted');
    assert.deepEqual(simulator.writes, ['ledctrl']);
  });

  test('is judged by its effect where it has one, else by the reply', async () => {
    const { use, simulator, harness } = await openPrintingRoom();
    simulator.trays.set(1, {}); // somebody took the spool out, and no report tells of it yet
    const load = await use('filament:material.load', slot('a2'));
    assert.equal(load.status, 'accepted');
    // The refusal only reaches the log: the receipt above is accepted all the same.
    expect(harness.log.at(-1)?.message).toMatch(
      /^ams_change_filament \d+ replied fail: the tray is empty$/,
    );
    const tag = await use('filament:bambu.ams.read-tag', slot('a1'));
    assert.equal(tag.status, 'accepted');
  });

  test('without an answer is unknown, unless its effect shows', async () => {
    // Only these two are faked, so promises and the clock run as usual.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    try {
      const lost = await openPrintingRoom('X1C', { faults: ['reply-lost-after-accept'] });
      // The reply is lost here too, but the status shows the light off.
      assert.equal((await lost.use('light:switch.set', { on: false })).status, 'accepted');
      // Not awaited yet: with faked timers the wait would never end before they are moved on.
      const reading = lost.use('filament:bambu.ams.read-tag', slot('a1'));
      await vi.advanceTimersByTimeAsync(10_000);
      assert.deepInclude(await reading, { status: 'unknown', reason: 'no-reply' });
      assert.lengthOf(lost.simulator.writes, 2);
    } finally {
      vi.useRealTimers();
    }
  });

  test('that may not have been sent is unknown', async () => {
    const faults = ['approval-required-not-honored'] as const;
    const { use, session } = await openPrintingRoom('X1C', { faults });
    const receipt = await use('light:switch.set', { on: false }, { operationId: 'one' });
    assert.deepInclude(receipt, { status: 'unknown', reason: 'publish-result-unknown' });
    // Looking again learns nothing new, so the first receipt comes back unchanged. An operation
    // that was never sent gets a reason of its own.
    assert.deepEqual(await session.reconcile({ operationId: 'one', kind: 'action' }), receipt);
    const unheard = await session.reconcile({ operationId: 'two', kind: 'action' });
    assert.propertyVal(unheard, 'reason', 'no-correlated-provider-reply');
  });

  test('is not even sent while Developer Mode is off', async () => {
    const { use, simulator, until } = await openPrintingRoom('X1C', { developerMode: false });
    const receipt = await use('filament:material.load', slot('a1'));
    assert.propertyVal(receipt, 'code', 'MACHINE_ACTION_UNSUPPORTED');
    assert.isEmpty(simulator.writes);
    // Any state will do, so this takes the first one it is given.
    const { availability, components } = await until(() => true);
    assert(availability.every(({ state }) => state === 'unavailable'));
    const filament = components.find(({ componentId }) => componentId === 'filament')!.value;
    assert(filament.kind === 'material-system');
    assert(filament.slots.every(({ editing }) => editing?.allowed === false));
  });
});

describe('a stop', () => {
  test('isn’t taken for done from what a lost printer said last', async () => {
    const { session } = await openPrintingRoom();
    const looked = () => session.reconcile({ operationId: 'stop', kind: 'stop' });
    // No stop was sent: a printer at rest is proof enough while it is connected. After closing,
    // the same last status proves nothing.
    assert.equal((await looked()).status, 'accepted');
    await session.close();
    assert.equal((await looked()).status, 'unknown');
  });

  test('ends a change of filament, too', async () => {
    const { use, session, simulator, until } = await openPrintingRoom();
    await use('filament:material.load', slot('a1'));
    // The stop has to meet a change that the printer already reports.
    await until(({ state }) => state.status === 'active');
    const receipt = await session.stop({ operationId: 'stop', signal });
    assert.equal(receipt.status, 'accepted');
    // The order counts: the stop for the print goes first, then the one for the filament.
    assert.deepEqual(simulator.writes, ['ams_change_filament', 'stop', 'ams_control']);
    assert.isUndefined(simulator.change);
  });

  test('isn’t taken for done while filament still moves', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    try {
      const { session, simulator, until } = await openPrintingRoom('X1C', {
        faults: ['ack-but-ignore'],
      });
      // Begun in the simulator itself, so no command of the session accounts for the movement, and
      // pushed so that the session hears of it.
      simulator.beginChange(0, { at: simulator.now, temperature: 220 });
      simulator.push();
      await until(({ state }) => state.status === 'active');
      const stopping = session.stop({ operationId: 'stop', signal });
      await vi.advanceTimersByTimeAsync(10_000);
      // The printer said yes to the stop but ignored it, so the reply alone must not make it
      // accepted.
      assert.propertyVal(await stopping, 'reason', 'reply-lost-after-possible-acceptance');
    } finally {
      vi.useRealTimers();
    }
  });
});
