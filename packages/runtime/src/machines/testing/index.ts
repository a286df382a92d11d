// Runs a driver without its machine: against byte streams in memory, a clock and a log. What the driver
// reports is checked as the host checks it.

import { contentDigestOf, type JsonValue } from '@zorlen/core';
import { createPushQueue } from '@zorlen/rpc';
import { resolveRuntimePluginDefinition } from '../../plugins/plugin-capabilities.ts';
import type { MachineDefinition, MachineProvider } from '../definition.ts';
import { mergeObservations } from '../directory.ts';
import {
  machineCandidateSchema,
  machineDiscoveryEventSchema,
  type MachineCandidate,
  type MachineEndpoint,
} from '../discovery.ts';
import type { MachineArtifactReference } from '../jobs.ts';
import {
  admitComponentObservations,
  machineDescriptorSchema,
  machineObservationSchema,
  type MachineSnapshot,
} from '../observations.ts';
import type {
  ConnectStreamRequest,
  Datagram,
  MachineConnectionServices,
  MachineDiscoveryServices,
  MachineLogEntry,
  OpenSerialRequest,
  SerialPortDescription,
  ServiceTrust,
  UploadRequest,
} from '../services.ts';
import type { MachineSession } from '../session.ts';
import type { MachineStill } from '../still.ts';
import { createTestStream, type TestStream } from './test-stream.ts';

export type { TestStream } from './test-stream.ts';

export interface DriverHarnessOptions {
  /** Milliseconds since the epoch. With a test runner's false timers, `Date.now` follows them. */
  readonly now?: () => number;
  /** Access codes by their references. */
  readonly secrets?: Readonly<Record<string, string>>;
  /** What a discovery hears. */
  readonly datagrams?: readonly Datagram[];
  /** Without them, the host has no serial access. */
  readonly serialPorts?: readonly SerialPortDescription[];
  /** Without it, the host can't take pictures of network cameras. */
  readonly still?: MachineStill;
}

export interface DriverHarness {
  readonly log: readonly MachineLogEntry[];
  readonly uploads: readonly UploadRequest[];
  readonly discoveryServices: MachineDiscoveryServices;
  readonly connectionServices: MachineConnectionServices;
  /** The machine's end of the next stream that the driver opens, or has opened. */
  nextStream(): Promise<TestStream>;
  /** Puts a program where the driver can read it, and names it. */
  addArtifact(
    path: string,
    content: string | Uint8Array,
    facts?: Partial<MachineArtifactReference>,
  ): MachineArtifactReference;
  discover(
    provider: MachineProvider,
    options?: { readonly endpoint?: MachineEndpoint; readonly configuration?: JsonValue },
  ): Promise<MachineCandidate[]>;
  /** Connects to the candidate, or to the first one that the driver finds. */
  connect(provider: MachineProvider, options?: ConnectOptions): Promise<ConnectedMachine>;
}

export interface ConnectOptions {
  readonly candidate?: MachineCandidate;
  readonly configuration?: JsonValue;
  readonly secretRef?: string;
  readonly serviceTrust?: Readonly<Record<string, ServiceTrust>>;
}

export interface ConnectedMachine {
  readonly session: MachineSession;
  /** Every report so far, the changes merged in. */
  readonly reports: readonly MachineSnapshot[];
  /** The first report that passes, from the latest on. Fails when the driver stops reporting. */
  until(check: (report: MachineSnapshot) => boolean): Promise<MachineSnapshot>;
  /** Ends the session as the host does. */
  close(): Promise<void>;
}

export function createDriverHarness(options: DriverHarnessOptions = {}): DriverHarness {
  // The default Date.now is picked up once, here, so timers that replace the global Date have to
  // be installed before the harness is created.
  const { now = Date.now, secrets = {}, datagrams = [], serialPorts, still } = options;
  const clock = { now: () => new Date(now()).toISOString() };
  const log: MachineLogEntry[] = [];
  const uploads: UploadRequest[] = [];
  const artifacts = new Map<string, Uint8Array>();
  const streams = createPushQueue<TestStream>();
  // Serves network and serial connections alike. The driver gets one end of the pair, and the
  // other is queued for nextStream, so a test receives the machine ends in the order of opening.
  const open = async (request: ConnectStreamRequest | OpenSerialRequest) => {
    request.signal.throwIfAborted();
    const { driver, machine } = createTestStream(request);
    streams.push(machine);
    return driver;
  };

  // Optional services are left out altogether when their option is missing, so a driver can test
  // for the method. An empty serialPorts array still counts as given: the method exists and lists
  // nothing.
  const discoveryServices: MachineDiscoveryServices = {
    clock,
    async *listenDatagrams({ maximumDatagramBytes, maximumDatagrams, signal }) {
      signal.throwIfAborted();
      // Unsuitable datagrams are dropped before the count is applied. With lengths 0, 2000, 4 and
      // 8, a limit of 1500 bytes and a maximum of 1, the driver hears the one of 4 bytes. The
      // listening then ends without waiting for more.
      yield* datagrams
        .filter(({ bytes }) => bytes.length > 0 && bytes.length <= maximumDatagramBytes)
        .slice(0, maximumDatagrams);
    },
    ...(serialPorts && { listSerialPorts: async () => serialPorts }),
  };
  const connectionServices: MachineConnectionServices = {
    clock,
    async log(entry) {
      log.push(entry);
    },
    connectStream: open,
    ...(serialPorts && { openSerial: open }),
    async *readArtifact({ artifact, maximumBytes }) {
      // Judges the length stated in the reference, not the stored bytes, so a test can provoke
      // this error by passing a large length among the facts of addArtifact.
      if (artifact.length > maximumBytes) throw new Error('MACHINE_ARTIFACT_TOO_LARGE');
      const bytes = artifacts.get(artifact.path);
      if (!bytes) throw new Error('MACHINE_ARTIFACT_NOT_FOUND');
      // A copy, in one chunk, so a driver that writes into its buffer doesn't alter the stored
      // program for the next read.
      yield bytes.slice();
    },
    async resolveSecret({ reference }) {
      const secret = secrets[reference];
      if (secret === undefined) throw new Error('MACHINE_SECRET_UNKNOWN');
      return secret;
    },
    async uploadFile(request) {
      // Nothing is transferred: the request is kept for the test to inspect, and its full length
      // is reported as written.
      uploads.push(request);
      return { bytesWritten: request.bytes.length };
    },
    ...(still && { captureNetworkStill: async () => still }),
  };

  const discover: DriverHarness['discover'] = async (
    provider,
    { endpoint, configuration } = {},
  ) => {
    const definition = await definitionOf(provider);
    const found: MachineCandidate[] = [];
    const input = { configuration: configuration ?? {}, ...(endpoint && { endpoint }) };
    // The controller is dropped at once, so this signal never aborts. The driver's discovery has
    // to end by itself, or discover doesn't return.
    const { signal } = new AbortController();
    for await (const event of definition.discover({ ...input, signal }, discoveryServices)) {
      // Every event is parsed, including those that aren't kept, so a malformed one fails the
      // discovery. Repeated finds of one machine stay in the list as separate entries.
      const { type, ...about } = machineDiscoveryEventSchema.parse(event);
      if (type === 'found' && 'candidate' in about) found.push(about.candidate);
    }
    return found;
  };

  return {
    log,
    uploads,
    discoveryServices,
    connectionServices,
    async nextStream() {
      // Waits if no stream has been opened yet. Each stream is handed out once, so a second call
      // waits for the next one.
      return (await streams.iterable.next()).value!;
    },
    addArtifact(path, content, facts) {
      const bytes = typeof content === 'string' ? new TextEncoder().encode(content) : content;
      // Adding to the same path again replaces the earlier content. The facts are spread last into
      // the reference, so they can make it disagree with these bytes on purpose.
      artifacts.set(path, bytes);
      return {
        projectId: 'project',
        path,
        digest: contentDigestOf(bytes),
        length: bytes.length,
        mediaType: 'application/octet-stream',
        contract: { id: 'test.program', version: 1 },
        selectedMember: path,
        ...facts,
      };
    },
    discover,
    // Without a candidate it runs a discovery first; if that finds nothing, the candidate schema
    // throws on undefined. Without a secretRef the driver gets "none", which resolveSecret rejects
    // unless secrets has an entry of that name.
    async connect(provider, connectOptions = {}) {
      const { configuration = {}, secretRef = 'none', serviceTrust = {} } = connectOptions;
      const candidate =
        connectOptions.candidate ?? (await discover(provider, { configuration }))[0];
      const definition = await definitionOf(provider);
      // One signal covers both the connecting and the observing, and the returned close() aborts
      // it.
      const lifetime = new AbortController();
      const session = await definition.connect(
        {
          candidate: machineCandidateSchema.parse(candidate),
          configuration,
          connection: { secretRef, serviceTrust },
          signal: lifetime.signal,
        },
        connectionServices,
      );
      // Parsed only to check it; the result isn't used. A bad descriptor fails connect before any
      // observing starts.
      machineDescriptorSchema.parse(await session.getDescriptor());
      return watchSession(session, lifetime);
    },
  };
}

const definitionOf = (provider: MachineProvider) =>
  resolveRuntimePluginDefinition<MachineDefinition>('machine', provider);

/**
 * A single background loop collects the reports, and until() reads them by index. They meet
 * through the reports array, the changed promise that wakes waiting readers, and ended, which
 * records why the loop stopped.
 */
function watchSession(session: MachineSession, lifetime: AbortController): ConnectedMachine {
  const reports: MachineSnapshot[] = [];
  let changed = Promise.withResolvers<void>();
  // The error is wrapped in an object so that even a thrown undefined counts as an end.
  let ended: { readonly error: unknown } | undefined;
  // Wakes whoever waits now, then puts a fresh promise in place for the next change.
  const tell = (): void => {
    changed.resolve();
    changed = Promise.withResolvers();
  };
  const watching = (async () => {
    for await (const item of session.observe({ signal: lifetime.signal })) {
      // A report that fails the schema or the folding throws out of the loop. That ends the
      // observing, and the error surfaces from until().
      reports.push(foldObservation(reports.at(-1), machineObservationSchema.parse(item)));
      tell();
    }
  })().then(
    () => (ended = { error: new Error('The driver stopped reporting.') }),
    (error: unknown) => (ended = { error }),
  );
  // Runs after ended is set, because it hangs on the promise of the handlers above. Without this
  // last wake-up, a pending until() would wait forever once the driver stops.
  watching.finally(tell);

  return {
    session,
    reports,
    async until(check) {
      // Starts at the latest report, or at 0 when there is none: with three reports it checks
      // index 2, then 3 and on. Going by index means that reports arriving in a burst are each
      // checked.
      for (let next = Math.max(0, reports.length - 1); ; next += 1) {
        while (next >= reports.length) {
          // Looked at only when no unchecked report is left, so reports that came just before the
          // end can still pass.
          if (ended) throw ended.error;
          await changed.promise;
        }
        if (check(reports[next]!)) return reports[next]!;
      }
    },
    async close() {
      // Aborting comes first so that the observe loop can finish, and the last wait makes sure it
      // has. A driver whose observe ignores both the signal and its own close() keeps this
      // pending. Errors from the loop go into ended and aren't thrown here.
      lifetime.abort(new Error('The test has ended.'));
      await session.close();
      await watching;
    },
  };
}

function foldObservation(
  last: MachineSnapshot | undefined,
  item: ReturnType<typeof machineObservationSchema.parse>,
): MachineSnapshot {
  const candidates = item.type === 'snapshot' ? item.snapshot.components : item.components;
  const observedAt = item.type === 'snapshot' ? item.snapshot.observedAt : item.observedAt;
  const { components, refused } = admitComponentObservations(candidates, observedAt);
  // One refused component fails the whole report, so a test notices it instead of seeing the
  // component go missing.
  if (refused[0]) throw refused[0].error;
  // A whole snapshot replaces everything reported before; only a change is merged into the last
  // report, which is why the first item can't be one.
  if (item.type === 'snapshot') return { ...item.snapshot, components };
  if (!last) throw new Error('The first report has to be a whole snapshot.');
  return { ...last, observedAt, components: mergeObservations(last.components, components) };
}
