/*
 * Runs the Grbl driver against a test harness, first to find ports, then to hold a whole
 * connection. The second test plays the controller itself, with a loop that answers whatever the
 * driver writes until the stream ends.
 */
import assert from 'node:assert/strict';
import { createDriverHarness } from '@zorlen/runtime/machines/testing';
import { test } from 'vitest';
import { grblMachine } from './router.ts';

const path = '/dev/ttyUSB0';

test('ports are offered behind which a controller may be, or the one that was entered', async () => {
  // Vendor ids are compared in lower case, so 1A86 matches; a port without one is kept, and only
  // the unknown "dead" is dropped.
  const serialPorts = [
    { path, vendorId: '1A86', serialNumber: 'A1' },
    { path: '/dev/ttyS0' },
    { path: '/dev/ttyACM3', vendorId: 'dead' },
  ];
  const harness = createDriverHarness({ serialPorts });
  const found = await harness.discover(grblMachine());
  assert.deepEqual(
    found.map(({ id, claimedIdentity }) => [id, claimedIdentity.serial]),
    [
      [`serial:${path}`, 'A1'],
      ['serial:/dev/ttyS0', undefined],
    ],
  );
  const without = createDriverHarness();
  assert.deepEqual(await without.discover(grblMachine()), []);
  const network = { transport: 'network', address: '10.0.0.1' } as const;
  assert.deepEqual(await harness.discover(grblMachine(), { endpoint: network }), []);
  const endpoint = { transport: 'serial', path } as const;
  // An entered port is offered without any listing, so finding it works here and only connecting
  // fails.
  const [entered, ...others] = await without.discover(grblMachine(), { endpoint });
  assert.deepEqual([entered?.name, others], [`Grbl controller on ${path}`, []]);
  await assert.rejects(without.connect(grblMachine(), { candidate: entered! }), {
    code: 'MACHINE_UNAVAILABLE',
    message: 'This host has no serial access, so it cannot reach a Grbl controller.',
  });
});

test('a controller at a port is connected, for as long as its jobs last', async () => {
  const harness = createDriverHarness({ serialPorts: [{ path }] });
  const connecting = harness.connect(grblMachine());
  const wire = await harness.nextStream();
  assert.equal(wire.request.maximumReadBytes, Number.MAX_SAFE_INTEGER);
  // Must run before the connection is awaited: opening waits for a first status report, then for
  // replies to its lines.
  const answering = (async () => {
    for (let chunk = await wire.read(); chunk; chunk = await wire.read()) {
      for (const character of new TextDecoder().decode(chunk)) {
        if (character === '?') wire.send('<Idle|MPos:0.000,0.000,0.000|FS:0,0>\r\n');
        if (character === '\n') wire.send('ok\r\n');
      }
    }
  })();
  const machine = await connecting;
  const { id, capabilities } = await machine.session.getDescriptor();
  assert.equal(id, `serial:${path}`);
  // No reply here carries setting 22, so homing counts as off and the home action is left out.
  assert.equal(
    capabilities.actions.some((action) => action.id === 'motion.home'),
    false,
  );
  // Closing comes first, because the answering loop ends only when a read gives nothing.
  await machine.close();
  await answering;
});
