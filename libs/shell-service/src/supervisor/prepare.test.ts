/*
 * Tests the rules that decide where a contained program may connect and which sandbox commands are
 * accepted. Parsing, address checks and the order of dialling are tested as plain functions, with
 * made-up interfaces and sockets. One test talks to a real proxy on the loopback interface, but
 * asks only for places that are refused before anything is dialled.
 */
import { once } from 'node:events';
import { connect } from 'node:net';
import type { NetworkInterfaceInfo } from 'node:os';
import { missingDependencies } from '@zorlen/contained-processes';
import { expect, onTestFinished, test, vi } from 'vitest';
import { dialFirst, isLocalAddress, startGuardProxy, target } from './guard-proxy.ts';
import { sandboxMarker } from './prepare.ts';

test.each([
  ['CONNECT [::1]:443 HTTP/1.1', { connect: true, host: '::1', port: 443 }],
  ['connect example.com:8443 HTTP/1.1', { connect: true, host: 'example.com', port: 8443 }],
  ['CONNECT example.com HTTP/1.1', undefined],
  ['GET http://example.com/a HTTP/1.1', { connect: false, host: 'example.com', port: 80 }],
  ['GET http://[::1]:81/ HTTP/1.1', { connect: false, host: '::1', port: 81 }],
  ['GET https://example.com/ HTTP/1.1', undefined],
  ['GET /a HTTP/1.1', undefined],
])('the request "%s" goes to %o', (line, place) => expect(target(line)).toEqual(place));

test('this computer and its network are told from the others', () => {
  const local = '127.0.0.1 10.1.2.3 172.20.0.1 192.168.1.1 169.254.169.254 0.0.0.0 ::1 :: fe80::1';
  // The last one carries an IPv4 address in its low 32 bits: `7f00:1` is 127.0.0.1.
  const mapped = 'fd00::1 ::ffff:127.0.0.1 ::ffff:10.0.0.1 64:ff9b::7f00:1';
  for (const address of `${local} ${mapped}`.split(' ')) {
    expect(isLocalAddress(address), address).toBe(true);
  }
  // None of these lies in a local network, so only the interfaces passed in decide: the same
  // address is local with `eth0` and not without it.
  const own = [
    { address: '203.0.113.9', family: 'IPv4' },
    { address: '2001:db8::9', family: 'IPv6' },
  ] as NetworkInterfaceInfo[];
  for (const address of ['203.0.113.9', '::ffff:203.0.113.9', '2001:db8::9']) {
    expect(isLocalAddress(address, { eth0: own }), address).toBe(true);
    expect(isLocalAddress(address, {}), address).toBe(false);
  }
  for (const address of ['93.184.216.34', '172.32.0.1', '2606:2800::1', '::ffff:93.184.216.34']) {
    expect(isLocalAddress(address), address).toBe(false);
  }
});

test('the first address that answers is used, IPv4 before IPv6', async () => {
  const sockets: { readonly address: string; readonly destroy: () => void }[] = [];
  const dial = ({ address }: { readonly address: string }) => {
    const socket = { address, destroy: vi.fn() };
    const connected = address === 'b' ? Promise.resolve() : Promise.reject(new Error('closed'));
    return { socket, connected };
  };
  // The IPv6 address comes first on purpose. Sorted, the order is a, b, c, and since b answers, c
  // is never dialled.
  const addresses = [
    { address: 'c', family: 6 },
    { address: 'a', family: 4 },
    { address: 'b', family: 4 },
  ];
  const found = await dialFirst(addresses, 1, dial, (socket) => sockets.push(socket));
  expect(found?.address).toBe('b');
  expect(sockets.map(({ address }) => address)).toEqual(['a', 'b']);
  expect(sockets[0]!.destroy).toHaveBeenCalled();
  // Only c and a are left here, and both refuse.
  expect(await dialFirst(addresses.slice(0, 2), 1, dial, () => undefined)).toBeUndefined();
});

test('a place that cannot be is refused, and the proxy goes on', async () => {
  const proxy = await startGuardProxy();
  onTestFinished(() => proxy.close());
  const { port } = new URL(proxy.address);
  // 99999 has five digits and so passes the pattern, but is no port. The second round also shows
  // that the proxy survived the first.
  for (const [place, status] of [
    ['127.0.0.1:99999', 400],
    ['127.0.0.1:80', 403],
  ] as const) {
    const socket = connect(Number(port), '127.0.0.1');
    socket.write(`CONNECT ${place} HTTP/1.1\r\nHost: ${place}\r\n\r\n`);
    const [answer] = await once(socket, 'data');
    expect(String(answer)).toMatch(`HTTP/1.1 ${status} `);
  }
});

test('only a sandbox of the expected form is started', () => {
  const start = '/usr/bin/bwrap --new-session --die-with-parent ';
  const check = (...argv: string[]) => sandboxMarker(argv, '/usr/bin/bwrap', 'linux');
  expect(check('sh', '-c', `${start}sh`)).toBeUndefined();
  // The line must begin with bwrap, so a command put before it is refused even though the rest is
  // as expected.
  expect(check('sh', '-c', `true; ${start}sh`)).toContain('did not start bwrap');
  expect(check('sh', `${start}sh`)).toContain('does not recognise');
  // A warning about seccomp counts as something missing even when there are no errors; other
  // warnings don't.
  const warned = (warning: string) => missingDependencies({ errors: [], warnings: [warning] });
  expect(warned('no SECCOMP filter')).toBe('no SECCOMP filter');
  expect(warned('an old bwrap')).toBeUndefined();
});
