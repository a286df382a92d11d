/*
 * Exercises the services of a runtime against real sockets, processes and files on the local
 * machine. One temporary folder, two certificates, one staged secret and one runtime are shared by
 * the tests, which start their own servers and close them when they finish. The certificate called
 * own is what the servers present, and other stands for a wrong pin. The tests that need vsftpd or
 * ffmpeg run only where these programs can be started.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import {
  createServer as createTcpServer,
  type AddressInfo,
  type Server,
  type Socket,
} from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createServer as createTlsServer } from 'node:tls';
import { contentDigestOf } from '@zorlen/core';
import { canRun, eventually } from '@zorlen/core/testing';
import type { ConnectStreamRequest } from '@zorlen/runtime/machines';
import { describe, expect, onTestFinished, test } from 'vitest';
import { freeUdpPort } from '../fixtures/bench.ts';
import { startCamera } from '../fixtures/camera.ts';
import { createCertificate } from '../fixtures/certificate.ts';
import { freePort } from '../fixtures/free-port.ts';
import { createFileSecretVault } from '../secrets/file-vault.ts';
import { createMachineSecretStore } from '../secrets/secret-store.ts';
import { createNodeMachineRuntime } from './runtime.ts';
import { pinOf } from './sockets.ts';

const folder = mkdtempSync(join(tmpdir(), 'machine-services-'));
const own = createCertificate(folder, 'own');
const other = createCertificate(folder, 'other');
const secrets = createMachineSecretStore({ vault: createFileSecretVault(folder) });
// The upload and camera tests refer to this secret as vault:code, and the camera that accepts its
// viewer is started with the same text.
secrets.stage('vault:code', 'secret');
const program = Buffer.from('G1 X1');
const runtime = createNodeMachineRuntime({ secrets, readArtifact: async () => program });
const services = runtime.connection();
/**
 * The controller isn't kept, so this signal never fires. A test that calls something off needs a
 * controller of its own.
 */
const { signal } = new AbortController();

/**
 * Strips the BEGIN and END lines and the line breaks from the PEM text and decodes the rest,
 * because pinOf digests the DER bytes, just as openSocket does with what the server presents.
 */
const pinnedTo = (certificate: { readonly cert: string }) =>
  pinOf(Buffer.from(certificate.cert.replaceAll(/-----.*-----|\n/g, ''), 'base64'));

async function listen(server: Server): Promise<{ address: string; port: number }> {
  server.listen(0, '127.0.0.1');
  // The address is known only once the server listens; port 0 lets the system choose a free one.
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  return { address: '127.0.0.1', port: (server.address() as AddressInfo).port };
}

describe('a byte stream', () => {
  // Starts a server for one test and connects to it. The request is spread last, so a test can
  // replace any default, such as the limits of 8 bytes in each direction.
  const connect = async (
    serve: (socket: Socket) => void,
    request: Partial<ConnectStreamRequest> = {},
  ) => {
    const served = (socket: Socket) => {
      // The client may tear the connection down at any time, and an error without a listener would
      // end the test process.
      socket.on('error', () => undefined);
      serve(socket);
    };
    const isTls = request.transport === 'tls';
    const server = isTls
      ? createTlsServer({ key: own.key, cert: own.cert }, served)
      : createTcpServer(served);
    return services.connectStream({
      endpoint: await listen(server),
      transport: 'tcp',
      trust: { type: 'system' },
      connectTimeout: 30_000,
      idleTimeout: 30_000,
      maximumReadBytes: 8,
      maximumWriteBytes: 8,
      signal,
      ...request,
    });
  };
  const bytes = (length: number) => new Uint8Array(length).fill(65);

  test('takes no more than it may, and what went before stands', async () => {
    const received = Promise.withResolvers<Buffer>();
    const stream = await connect((socket) => socket.once('data', received.resolve));
    await stream.write(bytes(5));
    // The limit counts the whole stream and not one write: 5 bytes pass, but 5 + 4 = 9 exceeds 8.
    // The server must then have received exactly the first 5.
    await assert.rejects(stream.write(bytes(4)), /MACHINE_STREAM_WRITE_LIMIT/);
    assert.equal((await received.promise).length, 5);
    await stream.close();
  });

  const silence = () => undefined;
  // Each row breaks one rule: 9 bytes arrive where 8 are allowed, nothing arrives for 50 ms, or
  // the signal fires while the reader waits.
  for (const [name, serve, request, code] of [
    [
      'that brings more than it may',
      (socket: Socket) => void socket.write(bytes(9)),
      {},
      'MACHINE_STREAM_READ_LIMIT',
    ],
    ['without traffic', silence, { idleTimeout: 50 }, 'MACHINE_STREAM_IDLE_TIMEOUT'],
    ['that is called off', silence, {}, 'MACHINE_STREAM_ABORTED'],
  ] as const) {
    test(`${name} fails its reader`, async () => {
      const lifetime = new AbortController();
      const stream = await connect(serve, { ...request, signal: lifetime.signal });
      // Aborted only after connect has finished, so that the failure comes from the stream and not
      // from opening the socket.
      if (code === 'MACHINE_STREAM_ABORTED') lifetime.abort();
      await assert.rejects(Array.fromAsync(stream.readable), new RegExp(code));
      await stream.close();
      // Closing a second time, even after a failure, must not reject.
      await stream.close();
    });
  }

  test('is opened only to the machine whose certificate was pinned', async () => {
    const hello = (socket: Socket) => void socket.end('hello');
    const tls = { transport: 'tls' } as const;
    const stream = await connect(hello, { ...tls, trust: pinnedTo(own) });
    const [chunk] = await Array.fromAsync(stream.readable);
    assert.equal(Buffer.from(chunk!).toString(), 'hello');
    // The server still presents own, so the handshake succeeds and the comparison of the pins is
    // what fails.
    const mismatch = connect(hello, { ...tls, trust: pinnedTo(other) });
    await assert.rejects(mismatch, /MACHINE_TLS_PIN_MISMATCH/);
    await assert.rejects(connect(hello, tls), /MACHINE_CONNECT_FAILED/); // no authority signed it
  });
});

// In each round the empty text and the 8 bytes of 'too long' must be passed over, and the 3 bytes
// of 'one' fit into 4. Two rounds are thus needed to reach the maximum of 2, which ends the
// listening long before the 60 seconds do.
test('datagrams are heard up to their number, without empty and long ones', async () => {
  const port = await freeUdpPort();
  const request = {
    port,
    durationMs: 60_000,
    maximumDatagramBytes: 4,
    maximumDatagrams: 2,
    signal,
  };
  const socket = createSocket('udp4');
  // Sent again and again, since a datagram that leaves before the listener is bound is lost.
  const calls = setInterval(() => {
    for (const text of ['', 'too long', 'one']) socket.send(text, port, '127.0.0.1');
  }, 20);
  const heard = await Array.fromAsync(runtime.discovery.listenDatagrams(request));
  clearInterval(calls);
  socket.close();
  const texts = heard.map(({ bytes }) => Buffer.from(bytes).toString());
  assert.deepEqual(texts, ['one', 'one']);
});

test('a program is given only if it is the one that the job names', async () => {
  const artifact = {
    projectId: 'p',
    path: 'a.nc',
    digest: contentDigestOf(program),
    length: program.length,
    mediaType: 'text/x-gcode',
    contract: { id: 'gcode', version: 1 },
    selectedMember: 'a.nc',
  };
  // Changes one property of a description that is otherwise right, so that a rejection can be put
  // down to that property.
  const read = (change: Partial<typeof artifact>, maximumBytes = 100) =>
    Array.fromAsync(
      services.readArtifact({ artifact: { ...artifact, ...change }, maximumBytes, signal }),
    );
  assert.deepEqual((await read({})).map(Buffer.from), [program]);
  // The program has 5 bytes: a maximum of 2 is too small for it, and a stated length of 4
  // contradicts it.
  await assert.rejects(read({}, 2), /MACHINE_ARTIFACT_TOO_LARGE/);
  await assert.rejects(read({ length: 4 }), /MACHINE_ARTIFACT_MISMATCH/);
  // A well-formed digest, but of other content.
  await assert.rejects(read({ digest: contentDigestOf(own.cert as never) }), /MISMATCH/);
});

test.runIf(canRun('vsftpd'))('a program is uploaded to the pinned server alone', async () => {
  const root = mkdtempSync(join(tmpdir(), 'machine-ftp-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const port = await freePort();
  for (const [name, mode] of [
    ['in', 0o777],
    ['empty', 0o755],
  ] as const) {
    mkdirSync(join(root, name));
    // Set apart from mkdirSync, whose mode would be cut by the umask of the process. The folder
    // 'in' must be writable for the anonymous user, whereas 'empty' serves as the chroot folder.
    chmodSync(join(root, name), mode);
  }
  chmodSync(root, 0o755); // the server refuses a root that its guests can write
  const settings = {
    listen: 'YES',
    listen_port: port,
    listen_address: '127.0.0.1',
    background: 'NO',
    run_as_launching_user: 'YES',
    seccomp_sandbox: 'NO',
    anonymous_enable: 'YES',
    write_enable: 'YES',
    anon_upload_enable: 'YES',
    anon_root: root,
    ssl_enable: 'YES',
    implicit_ssl: 'YES',
    allow_anon_ssl: 'YES',
    force_anon_data_ssl: 'YES',
    require_ssl_reuse: 'YES', // as printers do
    rsa_cert_file: own.certificateFile,
    rsa_private_key_file: own.keyFile,
    ssl_ciphers: 'HIGH',
    secure_chroot_dir: join(root, 'empty'),
  };
  const lines = Object.entries(settings).map(([name, value]) => `${name}=${value}\n`);
  writeFileSync(join(root, 'vsftpd.conf'), lines.join(''));
  const server = spawn('vsftpd', [join(root, 'vsftpd.conf')], { stdio: 'ignore' });
  onTestFinished(() => void server.kill('SIGKILL'));

  // 50,000 lines of 6 bytes, far more than one TLS record holds, so an upload that stops early or
  // loses a part shows up in the comparison below.
  const content = Buffer.alloc(300_000, 'G1 X1\n');
  const upload = (request: object = {}) =>
    services.uploadFile({
      endpoint: { address: '127.0.0.1', port },
      trust: pinnedTo(own),
      connectTimeout: 30_000,
      username: 'anonymous',
      secretRef: 'vault:code',
      remoteName: 'in/program.nc',
      bytes: content,
      signal,
      ...request,
    });
  // The server was spawned a moment ago and may not listen yet, hence the repeated tries. The
  // rejections further down need none, because this upload has shown that it is up.
  assert.deepEqual(await eventually(upload), { bytesWritten: content.length });
  assert.deepEqual(readFileSync(join(root, 'in', 'program.nc')), content);
  // The line break in the third name would end the FTP command and start a second one that deletes
  // the uploaded program, so the name must be refused as a request.
  for (const [request, code] of [
    [{ trust: pinnedTo(other) }, 'MACHINE_TLS_PIN_MISMATCH'],
    [{ remoteName: 'nowhere/program.nc' }, 'MACHINE_UPLOAD_REFUSED'],
    [{ remoteName: 'in/a\r\nDELE in/program.nc' }, 'MACHINE_UPLOAD_REQUEST_INVALID'],
    [{ bytes: new Uint8Array() }, 'MACHINE_UPLOAD_REQUEST_INVALID'],
  ] as const) {
    await assert.rejects(upload(request), new RegExp(code));
  }
});

// The second answer names port 0 × 256 + 1 = 1 for the data connection. Nothing is expected to
// listen there, and the error must name that port rather than the one of the control connection.
test.for([
  ['that the connection broke off', undefined, /MACHINE_UPLOAD_INTERRUPTED/],
  ['which port is blocked', '227 Use it (127,0,0,1,0,1)\r\n', /ECONNREFUSED \S+:1\b/],
] as const)('an upload tells %s', async ([, answer, reason]) => {
  const server = createTlsServer({ key: own.key, cert: own.cert }, (socket) => {
    socket.on('error', () => undefined);
    socket.write('220 Ready\r\n');
    socket.on('data', (command) => {
      // Every other command gets the same 230, which is enough to bring the client to the point
      // where it asks for a data port.
      if (!/^(?:EPSV|PASV)/.test(String(command))) socket.write('230 Done\r\n');
      else if (answer) socket.write(answer);
      else socket.end();
    });
  });
  const upload = services.uploadFile({
    endpoint: await listen(server),
    trust: pinnedTo(own),
    connectTimeout: 30_000,
    username: 'anonymous',
    secretRef: 'vault:code',
    remoteName: 'program.nc',
    bytes: program,
    signal,
  });
  await assert.rejects(upload, reason);
});

describe.runIf(canRun('ffmpeg'))('a camera', () => {
  const capture = async (password: string) => {
    const camera = await startCamera(own, password);
    onTestFinished(() => camera.close());
    const still = services.captureNetworkStill!({
      endpoint: { address: '127.0.0.1', port: camera.port },
      trust: pinnedTo(own),
      secretRef: 'vault:code',
      username: 'viewer',
      path: '/live',
      connectTimeout: 100_000,
      maximumBytes: 1_000_000,
      signal,
    });
    // The pending promise is wrapped in an object, because an async function that returned it
    // directly would wait for it, and a test couldn't look at the camera after a rejection.
    return { camera, still };
  };

  test('gives a picture to who knows its password', async () => {
    const { bytes, mediaType } = await (await capture('secret')).still;
    // The markers that open and close a JPEG, FF D8 and FF D9, so the picture is whole and has
    // nothing around it.
    assert.deepEqual([...bytes.subarray(0, 2), ...bytes.subarray(-2)], [255, 216, 255, 217]);
    assert.equal(mediaType, 'image/jpeg');
  });

  test('that refuses a password isn’t tried again', async () => {
    const { camera, still } = await capture('another');
    await assert.rejects(still, /MACHINE_STILL_REFUSED/);
    // The timeout of 100 seconds leaves ample time for another attempt, so a single login shows
    // that the refusal itself ended the capture.
    expect(camera.logins).toBe(1);
  });
});
