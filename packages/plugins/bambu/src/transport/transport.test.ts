/*
 * Tests the link to a printer and the pictures of its camera. The first group talks over real
 * streams to a test printer and needs `mosquitto`; the second plays the camera by hand through the
 * harness's streams, byte by byte. Both build their input with `inputFor`, which pins one
 * certificate for the control service and the camera.
 */
import { canRun, eventually } from '@zorlen/core/testing';
import {
  machineManifestOf,
  type MachineConnectInput,
  type MachineConnectionServices,
  type ServiceTrust,
} from '@zorlen/runtime/machines';
import { createDriverHarness } from '@zorlen/runtime/machines/testing';
import { assert, describe, expect, onTestFinished, test } from 'vitest';
import { connectStream } from '../../../../machine-host/src/services/streams.ts';
import { accessCode, startTestPrinter, type TestPrinter } from '../fixtures/test-printer.ts';
import { maximumStillBytes } from '../messages/still.ts';
import { bambuManifest, bambuSubmissionConfiguration } from '../models/manifest.ts';
import { openBambuSession } from '../session/session.ts';
import { openPrinterLink } from './printer-link.ts';
import { bambuStillCapture, captureJpegStill } from './stills.ts';

/**
 * Never aborted: it merely fills the places that require a signal.
 */
const { signal } = new AbortController();
const designed = { status: 'designed', reason: 'It hasn’t been tried.' } as const;

/**
 * `secretRef` is a key into the secrets given to the harness, so a test picks a right or wrong
 * access code by name.
 */
function inputFor(trust: ServiceTrust, secretRef = 'code'): MachineConnectInput {
  return {
    candidate: {
      id: 'bambu.x1c:127.0.0.1',
      name: 'Printer',
      endpoint: { transport: 'network', address: '127.0.0.1' },
      claimedIdentity: { model: 'X1C' },
      observedAt: '2026-01-01T00:00:00.000Z',
      expiresAt: '2026-01-01T00:05:00.000Z',
    },
    configuration: {},
    connection: { secretRef, serviceTrust: { mqtt: trust, camera: trust } },
    signal,
  };
}

describe.runIf(canRun('mosquitto'))('a printer on the network', () => {
  // Prepares everything for a link to the given test printer, but connects only when `open` is
  // called, so a test can pass another input first.
  function reach({ port, trust }: TestPrinter, options: { secretRef?: string } = {}) {
    const { connectionServices } = createDriverHarness({
      secrets: { code: accessCode, wrong: '87654321' },
    });
    // The real `connectStream` replaces the harness's, so that bytes do cross the network here.
    const runtime: MachineConnectionServices = { ...connectionServices, connectStream };
    const declared = bambuManifest('X1C', {
      isSimulated: false,
      qualification: designed,
      qualifications: [],
    });
    // The declared services give way to one with the test printer's own port.
    const services = [{ id: 'mqtt', label: 'The control service', port }];
    const manifest = machineManifestOf(
      { ...declared, connection: { ...declared.connection, services } },
      bambuSubmissionConfiguration.manifest,
    );
    const input = inputFor(trust, options.secretRef);
    return {
      manifest,
      runtime,
      open: (given: MachineConnectInput = input) =>
        openPrinterLink({ input: given, runtime, manifest }),
    };
  }

  test('is watched and driven, however much it says', async () => {
    const printer = await startTestPrinter();
    const { open, manifest, runtime } = reach(printer);
    const opening = open();
    const link = await opening;
    onTestFinished(() => link.close());
    let hasEnded = false;
    // Not awaited, because the link should outlive all the traffic below; the flag is checked
    // before the printer is stopped.
    void link.ended.then(() => (hasEnded = true));
    // Its number isn't known before it speaks.
    printer.simulator.push();
    const session = await openBambuSession({
      model: 'X1C',
      name: 'Printer',
      manifest,
      link,
      form: 'b',
      runtime,
      readArtifact: () => Promise.reject(new Error('There is no program.')),
      stillCapture: { type: 'unsupported' },
      signal,
    });
    assert.equal((await session.getDescriptor()).id, '00MSIMULATOR001');

    // Not faster than they are taken, as from a printer: the broker would drop them.
    const say = async (report: string) => {
      // With QoS 1 the promise waits for the broker's acknowledgement, which keeps the reports
      // from piling up.
      await printer.client.publishAsync(printer.topics.report, report, { qos: 1 });
    };
    const reportOf = (value: object) =>
      JSON.stringify({ print: { command: 'push_status', ...value } });
    const long = reportOf({ noise: 'x'.repeat(100_000) });
    // About 3.5 MB, sent before the wait for a second connection; the loop further down adds about
    // 2.5 MB.
    for (let sent = 0; sent < 35; sent += 1) await say(long);
    // The first connection carries few more, so the next one has to hear the printer before they come.
    const short = reportOf({ noise: 'x' });
    let heard = 0;
    link.subscribe((message) => {
      // Short reports are told from the long ones by their length alone, which works because their
      // text is plain ASCII.
      if (message.length === short.length) heard += 1;
    });
    let said = 0;
    await eventually(async () => {
      said += 1;
      await say(short);
      // One connection delivers a report once, so after three reports `heard` would be 3 at most
      // and never above `said`. It gets ahead only when reports arrive twice, as they do while two
      // connections listen.
      assert.isAbove(heard, said, 'only one connection hears the printer');
    });
    for (let sent = 0; sent < 25; sent += 1) await say(long);
    // A printer has to answer in time, so nothing may be left to read before it is asked.
    await say(reportOf({ nozzle_temper: 123 }));
    // The temperature was sent last, so seeing 123 shows that the session has worked through the
    // long reports before it.
    for await (const observation of session.observe({ signal })) {
      if (JSON.stringify(observation).includes('123')) break;
    }
    assert(session.actions.type === 'supported');
    const receipt = await session.actions.apply({
      operationId: 'light',
      componentId: 'light',
      action: 'switch.set',
      version: 1,
      expectedRunId: null,
      parameters: { on: false },
      requestedBy: { kind: 'user' },
      signal,
    });
    assert.equal(receipt.status, 'accepted');
    // Asks the simulator itself, since an accepted receipt alone wouldn't show that the command
    // arrived.
    assert.isFalse(printer.simulator.isLightOn);
    assert.isFalse(hasEnded);

    printer.stop();
    // Publishing is tried only after the link has ended, so the rejection comes from a closed link
    // and not from a race with the shutdown.
    await link.ended;
    await expect(link.publish({ print: { command: 'pause' } })).rejects.toMatchObject({
      code: 'BAMBU_MQTT_TRANSPORT_FAILED',
    });
  });

  test('refuses a wrong access code, and one with another certificate isn’t trusted', async () => {
    const printer = await startTestPrinter();
    const wrongCode = reach(printer, { secretRef: 'wrong' });
    await expect(wrongCode.open()).rejects.toMatchObject({ code: 'BAMBU_ACCESS_CODE_REFUSED' });
    const { open } = reach(printer);
    const other: ServiceTrust = { type: 'pinned', certificate: `sha256:${'0'.repeat(64)}` };
    // Only the trust differs from a good input. The access code is the right one, so the refusal
    // has to come from the certificate.
    await expect(open(inputFor(other))).rejects.toMatchObject({
      code: 'BAMBU_CERTIFICATE_CHANGED',
    });
  });
});

describe('a picture of the camera', () => {
  // Seven bytes with the start and end markers of a JPEG, enough to pass as a picture.
  const picture = Uint8Array.of(0xff, 0xd8, 1, 2, 3, 0xff, 0xd9);
  const head = (length: number) => {
    const bytes = new Uint8Array(16);
    new DataView(bytes.buffer).setUint32(0, length, true);
    return bytes;
  };
  const trust: ServiceTrust = { type: 'pinned', certificate: `sha256:${'0'.repeat(64)}` };
  // Returns both promises unawaited: the capture has to run on for the harness to get its stream,
  // and a test may fail the capture before there is one.
  const capture = (code = accessCode) => {
    const harness = createDriverHarness({ secrets: { code } });
    const still = captureJpegStill(inputFor(trust), harness.connectionServices, {
      port: 6000,
      signal,
    });
    return { still, camera: harness.nextStream() };
  };

  test('is read however its bytes arrive, after a login', async () => {
    const { still, camera } = capture();
    const { read, send, closed } = await camera;
    const login = (await read())!;
    assert.equal(login.length, 80);
    assert.equal(new TextDecoder().decode(login.subarray(16, 20)), 'bblp');
    // The code follows the head of 16 bytes and the user's field of 32, so it starts at 48.
    assert.equal(new TextDecoder().decode(login.subarray(48, 56)), accessCode);
    // The head is cut after 5 bytes. The next chunk brings its other 11 with 2 bytes of the
    // picture, and the last one the remaining 5 with two that don't belong to it and must be left
    // out.
    send(head(picture.length).subarray(0, 5));
    send(Uint8Array.of(...head(picture.length).subarray(5), ...picture.subarray(0, 2)));
    send(Uint8Array.of(...picture.subarray(2), 9, 9));
    assert.deepEqual((await still).bytes, picture);
    // Settles only if the capture closes its stream after the picture.
    await closed;
  });

  test('is refused with what to do when the camera was off as the printer was added', async () => {
    // The control service is pinned but the camera isn't, as when only the former could be
    // reached.
    const connection = { secretRef: 'code', serviceTrust: { mqtt: trust } };
    const { connectionServices } = createDriverHarness({ secrets: { code: accessCode } });
    const input = { ...inputFor(trust), connection };
    const camera = bambuStillCapture(input, connectionServices, 'A1 mini');
    assert(camera.type === 'supported');
    await expect(camera.capture({ signal })).rejects.toThrow(/live view .* add it once more/);
  });

  // A length of 3 is one below the least that is taken. The case that ends early sends 7 bytes, so
  // not even the head of 16 is filled.
  for (const [fault, sent, code] of [
    ['is too short', head(3), 'BAMBU_CAMERA_FRAME_INVALID'],
    ['is too long', head(maximumStillBytes + 1), 'BAMBU_CAMERA_FRAME_INVALID'],
    ['ends early', picture, 'BAMBU_CAMERA_FRAME_INCOMPLETE'],
  ] as const) {
    test(`fails when it ${fault}`, async () => {
      const { still, camera } = capture();
      const { send, end } = await camera;
      send(sent);
      end();
      await expect(still).rejects.toMatchObject({ code });
    });
  }

  test('needs an access code that fits into the login', async () => {
    // Both are one byte too long for the field of 32: 33 digits, and 11 euro signs of 3 bytes each
    // in UTF-8.
    for (const code of ['1'.repeat(33), '€'.repeat(11)]) {
      await expect(capture(code).still).rejects.toMatchObject({
        code: 'BAMBU_CAMERA_ACCESS_CODE_INVALID',
      });
    }
  });
});
