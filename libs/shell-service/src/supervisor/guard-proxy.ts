// The last proxy between a contained program and the network. The names that a program may reach were granted by a
// person; this one sees to it that none of them leads to this computer or its local network.

import { lookup } from 'node:dns/promises';
import { createServer, request, type IncomingMessage } from 'node:http';
import { BlockList, connect, isIP, type AddressInfo, type Socket } from 'node:net';
import { networkInterfaces } from 'node:os';
import { pipeline } from 'node:stream';
import { codeOf } from '@zorlen/core';

/**
 * `host` comes without the brackets of an IPv6 address. For CONNECT, `port` can be any number of
 * up to five digits, so `reach` still has to refuse those above 65535.
 */
export interface RequestTarget {
  readonly connect: boolean;
  readonly host: string;
  readonly port: number;
}

/** Where a request line wants to go. Nothing when it names no such place. */
export function target(line: string): RequestTarget | undefined {
  const [method = '', address = ''] = line.split(' ');
  if (method.toUpperCase() === 'CONNECT') {
    // An IPv6 address is full of colons, so it must stand in brackets to be told from its port.
    // Without a port nothing matches, and `host` stays undefined.
    const [, bracketed, plain, port] =
      /^(?:\[([^\]]+)\]|([^:[\]]+)):(\d{1,5})$/.exec(address) ?? [];
    const host = bracketed ?? plain;
    return host === undefined ? undefined : { connect: true, host, port: Number(port) };
  }
  const url = URL.parse(address);
  if (url?.protocol !== 'http:') return undefined;
  // `hostname` keeps the brackets of an IPv6 address, which a lookup would not take. `port` is
  // empty when the URL names none or names 80.
  const host = url.hostname.replace(/^\[(.*)\]$/, '$1');
  return { connect: false, host, port: Number(url.port || 80) };
}

export interface ResolvedAddress {
  readonly address: string;
  readonly family: number;
}

/** Connects with the first address that answers. IPv4 goes first, since many networks only seem to have IPv6. */
export async function dialFirst<Connection extends { destroy(): void }>(
  addresses: readonly ResolvedAddress[],
  port: number,
  dial: (
    address: ResolvedAddress,
    port: number,
  ) => {
    readonly socket: Connection;
    readonly connected: Promise<unknown>;
  },
  track: (socket: Connection) => void,
): Promise<Connection | undefined> {
  // The sort is stable and makes a copy, so the order of the resolver stays within each family.
  for (const address of addresses.toSorted((one, other) => one.family - other.family)) {
    const { socket, connected } = dial(address, port);
    // Tracked before the wait, so that `close` can also end a socket that is still connecting.
    track(socket);
    try {
      await connected;
      return socket;
    } catch {
      socket.destroy();
    }
  }
  return undefined;
}

export interface GuardProxy {
  readonly address: string;
  close(): void;
}

export async function startGuardProxy(): Promise<GuardProxy> {
  // Holds the connections of clients as well as those to the network. Closing the server only
  // stops new ones, so `close` has to destroy these itself.
  const sockets = new Set<Socket>();
  const track = (socket: Socket) => {
    sockets.add(socket);
    socket.on('error', () => socket.destroy());
    socket.once('close', () => sockets.delete(socket));
  };
  // Gives a connected socket, or the HTTP status to refuse with: 400 for a line that names no
  // usable place, 403 when all its addresses are local, 502 when the name has no address or none
  // answers.
  const reach = async (line: string): Promise<Socket | number> => {
    const place = target(line);
    if (!place || place.port > 65_535) return 400;
    const found = await lookup(place.host, { all: true }).catch(() => []);
    if (found.length === 0) return 502;
    // A name with both public and local addresses stays reachable through the public ones. What is
    // dialled is the address checked here, not the name, so a second lookup can't lead elsewhere.
    const open = found.filter(({ address }) => !isLocalAddress(address));
    if (open.length === 0) return 403;
    return (await dialFirst(open, place.port, dialAddress, track)) ?? 502;
  };

  const server = createServer((incoming, outgoing) => {
    void (async () => {
      const socket = await reach(requestLineOf(incoming));
      if (typeof socket === 'number') return void outgoing.writeHead(socket).end();
      // These two headers are meant for a proxy, not for the server behind it.
      const { 'proxy-connection': _, 'proxy-authorization': __, ...headers } = incoming.headers;
      const { pathname, search } = new URL(incoming.url!);
      const onward = request({
        // Hands over the socket that `reach` opened; otherwise `request` would resolve and connect
        // by itself, past the check.
        createConnection: () => socket,
        method: incoming.method,
        path: pathname + search,
        headers: { ...headers, connection: 'close' },
      });
      onward.once('response', (answer) => {
        outgoing.writeHead(answer.statusCode!, answer.headers);
        pipeline(answer, outgoing, () => undefined);
      });
      onward.once('error', () => outgoing.destroy());
      pipeline(incoming, onward, () => undefined);
    })();
  });
  server.on('connection', track);
  server.on('connect', (incoming, client: Socket, head) => {
    void (async () => {
      const socket = await reach(requestLineOf(incoming));
      if (typeof socket === 'number') return void client.end(`HTTP/1.1 ${socket} Refused\r\n\r\n`);
      client.write('HTTP/1.1 200 Connected\r\n\r\n');
      // `head` holds what the client sent right behind its request. It has to go out before the
      // pipeline adds anything.
      socket.write(head);
      // Carries both directions; when either side fails, both sockets are destroyed.
      pipeline(client, socket, client, () => undefined);
    })();
  });
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(0, '127.0.0.1', resolve);
  });
  const { port } = server.address() as AddressInfo;
  return {
    address: `http://127.0.0.1:${port}`,
    close() {
      server.close();
      for (const socket of sockets) socket.destroy();
    },
  };
}

function requestLineOf({ method, url, httpVersion }: IncomingMessage): string {
  return `${method} ${url} HTTP/${httpVersion}`;
}

function dialAddress({ address }: ResolvedAddress, port: number) {
  const socket = connect({ host: address, port });
  const { promise: connected, resolve, reject } = Promise.withResolvers<void>();
  socket.once('connect', resolve);
  socket.once('error', (error) => reject(new Error(codeOf(error), { cause: error })));
  return { socket, connected };
}

const localNetworks = new BlockList();
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16], // also where clouds tell a computer its secrets
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
  ['224.0.0.0', 3],
] as const) {
  localNetworks.addSubnet(network, prefix, 'ipv4');
  localNetworks.addSubnet(`::ffff:${network}`, 96 + prefix, 'ipv6');
}
for (const [network, prefix] of [
  ['::', 127], // nobody, and this computer
  ['64:ff9b::', 96], // other names of IPv4 addresses
  ['fc00::', 7],
  ['fe80::', 10],
  ['ff00::', 8],
] as const) {
  localNetworks.addSubnet(network, prefix, 'ipv6');
}

/**
 * The interfaces are read anew on each call, so an address that the computer gets later counts
 * too.
 */
export function isLocalAddress(address: string, interfaces = networkInterfaces()): boolean {
  const family = isIP(address) === 6 ? 'ipv6' : 'ipv4';
  const own = new BlockList(); // a computer may have addresses that everybody can reach
  for (const each of Object.values(interfaces).flat()) {
    if (each) own.addAddress(each.address, each.family === 'IPv6' ? 'ipv6' : 'ipv4');
  }
  return localNetworks.check(address, family) || own.check(address, family);
}
