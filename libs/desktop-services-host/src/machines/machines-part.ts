/*
 * Serves the person's machines to windows, to the agent's tools and to approvals, all from one
 * host that is opened when first needed. Each connection gets a session with the grants of its
 * kind, which ends with the connection. If the host can't be opened, the caller is told why
 * through a refusing channel, and a later connection tries again. Before quitting, the host is
 * quiesced, which can be undone by resuming; closing ends it.
 */
import { codeOf, CodedError, messageOf } from '@zorlen/core';
import {
  createHostAdmissionAuthority,
  createMachineSecretStore,
  createNodeMachineHost,
  createNodeMachineRuntime,
  MachineHostStartInFlightError,
  observeAdmissionRefusals,
  openMachineHostIdentity,
  openSecretVault,
  type HostAdmissionAuthority,
  type MachineHost,
} from '@zorlen/machine-host';
import { wrapMessagePort, wrapMessagePortMain, type ChannelPort } from '@zorlen/rpc';
import type { MachineProvider, MachinesRoute } from '@zorlen/runtime/machines';
import { admissionEntry, machineEntry } from '@zorlen/usage-reports/machine-entries';
import type { HostServices, MachinesPart } from '../parts.ts';
import { agentSession, approvalSession, personSession } from './grants.ts';
import { ProjectArtifacts } from './project-artifacts.ts';
import { serveRefusal } from './refusing-channel.ts';

export interface MachinesPartOptions {
  readonly services: Pick<
    HostServices,
    'log' | 'reports' | 'trustedRoots' | 'providerForAgentRoot' | 'isReviewingQuit'
  >;
  /** Keeps the machines of the person, whatever project is open. */
  readonly storeRoot: string;
  /** Loads the drivers, which takes a moment, when the person has a machine or looks for one. */
  readonly loadProviders: () => Promise<readonly MachineProvider[]>;
}

export interface DesktopMachines extends MachinesPart {
  /** The way for the agent's tools, which may do less than a person. */
  readonly agentRoute: MachinesRoute;
  /** Takes what a person has answered to the agent's requests, and nothing else. */
  readonly approvalRoute: MachinesRoute;
}

export function createMachinesPart(options: MachinesPartOptions): DesktopMachines {
  return new DesktopMachinesPart(options);
}

interface OpenedMachines {
  readonly host: MachineHost;
  readonly admission: HostAdmissionAuthority;
}

class DesktopMachinesPart implements DesktopMachines {
  /**
   * Field initialisers run before the constructor's body, so the options aren't set yet. That
   * works because the route only keeps its session and reaches for the options when somebody
   * connects.
   */
  readonly agentRoute = this.#routeOf(agentSession);
  readonly approvalRoute = this.#routeOf(approvalSession);
  readonly #options: MachinesPartOptions;
  readonly #artifacts: ProjectArtifacts;
  /** The one opening that all share who ask. One that fails is forgotten, so that the next one may have more luck. */
  #opening: Promise<OpenedMachines> | undefined;
  /**
   * Undoes the last quiesce. It is kept until the quit is called off.
   */
  #resume: (() => void) | undefined;
  /** Nobody is served any more. */
  #isEnding = false;

  constructor(options: MachinesPartOptions) {
    this.#options = options;
    this.#artifacts = new ProjectArtifacts(options.services);
  }

  async serve(port: Parameters<MachinesPart['serve']>[0]): Promise<void> {
    await this.#serve(wrapMessagePortMain(port), personSession);
  }

  #routeOf(session: typeof personSession): MachinesRoute {
    return {
      available: true,
      connect: () => {
        // The caller gets its end at once, while the host may still be opening behind the other. A
        // failed opening therefore shows in the caller's first question, not in connecting.
        const { port1, port2 } = new MessageChannel();
        void this.#serve(wrapMessagePort(port1 as never), session);
        return wrapMessagePort(port2 as never);
      },
    };
  }

  async #serve(port: ChannelPort, session: typeof personSession): Promise<void> {
    const { log } = this.#options.services;
    let machines: OpenedMachines;
    try {
      machines = await this.#ensure();
    } catch (error) {
      // Another owner of the store is an expected case with a code of its own, which callers can
      // tell apart. Other errors reach them unchanged.
      const isOwned = codeOf(error) === 'AUTHORITY_ALREADY_OWNED';
      const reason = isOwned ? 'owned-elsewhere' : messageOf(error);
      log('machines.unavailable', { reason }, 'warn');
      // When all is ending, the port is closed at once instead of being kept open to explain the
      // refusal.
      if (this.#isEnding) return port.close();
      const owned = 'MACHINE_STORE_OWNED_ELSEWHERE';
      return serveRefusal(port, isOwned ? new CodedError(owned, owned) : error);
    }
    // Asked again because a quiesce or close may have begun while the host was opening.
    if (this.#isEnding) return port.close();
    const { host, admission } = machines;
    // Issued for this connection alone and revoked when it closes, so its grants don't outlive it
    // and other connections keep theirs.
    const issued = host.issueSession(session);
    host.serve({ port, session: issued }).onClose(() => admission.revoke(issued));
    log('machines-served');
  }

  #ensure(): Promise<OpenedMachines> {
    // This comes before the question about quitting, so a host that is open or opening still takes
    // new connections during a review. Only a new opening is refused.
    if (this.#opening) return this.#opening;
    if (this.#options.services.isReviewingQuit()) {
      const message = 'Qiv is reviewing a quit request. Cancel quitting to connect a machine.';
      return Promise.reject(new Error(message));
    }
    const opening = this.#open();
    // Stored without an await since the check above, so two callers can't both open the store.
    this.#opening = opening;
    // Callers get the original promise and still see its failure. The comparison makes sure that a
    // late failure clears its own opening and not a newer one.
    opening.catch(() => {
      if (this.#opening === opening) this.#opening = undefined;
    });
    return opening;
  }

  async #open(): Promise<OpenedMachines> {
    const { services, storeRoot, loadProviders } = this.#options;
    const { log, reports } = services;
    // Comes first, as both the admission authority and the host need these ids.
    const { hostId, authorityId } = await openMachineHostIdentity(storeRoot);
    const authority = createHostAdmissionAuthority({ hostId });
    // Reporting wraps the authority. The result goes to the host and is also what revokes
    // sessions, so both work on the same one.
    const admission = reports
      ? observeAdmissionRefusals(authority, (refusal) => reports.record(admissionEntry(refusal)))
      : authority;
    const vault = openSecretVault({ directory: storeRoot, env: process.env });
    log('machines.vault', { kind: vault.kind });
    const secrets = createMachineSecretStore({ vault, legacyDirectory: storeRoot });
    const host = await createNodeMachineHost({
      storeRoot,
      hostId,
      authorityId,
      admission,
      loadProviders,
      secrets,
      runtime: createNodeMachineRuntime({
        secrets,
        readArtifact: (artifact, signal) => this.#artifacts.read(artifact, signal),
        log(entry) {
          // The two bad levels of drivers become "warn" here; entries of other levels are logged
          // without one.
          const isBad = entry.level === 'error' || entry.level === 'warning';
          if (isBad) log('machines.provider', entry, 'warn');
          else log('machines.provider', entry);
        },
      }),
      ...(reports && {
        onOperation: (done) => reports.record(machineEntry(done, done.milliseconds, {})),
      }),
      onError: (error) => log('machines.error', { message: error.message }, 'warn'),
    });
    log('machine-host-opened', { hostId });
    return { host, admission };
  }

  /** Returns the machines that get their work from here. Nothing is opened for it: without a host, nothing is sent. */
  async streaming() {
    // Waits for an opening that is under way, and takes one that failed as no host at all, which
    // gives an empty list.
    const opened = await this.#opening?.catch(() => undefined);
    return opened?.host.streamingMachines() ?? [];
  }

  async completeBinding(binding: Parameters<MachinesPart['completeBinding']>[0]) {
    // Unlike streaming, this opens the host if need be, and so can be refused during a quit
    // review.
    const { host } = await this.#ensure();
    return host.completeBinding(binding);
  }

  async quiesce(): Promise<void> {
    const opened = await this.#opening?.catch(() => undefined);
    try {
      this.#resume = await opened?.host.quiesce();
      // Set only after the host has come to rest. If that fails, connections are still served, as
      // the quit can't go ahead.
      this.#isEnding = true;
    } catch (error) {
      // This error brings its own way back, which is kept so that resume can undo what was already
      // stopped. The caller still gets the error.
      if (error instanceof MachineHostStartInFlightError) this.#resume = error.resume;
      throw error;
    }
  }

  /**
   * Does no harm without a quiesce before it: the stored callback is optional and is dropped after
   * one use.
   */
  resume(): void {
    this.#isEnding = false;
    this.#resume?.();
    this.#resume = undefined;
  }

  async close(): Promise<void> {
    // Set before waiting, so that a connection that awaits the same opening is closed rather than
    // given a session on a host about to close.
    this.#isEnding = true;
    const opened = await this.#opening?.catch(() => undefined);
    await opened?.host.close();
  }
}
