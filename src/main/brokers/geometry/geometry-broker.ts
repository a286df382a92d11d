import { after, messageOf } from '@zorlen/core';
import type { Confinement, Shell, ShellPort } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import { suiteTimes, type GeometryToMainFrame, type MainToGeometryFrame } from '@zorlen/types';
import { HostProcess } from '../host-process.ts';
import type { LiveHost } from '../kernel-hosts.ts';
import { createResidentWatch, type ResidentLimit } from '../resident-limit.ts';
import {
  GeometryJob,
  isAuthorized,
  type JobInput,
  type SuiteProject,
  type Unavailability,
} from './job.ts';
import { measurementRequest, suiteRequest, validMeasurementReply } from './requests.ts';

export interface GeometryBrokerOptions {
  readonly shell: Pick<Shell, 'createChannel' | 'forkUtility'>;
  readonly utilityEntry: string;
  readonly env: Readonly<Record<string, string>>;
  readonly confinement?: Confinement;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  readonly residentLimit?: ResidentLimit;
  readonly times?: Partial<BrokerTimes>;
}

/** The broker's patience, in milliseconds. */
export interface BrokerTimes {
  /** The time that a process has to stop a job by itself. */
  readonly cancel: number;
  /** The time until a killed process has to be gone. */
  readonly exit: number;
  /** The time after which a process ends that has nothing to do. */
  readonly idle: number;
  readonly measurement: number;
  readonly suite: number;
  /** How much longer than a single test may take a process can be silent. */
  readonly silence: number;
}

const usualTimes: BrokerTimes = {
  cancel: 3000,
  exit: 10_000,
  idle: 10 * 60_000, // the next run of tests finds its models loaded
  measurement: 2 * 60_000,
  suite: suiteTimes.deadline,
  silence: 5000,
};

/** A process and whom it serves. */
interface Slot {
  readonly generation: number;
  readonly process: HostProcess;
  readonly live: LiveHost;
  /** The project whose tests run here. They are programs, so the process serves no other one and measures for nobody. */
  readonly project: SuiteProject | undefined;
  /** The process has said something. Its start can take long on a busy computer. */
  hasStarted: boolean;
}

/** Has models measured and tests run in one process of their own, one job at a time. */
export class GeometryBroker {
  readonly #options: GeometryBrokerOptions;
  readonly #times: BrokerTimes;
  readonly #queue: GeometryJob[] = [];
  readonly #unused = new Set<ShellPort>();
  readonly #hosts = new Map<string, LiveHost>();
  readonly #watchMemory: () => void;
  #active: GeometryJob | undefined;
  #slot: Slot | undefined;
  #generations = 0;
  #jobs = 0;
  #isAccepting = true;
  #isStopping = false;
  #isUnhealthy = false;
  #exited: PromiseWithResolvers<void> | undefined;
  #stopExitTimer: () => void = () => undefined;
  #stopIdleTimer: () => void = () => undefined;
  #stopSilenceTimer: () => void = () => undefined;

  constructor(options: GeometryBrokerOptions) {
    const { residentLimit, log } = options;
    this.#options = options;
    this.#times = { ...usualTimes, ...options.times };
    const reportError = (error: unknown) => log.log('error', 'geometry.slot', error);
    this.#watchMemory = residentLimit
      ? createResidentWatch(residentLimit, this.#hosts, reportError)
      : () => undefined;
  }

  /** A port for a page, whose requests are measurements. */
  connectMeasurement(): ShellPort {
    return this.#connect((port, data) => {
      if (!measurementRequest(data)) return refuseMeasurement(port, data);
      this.#enqueue({ kind: 'measurement', request: data }, port);
      return undefined;
    });
  }

  /** A port for one run of a project's tests. */
  connectSuite(project: SuiteProject): ShellPort {
    return this.#connect((port, data) => {
      if (suiteRequest(data)) {
        this.#enqueue({ kind: 'suite', task: data, project }, port);
      } else {
        port.postMessage(
          { type: 'error', message: 'The geometry broker refused a malformed request.' },
          [],
        );
        port.close();
      }
    });
  }

  /** Calls off what works in folders that are no longer open to tests. */
  revokeUnauthorized(): void {
    const reason = 'The Metrova runner root grant was revoked.';
    for (const job of this.#queue.toReversed()) if (!job.mayRun) this.#cancel(job, reason);
    if (this.#active && !this.#active.mayRun) this.#cancel(this.#active, reason);

    const project = this.#slot?.project;
    if (!project || isAuthorized(project)) return;
    const active = this.#active;
    if (active && !active.isCancelled) {
      active.isCancelled = true;
      active.fail('The geometry process retained a revoked Metrova root.');
    }
    this.#killSlot('retained Metrova root grant revoked');
  }

  async dispose(): Promise<void> {
    const reason = 'The geometry broker is shutting down.';
    this.#isAccepting = false;
    for (const port of this.#unused) port.close();
    this.#unused.clear();
    for (const job of this.#queue.splice(0)) job.fail(reason);
    if (this.#active) this.#cancel(this.#active, reason);
    if (!this.#slot) return;
    this.#killSlot('shutdown');
    const late = Promise.withResolvers<never>();
    const stopTimer = after(this.#times.exit, () =>
      late.reject(new Error('The geometry process did not exit on shutdown.')),
    );
    await Promise.race([this.#exited!.promise, late.promise]).finally(stopTimer);
  }

  #connect(onRequest: (port: ShellPort, data: unknown) => void): ShellPort {
    if (!this.#isAccepting) throw new Error('The geometry broker is shutting down.');
    const { port1, port2: own } = this.#options.shell.createChannel();
    this.#unused.add(own);
    let isUsed = false;
    own.on('message', ({ data }) => {
      if (isUsed) return; // further frames concern its job
      isUsed = true;
      this.#unused.delete(own);
      onRequest(own, data);
    });
    own.once('close', () => this.#unused.delete(own));
    own.start();
    return port1;
  }

  #enqueue(input: JobInput, port: ShellPort): void {
    const job = new GeometryJob((this.#jobs += 1), input, port);
    port.once('close', () => this.#cancel(job, 'Nobody waits for it any more.'));
    port.on('message', ({ data }) => {
      const { type, reason } = (data ?? {}) as {
        readonly type?: unknown;
        readonly reason?: unknown;
      };
      if (type === 'cancel') this.#cancel(job, String(reason));
    });
    if (this.#isUnhealthy) return job.fail('The geometry process did not exit.');
    this.#queue.push(job);
    this.#pump();
    return undefined;
  }

  /** Starts the next job when the last one has left the process. */
  #pump(): void {
    if (this.#active || this.#isStopping || !this.#isAccepting) return;
    const [job] = this.#queue;
    if (!job) return this.#endWhenIdle();
    const project = job.input.kind === 'suite' ? job.input.project : undefined;
    if (this.#slot && this.#slot.project?.root !== project?.root) {
      return this.#killSlot('another project'); // its exit brings us back here
    }
    this.#queue.shift();
    this.#active = job;
    this.#stopIdleTimer();
    try {
      this.#start(job, (this.#slot ??= this.#fork(project)));
    } catch (error) {
      job.fail(`The geometry process could not take the job. ${messageOf(error)}`);
      this.#settle(job);
    }
    return undefined;
  }

  #start(job: GeometryJob, { process, hasStarted }: Slot): void {
    const { input } = job;
    const post = (frame: MainToGeometryFrame, ports: readonly ShellPort[] = []) =>
      process.utility.port.postMessage(frame, ports);
    const limit = input.kind === 'measurement' ? this.#times.measurement : this.#times.suite;
    job.stopTimer = after(limit, () =>
      this.#cancel(job, `It took longer than ${limit} ms.`, 'deadline'),
    );
    if (input.kind === 'measurement') {
      post({ type: 'job', requestId: job.id, task: { type: 'measure', request: input.request } });
    } else {
      if (input.task.type === 'run') job.lease = input.project.connectRuntime();
      post({ type: 'job', requestId: job.id, task: input.task }, job.lease ? [job.lease.port] : []);
    }
    if (hasStarted) this.#expectSignOfLife(job);
  }

  #fork(project: SuiteProject | undefined): Slot {
    const { shell, utilityEntry, env, confinement, log } = this.#options;
    const start = { entry: utilityEntry, env };
    const process = new HostProcess(start, {
      shell,
      serviceName: 'qiv-geometry-host',
      confinement,
    });
    const generation = (this.#generations += 1);
    const live: LiveHost = { hostId: `geometry-${generation}`, process };
    const slot: Slot = { generation, process, live, project, hasStarted: false };
    this.#exited = Promise.withResolvers();
    this.#hosts.set(live.hostId, live);
    this.#watchMemory();
    process.utility.once('exit', () => this.#slotExited(slot));
    process.utility.port.on('message', ({ data }) => this.#receive(data as GeometryToMainFrame));
    process.utility.port.start();
    if (project) {
      const frame: MainToGeometryFrame = { type: 'project', root: project.root };
      process.utility.port.postMessage(frame, project.connectFiles());
    }
    log.log('info', 'geometry.slot-forked', { generation });
    return slot;
  }

  #receive(frame: GeometryToMainFrame): void {
    if (this.#slot) this.#slot.hasStarted = true;
    const job = this.#active;
    if (!job) return;
    this.#expectSignOfLife(job);
    if (frame.type === 'alive' || frame.requestId !== job.id) return;
    if (frame.type === 'event') return job.tell({ type: 'event', event: frame.event });
    if (frame.type === 'failed') job.fail(frame.message);
    else if (job.input.kind === 'suite') job.answer({ type: 'result', result: frame.result });
    else if (validMeasurementReply(job.input.request, frame.result)) job.answer(frame.result);
    else job.fail('The geometry process gave no valid answer.');
    this.#settle(job);
    return undefined;
  }

  /** A program that runs for ever keeps its process from saying anything. */
  #expectSignOfLife(job: GeometryJob): void {
    this.#stopSilenceTimer();
    const { input } = job;
    const test =
      input.kind === 'suite' && input.task.type === 'run'
        ? (input.task.options.testTimeout ?? suiteTimes.test)
        : suiteTimes.test;
    this.#stopSilenceTimer = after(test + this.#times.silence, () => {
      job.fail('The geometry process hangs.', 'deadline', 'GEOMETRY_HOST_HANGS');
      this.#killSlot('hangs');
    });
  }

  /** The process is free for the next one. */
  #settle(job: GeometryJob): void {
    if (this.#active !== job) return;
    job.release();
    job.stopTimer();
    this.#stopSilenceTimer();
    this.#active = undefined;
    this.#pump();
  }

  #cancel(job: GeometryJob, reason: string, code: Unavailability = 'cancelled'): void {
    if (job.isCancelled || job.isFinished) return;
    job.isCancelled = true;
    job.fail(reason, code);
    const place = this.#queue.indexOf(job);
    if (place >= 0) this.#queue.splice(place, 1);
    if (this.#active !== job || !this.#slot) return;
    const { generation, process } = this.#slot;
    const frame: MainToGeometryFrame = { type: 'cancel', generation, requestId: job.id, reason };
    process.utility.port.postMessage(frame, []);
    job.stopTimer = after(this.#times.cancel, () => {
      if (this.#active === job) this.#killSlot(reason);
    });
  }

  #endWhenIdle(): void {
    this.#stopIdleTimer();
    if (this.#slot) this.#stopIdleTimer = after(this.#times.idle, () => this.#killSlot('idle'));
  }

  #killSlot(reason: string): void {
    if (!this.#slot || this.#isStopping) return;
    const { generation, process } = this.#slot;
    const { log } = this.#options;
    this.#isStopping = true;
    this.#stopIdleTimer();
    log.log('info', 'geometry.slot-kill', { generation, reason });
    this.#stopExitTimer = after(this.#times.exit, () => {
      this.#isUnhealthy = true;
      log.log('error', 'geometry.slot-exit-timeout', { generation });
      for (const job of this.#queue.splice(0)) job.fail('The geometry process did not exit.');
    });
    process.release();
  }

  #slotExited({ generation, process, live }: Slot): void {
    this.#stopExitTimer();
    this.#hosts.delete(live.hostId);
    this.#watchMemory();
    this.#slot = undefined;
    if (!this.#isStopping) {
      const { stderrTail } = process;
      this.#options.log.log('error', 'geometry.slot-exited', { generation, stderrTail });
    }
    this.#isStopping = false;
    this.#isUnhealthy = false;
    this.#exited?.resolve();
    const job = this.#active;
    if (job) {
      job.fail(
        live.exceeded
          ? 'The tests took more memory than they may.'
          : 'The geometry process has ended.',
        'executor-exited',
      );
      this.#settle(job);
    } else {
      this.#pump();
    }
  }
}

function refuseMeasurement(port: ShellPort, data: unknown): void {
  const { id } = (data ?? {}) as { readonly id?: unknown };
  const message = 'The measurement request is malformed.';
  const result = { status: 'refused', code: 'invalid-selection', message };
  port.postMessage({ id: Number.isSafeInteger(id) ? id : 0, result }, []);
  port.close();
}
