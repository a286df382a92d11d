/*
 * Turns a machine seen in discovery into one that the host keeps. discover checks the
 * configuration, lets the driver search, and remembers finds by candidate id. beginBinding accepts
 * only a find that is unchanged and unexpired, and opens a ceremony under a random id unless the
 * machine is bound already and in order. completeBinding takes that ceremony, pins certificates,
 * connects once as proof, and then adds or replaces the record. Finds and ceremonies live in
 * memory alone, so after clear a person starts again from discovery.
 */
import { isIP } from 'node:net';
import {
  cloneBoundedJson,
  codeOf,
  CodedError,
  isEqual,
  isJsonValue,
  messageOf,
  randomUuid,
  type BoundedJsonLimits,
  type JsonValue,
} from '@zorlen/core';
import {
  machineDiscoveryEventSchema,
  machineEndpointSchema,
  type MachineCalls,
  type MachineCandidate,
  type MachineDirectoryEntry,
  type MachineDiscoveryEvent,
  type MachineSession,
  type MachineStreams,
  type ServiceTrust,
} from '@zorlen/runtime/machines';
import type { Admitted } from '../admission/authority.ts';
import { MachineError } from '../machine-error.ts';
import { assertCurrent, replyWithin } from '../operations/run.ts';
import { secretReferenceOf, type MachineSecretStore } from '../secrets/secret-store.ts';
import type { MachineRuntime } from '../services/runtime.ts';
import { pinOf } from '../services/sockets.ts';
import type { MachineRecord } from '../store/machine-record.ts';
import type { NewMachine } from '../store/store.ts';
import { bindingNeeds, type BindingNeeds, type Providers } from './providers.ts';
import { asksForBinding, closeSession, openSession, plainReason } from './supervisor.ts';

/** What a person entered to complete a binding. */
export interface BindingCompletion {
  readonly ceremonyId: string;
  readonly address?: string | undefined;
  /**
   * Where the driver needs a code, undefined means the one saved for the same serial number. That
   * works only for a bound machine that shows its pinned certificates.
   */
  readonly accessCode?: string | undefined;
}

export interface BindingOutcome {
  readonly status: 'bound';
  readonly machineId: string;
}

export interface MachineBindingsOptions {
  readonly providers: Providers;
  readonly runtime: MachineRuntime | undefined;
  readonly secrets: MachineSecretStore | undefined;
  readonly records: () => readonly MachineRecord[];
  readonly entry: (machineId: string) => MachineDirectoryEntry | undefined;
  /** Keeps a new machine and connects to it. */
  readonly add: (machine: NewMachine) => Promise<MachineRecord>;
  /** Binds a known machine anew. */
  readonly replace: (record: MachineRecord) => Promise<void>;
  readonly onError: (error: Error) => void;
}

interface Discovered {
  readonly providerId: string;
  readonly configuration: JsonValue;
  readonly candidate: MachineCandidate;
}

interface Ceremony extends Discovered {
  readonly name: string;
}

const MAX_CANDIDATES = 256;
const MAX_CEREMONIES = 64;
const PIN_MILLISECONDS = 30_000;
/**
 * Counts from the opened session to its first connected snapshot; opening isn't included.
 */
const FIRST_REPORT_MILLISECONDS = 30_000;

const configurationLimits: BoundedJsonLimits = {
  code: 'NODE_MACHINE_BINDING_CONFIGURATION',
  maximumNodes: 2048,
  maximumDepth: 20,
  maximumCharacters: 65_536,
};
const discoveryLimits: BoundedJsonLimits = {
  code: 'NODE_MACHINE_DISCOVERY',
  maximumNodes: 256,
  maximumDepth: 8,
  maximumCharacters: 16_384,
};

/** Finds machines, and makes those that a person picks their own. */
export class MachineBindings {
  readonly #options: MachineBindingsOptions;
  /**
   * Shared by all searches: a later find with the same candidate id replaces the earlier one,
   * whichever driver made it.
   */
  readonly #discovered = new Map<string, Discovered>();
  readonly #ceremonies = new Map<string, Ceremony>();

  constructor(options: MachineBindingsOptions) {
    this.#options = options;
  }

  async *discover(
    { providerId, endpoint, configuration }: MachineStreams['discover']['input'],
    caller: Admitted,
  ): AsyncGenerator<MachineDiscoveryEvent> {
    const { providers, runtime } = this.#options;
    await providers.load();
    const { manifest } = providers.require(providerId);
    if (!runtime) throw new MachineError('MACHINE_PROVIDER_UNAVAILABLE');
    if (endpoint) {
      // An endpoint that fails the schema leaves data undefined, so this one comparison refuses
      // both a malformed endpoint and one of another transport.
      const { data } = machineEndpointSchema.safeParse(endpoint);
      if (data?.transport !== manifest.connection.transport) {
        throw new MachineError('MACHINE_DISCOVERY_ENDPOINT_INVALID');
      }
    }
    const definition = await providers.definitionOf(providerId);
    const checked =
      await definition.bindingConfiguration.schema['~standard'].validate(configuration);
    if (checked.issues || !isJsonValue(checked.value)) {
      throw new MachineError('MACHINE_BINDING_CONFIGURATION_INVALID', checked.issues);
    }
    const values = cloneBoundedJson(checked.value, configurationLimits);
    const { signal } = caller;
    const found = definition.discover(
      { configuration: values, ...(endpoint && { endpoint }), signal },
      runtime.discovery,
    );
    for await (const item of found) {
      assertCurrent(caller);
      const event = machineDiscoveryEventSchema.parse(cloneBoundedJson(item, discoveryLimits));
      if (event.type === 'lost') {
        this.#discovered.delete(event.candidateId);
        yield event;
        continue;
      }
      const { candidate } = event;
      // With 256 finds held, one that is held already can still be refreshed, but a new id ends
      // the search with an error. A lost event frees its place.
      if (!this.#discovered.has(candidate.id) && this.#discovered.size >= MAX_CANDIDATES) {
        throw new MachineError('MACHINE_DISCOVERY_CANDIDATE_LIMIT');
      }
      this.#discovered.set(candidate.id, { providerId, configuration: values, candidate });
      yield { type: 'found', candidate: await this.#withCredentialFlag(providerId, candidate) };
    }
  }

  /** Whether its access code is there already. The code itself isn't read. */
  async #withCredentialFlag(
    providerId: string,
    candidate: MachineCandidate,
  ): Promise<MachineCandidate> {
    const { runtime, onError } = this.#options;
    const { serial } = candidate.claimedIdentity;
    if (serial === undefined || !runtime) return candidate;
    try {
      const isSaved = await runtime.credentials.has(secretReferenceOf(providerId, serial));
      return isSaved ? { ...candidate, credential: 'saved' } : candidate;
    } catch (error) {
      onError(error as Error);
      return candidate;
    }
  }

  beginBinding({
    candidate: given,
    name: givenName,
  }: MachineCalls['beginBinding']['input']): MachineCalls['beginBinding']['result'] {
    const { runtime, records, entry } = this.#options;
    if (!runtime) throw new MachineError('MACHINE_OPERATION_UNAVAILABLE');
    // Composed and decomposed spellings of a name become one before the checks. A name with spaces
    // around it is refused, not trimmed, and isWellFormed refuses lone surrogates.
    const name = givenName.normalize('NFC');
    if (name === '' || name !== name.trim() || !name.isWellFormed() || /\p{Cc}/u.test(name)) {
      throw new MachineError('MACHINE_BINDING_NAME_INVALID');
    }
    const discovered = this.#discovered.get(given.id);
    const { credential: _credential, ...candidate } = given;
    // The candidate must come back as it was sent, key order included, since it is compared as
    // text. An expiry that can't be parsed gives NaN, for which the comparison is false, so it
    // counts as expired.
    const isCurrent =
      discovered &&
      Date.parse(discovered.candidate.expiresAt) > Date.parse(runtime.discovery.clock.now()) &&
      JSON.stringify(candidate) === JSON.stringify(discovered.candidate);
    if (!isCurrent) throw new MachineError('MACHINE_BINDING_CANDIDATE_EXPIRED');
    const bound = records().find(
      (record) =>
        record.providerId === discovered.providerId && record.candidate.id === candidate.id,
    );
    const alerts = (bound && entry(bound.id)?.snapshot.alerts) ?? [];
    // A bound machine still gets a ceremony when its alerts ask for binding or a service has no
    // pin. If the driver lists control and camera but only control is pinned, the machine is bound
    // anew to gain the camera.
    if (bound && !asksForBinding(alerts) && this.#hasAllPins(bound)) {
      return { status: 'bound', machineId: bound.id };
    }
    // At the limit the oldest makes room, so a new try isn't refused because of abandoned ones.
    if (this.#ceremonies.size >= MAX_CEREMONIES) {
      const [oldest] = this.#ceremonies.keys(); // each try that failed has left one behind
      this.#ceremonies.delete(oldest!);
    }
    const ceremonyId = randomUuid();
    this.#ceremonies.set(ceremonyId, { ...discovered, name });
    return { status: 'operator-action-required', ceremonyId };
  }

  /** Whether no service of the machine was away when it was bound. */
  #hasAllPins({ providerId, connection }: MachineRecord): boolean {
    const { services } = bindingNeeds(this.#options.providers, providerId);
    return services.every(({ id }) => id in connection.serviceTrust);
  }

  /**
   * Leaves out the configuration and the name. The result is undefined also while completeBinding
   * is at work, as that takes the ceremony out of the map.
   */
  describeBinding(ceremonyId: string): Pick<Ceremony, 'providerId' | 'candidate'> | undefined {
    const ceremony = this.#ceremonies.get(ceremonyId);
    return ceremony && { providerId: ceremony.providerId, candidate: ceremony.candidate };
  }

  /** Connects with what the person entered. Only a machine that answers becomes theirs. */
  async completeBinding(completion: BindingCompletion): Promise<BindingOutcome> {
    const { ceremonyId } = completion;
    const ceremony = this.#ceremonies.get(ceremonyId);
    if (!ceremony) {
      throw new CodedError(
        'MACHINE_BINDING_UNKNOWN',
        'This has taken too long. Look for the machine again.',
      );
    }
    this.#ceremonies.delete(ceremonyId); // two answers must not bind it twice
    try {
      return await this.#complete(ceremony, completion);
    } catch (error) {
      this.#ceremonies.set(ceremonyId, ceremony); // the person may have mistyped
      throw error;
    }
  }

  /**
   * The order matters: pins first, then the trial connection, then saving the code, and the record
   * last. A machine that fails its proof therefore gets neither a saved code nor a record.
   */
  async #complete(
    { providerId, configuration, candidate: found, name }: Ceremony,
    { address, accessCode }: BindingCompletion,
  ): Promise<BindingOutcome> {
    const { providers, runtime, secrets, records, add, replace } = this.#options;
    if (!runtime || !secrets) throw new MachineError('MACHINE_OPERATION_UNAVAILABLE');
    const provider = providers.require(providerId);
    const needs = bindingNeeds(providers, providerId);
    const candidate = address === undefined ? found : withAddress(found, address);
    // Without a serial number the reference is random and matches no record, so the code has to be
    // entered. The value 'none' also tells proveMachine to leave out its hint about the code.
    const secretRef = needs.code
      ? secretReferenceOf(providerId, candidate.claimedIdentity.serial ?? randomUuid())
      : 'none';
    // The bound machine whose saved code would be used. With an entered code this stays undefined,
    // so the certificates aren't compared and new ones can take the place of the old.
    const owner =
      needs.code && accessCode === undefined
        ? records().find(({ connection }) => connection.secretRef === secretRef)
        : undefined;
    if (needs.code && accessCode === undefined && !(owner && (await secrets.has(secretRef)))) {
      throw new CodedError('MACHINE_BINDING_CODE_REQUIRED', 'Enter the machine’s access code.');
    }
    // The entered code is staged for the trial connection and saved only once that has succeeded.
    // The finally block unstages it after a failure too.
    const unstage =
      needs.code && accessCode !== undefined
        ? secrets.stage(secretRef, accessCode)
        : () => undefined;
    try {
      const shown = await pinServices(runtime, candidate, needs.services);
      // Must come before proveMachine, which opens a session with the reference of the saved code.
      if (owner) assertSameMachine(owner, { candidate, shown });
      // Pins shown now win, and an owner's old ones stay for services that are away. With control
      // and camera pinned and the camera off, shown holds control alone, yet both pins remain.
      const serviceTrust = { ...owner?.connection.serviceTrust, ...shown };
      const connection = { secretRef, serviceTrust };
      const physicalId = await proveMachine(
        await providers.definitionOf(providerId),
        { record: { candidate, configuration, connection }, provider },
        runtime,
      );
      if (needs.code && accessCode !== undefined) {
        await secrets.save(secretRef, accessCode, {
          label: `Qiv: ${name.replaceAll(/["\\\p{Cc}]/gu, ' ')}`,
          facts: { provider: providerId },
        });
      }
      const boundAt = runtime.discovery.clock.now();
      const machine = {
        name,
        providerId,
        physicalId,
        candidate,
        configuration,
        connection,
        boundAt,
      };
      // Matched by the identity that the machine reported, not by candidate id, so one found under
      // a new id or address keeps its machine id instead of being added twice.
      const known = records().find(
        (record) => record.providerId === providerId && record.physicalId === physicalId,
      );
      if (known) {
        await replace({ ...known, ...machine });
        return { status: 'bound', machineId: known.id };
      }
      const { id: machineId } = await add(machine);
      return { status: 'bound', machineId };
    } finally {
      unstage();
    }
  }

  clear(): void {
    this.#discovered.clear();
    this.#ceremonies.clear();
  }
}

/**
 * Changes the endpoint alone: the candidate's id and claimed identity stay as discovered. The text
 * is trimmed, and counts as a path where the transport isn't network.
 */
function withAddress(candidate: MachineCandidate, address: string): MachineCandidate {
  const { endpoint } = candidate;
  const { data } =
    endpoint.transport === 'network'
      ? machineEndpointSchema.safeParse({ ...endpoint, address: address.trim() })
      : machineEndpointSchema.safeParse({ ...endpoint, path: address.trim() });
  if (!data) {
    throw new CodedError('MACHINE_BINDING_ADDRESS_INVALID', `“${address}” is no address.`);
  }
  return { ...candidate, endpoint: data };
}

/**
 * Remembers the certificates that the machine shows now. Another one later on isn't this machine, so a camera that is
 * away is left out until the machine is bound again: whoever shows a certificate then would get the access code.
 */
async function pinServices(
  runtime: MachineRuntime,
  { endpoint }: MachineCandidate,
  services: BindingNeeds['services'],
): Promise<Record<string, ServiceTrust>> {
  if (endpoint.transport !== 'network') return {};
  const pins = services.map(async ({ id, label, port = endpoint.port ?? 0, isCamera }) => {
    const { signal } = new AbortController();
    try {
      const certificate = await runtime.readCertificate({
        endpoint: { address: endpoint.address, port },
        connectTimeout: PIN_MILLISECONDS,
        signal,
      });
      // Each service gives a list of one pair, or an empty one for an absent camera. With control
      // answering and the camera off, flat leaves the control pair alone.
      return [[id, pinOf(certificate)] as const];
    } catch (error) {
      if (isCamera) return [];
      const where = isIP(endpoint.address) === 6 ? `[${endpoint.address}]` : endpoint.address;
      const message = `${label} of the machine doesn’t answer at ${where}:${port}.`;
      throw new CodedError('MACHINE_BINDING_UNREACHABLE', message, { cause: error });
    }
  });
  return Object.fromEntries((await Promise.all(pins)).flat());
}

/**
 * Any device on the network can call out a known machine's serial number, so that machine's saved code goes only to who
 * shows its certificates.
 */
function assertSameMachine(
  { name, candidate: known, connection }: MachineRecord,
  {
    candidate,
    shown,
  }: {
    readonly candidate: MachineCandidate;
    readonly shown: Readonly<Record<string, ServiceTrust>>;
  },
): void {
  const pins = connection.serviceTrust;
  const isWhereItWas =
    known.endpoint.transport === 'network' &&
    candidate.endpoint.transport === 'network' &&
    known.endpoint.address === candidate.endpoint.address;
  const services = Object.entries(shown);
  // At least one shown service must be pinned already, so an empty shown fails, and a changed pin
  // fails at any address. Say control is pinned as A, and control A and camera B are shown: at the
  // known address that passes, elsewhere it fails because B equals no pin.
  const isSame =
    services.some(([id]) => id in pins) &&
    services.every(([id, pin]) =>
      id in pins
        ? isEqual(pins[id], pin)
        : // A camera that was off has no pin yet. Elsewhere, somebody may pass on the other services and add their own.
          isWhereItWas || Object.values(pins).some((other) => isEqual(other, pin)),
    );
  if (isSame) return;
  throw new CodedError(
    'MACHINE_BINDING_OTHER_CERTIFICATE',
    `This shows another certificate than ${name} did. If it is yours, enter its access code.`,
  );
}

/** Connects once, and gives the identity that the machine tells when it reports. */
async function proveMachine(
  definition: Parameters<typeof openSession>[0],
  machine: Parameters<typeof openSession>[1],
  runtime: MachineRuntime,
): Promise<string> {
  const lifetime = new AbortController();
  let session: MachineSession | undefined;
  try {
    session = await openSession(definition, machine, { runtime, signal: lifetime.signal });
    await replyWithin(FIRST_REPORT_MILLISECONDS, untilConnected(session, lifetime.signal));
    return (await session.getDescriptor()).id;
  } catch (error) {
    // A message that differs from its code is meant for people and goes on unchanged. A
    // MachineError is wrapped instead: MACHINE_CONNECT_FAILED keeps its code but gets a readable
    // sentence.
    const isCoded = codeOf(error) !== undefined && codeOf(error) !== messageOf(error);
    if (isCoded) throw error;
    const hint = machine.record.connection.secretRef === 'none' ? '' : ' Check the access code.';
    const message = `The machine can’t be connected: ${plainReason(error)}${hint}`;
    throw new CodedError(codeOf(error) ?? 'MACHINE_BINDING_FAILED', message, { cause: error });
  } finally {
    lifetime.abort(new Error('The machine has proven itself.'));
    // A rejection here would replace the result or the first error. The session is still undefined
    // if opening it failed.
    await closeSession(session).catch(() => undefined);
  }
}

/**
 * Passes over snapshots in other states until one is connected. An occupied machine ends the wait
 * at once, and a stream that ends early counts as a failed connection.
 */
async function untilConnected(session: MachineSession, signal: AbortSignal): Promise<void> {
  for await (const item of session.observe({ signal })) {
    if (item.type !== 'snapshot') continue;
    const { connection, alerts } = item.snapshot;
    if (connection === 'connected') return;
    if (connection === 'occupied') {
      const message = alerts[0]?.message ?? 'Another application holds this machine.';
      throw new CodedError('MACHINE_UNAVAILABLE', message);
    }
  }
  throw new MachineError('MACHINE_CONNECT_FAILED');
}
