/*
 * Checks the readers of printer messages by giving them small hand-made messages and comparing
 * what comes out. Two helpers do the packing: `bytes` encodes a message, and `replyTo` wraps a
 * body as a `print` message and parses it. The cases dwell on input that is partly or wholly
 * unreadable, where some readers leave out a value, some drop a row and others throw. The tests
 * share no state that changes, so their order doesn't matter.
 */
import { assert, describe, test } from 'vitest';
import { hmsAlert, printerAlerts } from './alerts.ts';
import { parseBambuDiscoveryDatagram } from './announcement.ts';
import { materialSetup } from './materials.ts';
import {
  bambuCalibrationResults,
  bambuCalibrationTable,
  parseBambuReply,
  type BambuReply,
} from './replies.ts';
import { parseBambuStill } from './still.ts';
import { finite } from './values.ts';
import { parseBambuVersionPayload } from './version.ts';

/**
 * Text is encoded as it stands, which lets a test send broken JSON; other values become JSON
 * first.
 */
const bytes = (message: unknown) =>
  new TextEncoder().encode(typeof message === 'string' ? message : JSON.stringify(message));
/**
 * The cast hides that the result may be undefined, as it is for 'push_status' below.
 */
const replyTo = (body: object) => parseBambuReply(bytes({ print: body })) as BambuReply;

test('numbers are also taken as plain decimal text, within their range', () => {
  const read = (value: unknown) => finite({ value, minimum: -10, maximum: 500 });
  assert.deepEqual(['0.4', '.5', '-7', 500].map(read), [0.4, 0.5, -7, 500]);
  // Exponents, plus signs, spaces and a bare trailing point are refused as text, and 501 is just
  // past the maximum.
  for (const value of ['1e2', '+4', ' 4', '4.', '', '--1', 501, NaN, null, true]) {
    assert.isUndefined(read(value), String(value));
  }
});

describe('alerts', () => {
  const row = (attr: number, code: number) => ({ attr, code });

  test('stay as they were when a report doesn’t mention them', () => {
    assert.isUndefined(printerAlerts({ gcode_state: 'IDLE' }));
    // Both members are present, so the answer is an empty list: the problems are over, not merely
    // unmentioned.
    assert.deepEqual(printerAlerts({ hms: [], print_error: 0 }), []);
  });

  test('are one for each code, at its first place', () => {
    // The null row and the one without a code give no alert. The third words 2 and 1 make the
    // others 'serious' and 'fatal', and the print error comes first although it has no severity.
    const alerts = printerAlerts({
      print_error: 0x0500_402f,
      hms: [row(0x0700_2000, 0x0002_0001), null, row(0x0300_0100, 0x0001_0001), { attr: -1 }],
    });
    assert.deepEqual(
      alerts?.map(({ code, severity, blocks }) => [code, severity, blocks]),
      [
        ['0500-402F', undefined, 'nothing'],
        ['0700-2000-0002-0001', 'serious', 'run'],
        ['0300-0100-0001-0001', 'fatal', 'everything'],
      ],
    );
  });

  test('tell how to switch on Developer Mode', () => {
    // The third word is 1, yet the remedy must be the one for Developer Mode and not the general
    // one for the printer's screen.
    const alert = hmsAlert(row(0x0500_0500, 0x0001_0007));
    assert.equal(alert?.code, '0500-0500-0001-0007');
    assert.equal(alert?.blocks, 'everything');
    assert.match(JSON.stringify(alert?.remedies), /Developer Mode/);
  });
});

describe('filaments', () => {
  test('lie where their ids say, and a unit always has four trays', () => {
    // Unit 1 starts at slot 4, and the trays come in reverse to show that ids decide. '90' sets
    // bits 4 and 7, so slots 5 and 6 are empty. The temperature of 501 is above 500 and disappears
    // without harming its row.
    const { materials, currentMaterialSlot, materialUnits } = materialSetup({
      ams: {
        ams: [
          {
            id: '1',
            humidity: '3',
            tray: [
              { id: '3', tray_type: 'PLA', tray_color: 'ff6a13ff', tag_uid: '00000000' },
              { id: '0', tray_type: 'PETG', nozzle_temp_max: 501, tag_uid: '5F3A' },
            ],
          },
        ],
        tray_exist_bits: '90',
        tray_now: '255',
      },
    });
    assert.deepEqual(materials, [
      { slot: 4, state: 'loaded', materialId: 'PETG', tagged: true },
      { slot: 5, state: 'empty' },
      { slot: 6, state: 'empty' },
      { slot: 7, state: 'loaded', materialId: 'PLA', color: '#FF6A13FF', tagged: false },
    ]);
    // 255 is no slot in use, so the member has no value.
    assert.isUndefined(currentMaterialSlot);
    assert.deepEqual(materialUnits, [{ unit: 1, humidityIndex: 3 }]);
  });

  test('without readable bits are there when they are reported', () => {
    // 'zz' isn't hexadecimal, so no bits are known. The tray names no material and the other three
    // aren't listed; all four count as empty because there is an `ams` record.
    const ams = { ams: [{ tray: [{ id: '0' }] }], tray_exist_bits: 'zz' };
    assert.deepEqual(
      materialSetup({ ams }).materials?.map(({ state }) => state),
      ['empty', 'empty', 'empty', 'empty'],
    );
    // Without an `ams` record there is no `materials` member at all, and a spool that says nothing
    // is 'unknown'.
    assert.deepEqual(materialSetup({ vt_tray: {} }), {
      externalMaterial: { slot: 254, state: 'unknown' },
    });
  });
});

describe('replies', () => {
  test('are told from reports and from noise', () => {
    assert.isUndefined(parseBambuReply(bytes('{')));
    assert.isUndefined(replyTo({ command: 'push_status' }));
    // The numeric id comes back as text, 'failed' becomes 'fail', and the words "verify failed" in
    // the reason set `unauthorized`.
    const refused = replyTo({
      command: 'pause',
      sequence_id: 30_001,
      result: 'failed',
      reason: 'mqtt message verify failed',
    });
    assert.deepInclude(refused, { sequence: '30001', result: 'fail', unauthorized: true });
  });

  test('hold the pressure-advance profiles that read', () => {
    // The second row has no readable index and the third exceeds the highest pressure advance, 10.
    // Only the first is left, with a name made from its index.
    const filaments = [
      { cali_idx: 2, k_value: '0.031', filament_id: 'GFL99' },
      { cali_idx: 'x', k_value: '0.031', filament_id: 'GFL99' },
      { cali_idx: 3, k_value: 11, filament_id: 'GFL99' },
    ];
    const reply = replyTo({ command: 'extrusion_cali_get', filaments });
    assert.deepEqual(bambuCalibrationTable(reply), [
      { index: 2, name: 'Profile 2', filamentId: 'GFL99', settingId: '', pressureAdvance: 0.031 },
    ]);
  });

  test('name the slot of what was measured', () => {
    // Unit 1 and tray 2 make slot 6. Unit 255 is out of range and tray id 254 is above 15, so the
    // second is the external spool. The third has only a tray id, which is taken as the slot.
    const slots = [
      { ams_id: 1, slot_id: 2 },
      { ams_id: 255, slot_id: 0, tray_id: 254 },
      { tray_id: 9 },
    ];
    const filaments = slots.map((slot) => ({ ...slot, filament_id: 'GFL99', confidence: 0 }));
    const reply = replyTo({ command: 'flowrate_get_result', filaments });
    assert.deepEqual(
      bambuCalibrationResults(reply)?.map(({ slot }) => slot),
      [6, 254, 9],
    );
  });
});

test('a version needs a whole module, and the answer to our own question', () => {
  const module = [
    { name: 'ota', sn: '', sw_ver: '1' },
    { name: 'ota', sn: '00M00A000000001', sw_ver: '01.08.02.00', project_name: 'BL-P001' },
  ];
  const info = { command: 'get_version', sequence_id: '0', module };
  assert.deepEqual(parseBambuVersionPayload(bytes({ info })), {
    serial: '00M00A000000001',
    firmware: '01.08.02.00',
    model: 'X1C',
  });
  // Each of these replaces one member of a message that was just accepted, so that member alone
  // must be the cause of the error.
  for (const wrong of [{ sequence_id: '7' }, { result: 'fail' }, { module: [{}] }]) {
    const message = bytes({ info: { ...info, ...wrong } });
    // A string given to `throws` is looked for in the error's message. That works because
    // `BambuProtocolError` uses its code as the message when it gets no other.
    assert.throws(() => parseBambuVersionPayload(message), 'BAMBU_VERSION_INVALID');
  }
  assert.throws(() => parseBambuVersionPayload(bytes('nonsense')), 'BAMBU_VERSION_INVALID');
});

test('a still is a whole JPEG, and old after 15 seconds', () => {
  const at = '2026-01-01T00:00:00.000Z';
  const still = parseBambuStill(Uint8Array.of(0xff, 0xd8, 0xff, 0xd9), at);
  assert.equal(still.expiresAt, '2026-01-01T00:00:15.000Z');
  // The first lacks the final byte and the second ends in a different one.
  for (const wrong of [
    [0xff, 0xd8, 0xff],
    [0xff, 0xd8, 0xff, 0xd8],
  ]) {
    assert.throws(() => parseBambuStill(Uint8Array.from(wrong), at), 'BAMBU_STILL_INVALID');
  }
});

describe('announcements', () => {
  const lines = [
    'NOTIFY * HTTP/1.1',
    'HOST: 239.255.255.250:1900',
    'USN: 030AB0000000001',
    'DevModel.bambu.com: N1',
    'DevName.bambu.com: Workshop mini',
    '',
  ];
  const read = (text: string) =>
    parseBambuDiscoveryDatagram({
      datagram: { bytes: bytes(text), peer: { address: '192.0.2.7', interface: 'udp4' } },
      observedAt: '2026-01-01T00:00:00.000Z',
      expiresAt: '2026-01-01T00:05:00.000Z',
    });

  test('name a printer', () => {
    // Lines end in CRLF here and in a bare LF in the tests below; both must be read.
    const candidate = read(lines.join('\r\n'));
    assert.deepInclude(candidate, { id: 'bambu.a1-mini:030AB0000000001', name: 'Workshop mini' });
    assert.deepEqual(candidate.claimedIdentity, { model: 'A1 mini', serial: '030AB0000000001' });
  });

  // 'usn' clashes with 'USN' because names are compared in lower case. The last case fails on the
  // number of lines, before its repeated 'x' is looked at.
  for (const [fault, line] of [
    ['repeats a header', 'usn: 030AB0000000002'],
    ['has an empty header', 'Location:'],
    ['has a line without a name', ': 1'],
    ['is too long', 'x: 1\n'.repeat(64)],
  ] as const) {
    test(`count for nothing when one ${fault}`, () => {
      assert.throws(() => read([...lines, line].join('\n')), 'BAMBU_DISCOVERY_INVALID');
    });
  }

  test('don’t bring a serial number into a topic that is none', () => {
    // In MQTT, '/' divides the levels of a topic, and '+' and '#' are wildcards.
    const text = lines.join('\n').replace('030AB0000000001', '030/+/#');
    assert.throws(() => read(text), 'BAMBU_DISCOVERY_INVALID');
  });
});
