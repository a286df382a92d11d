// What a session knows of its printer. Everything that the printer says arrives here.

import { Topic } from '@zorlen/core';
import type {
  MachineConnectionServices,
  MachineManifest,
  MachineReceipt,
  MachineRefusal,
} from '@zorlen/runtime/machines';
import {
  bambuCalibrationResultsRequest,
  bambuCalibrationTableRequest,
  fullReportRequest,
  versionRequest,
  type CommandMessage,
} from '../commands.ts';
import type { PreparedBambuArtifact } from '../job-facts.ts';
import {
  bambuCalibrationResults,
  bambuCalibrationTable,
  replyOf,
  type BambuCalibrationResult,
  type BambuCalibrationRow,
  type BambuReply,
} from '../messages/replies.ts';
import { parseMessage, record } from '../messages/values.ts';
import { versionOf, type BambuVersion } from '../messages/version.ts';
import type { BambuModel, CalibrationMethod, WireForm } from '../models/device-values.ts';
import {
  activityIdOf,
  answered,
  followChange,
  type BambuFilamentChange,
  type RequestedChange,
} from './filament-change.ts';
import { BambuLedger } from './ledger.ts';
import type { BambuLink } from './link.ts';
import {
  calibrationKindOf,
  foldReport,
  isFilamentBusy,
  isLive,
  isStopped,
  runIdOf,
  type BambuPrinterStatus,
} from './status.ts';

export interface BambuPrinterOptions {
  readonly model: BambuModel;
  readonly name: string;
  readonly manifest: MachineManifest;
  readonly link: BambuLink;
  readonly form: WireForm;
  readonly runtime: Pick<MachineConnectionServices, 'clock' | 'log'>;
  /** Reads a program and checks it. */
  readonly readArtifact: (
    artifact: Parameters<MachineConnectionServices['readArtifact']>[0]['artifact'],
    signal: AbortSignal,
  ) => Promise<PreparedBambuArtifact>;
}

/**
 * A calibration that was asked for, as it goes from asked to seen to ended. `beginCalibration`
 * creates it, and the reports move it on by replacing the whole object, so a reader who holds one
 * sees no later changes.
 */
export interface BambuCalibration {
  readonly method: CalibrationMethod;
  readonly activityId: string;
  readonly operationId: string;
  /** Milliseconds since 1970. */
  readonly askedAt: number;
  /** The printer has been seen to be at it. */
  readonly isSeen: boolean;
  /**
   * Set only for the two filament methods, which stay listed for their results. A calibration of
   * the printer itself is dropped as soon as it is over.
   */
  readonly hasEnded: boolean;
  readonly results?: readonly BambuCalibrationResult[];
}

/** The run that the agent asked to pause, and whether it was seen paused since. */
interface AgentPause {
  readonly runId: string;
  /**
   * False from the request until a report says PAUSE. Reports that still say otherwise in that
   * time don't cancel the mark.
   */
  readonly shown: boolean;
}

/** Numbers of the session's own questions, outside those of commands. */
const ownSequence = '20000';
const REFUSAL_MILLISECONDS = 60_000; // after that, somebody may have switched Developer Mode on
const BEGIN_MILLISECONDS = 60_000; // what hasn't begun by then won't
/**
 * Stands in until a report names the diameter, so that questions which need one can be asked.
 */
const assumedNozzle = 0.4;

/**
 * Keeps one picture of the printer, fed by the link alone for what is so, and by the methods at
 * the end for what was asked. A request is held as a mark, which later reports confirm, drop or
 * let lapse. Readers take the fields as they are and listen to `changes` to know when to look
 * again.
 */
export class BambuPrinter {
  readonly options: BambuPrinterOptions;
  /** The latest status was taken in, or something else that reports tell of has changed. */
  readonly changes = new Topic<void>({ name: 'bambu status' });
  /**
   * It gets the same topic, so `changes` must stay declared above it: fields are initialized in
   * order.
   */
  readonly ledger = new BambuLedger(this.changes);
  /** Undefined until the first report. */
  status: BambuPrinterStatus | undefined;
  /**
   * Set together with `status`, so either both are there or neither is. It is the time of arrival
   * by the session's clock.
   */
  statusAt: string | undefined;
  version: BambuVersion | undefined;
  /**
   * The version is the one that the latest report named when the rows came in; it is left out if
   * none had been named.
   */
  table: { readonly version?: number; readonly rows: readonly BambuCalibrationRow[] } = {
    rows: [],
  };
  #isConnected = true;
  /**
   * What the reports show of a filament change. `#requestedChange` is what was asked for and may
   * not have begun.
   */
  #change: BambuFilamentChange | undefined;
  #requestedChange: RequestedChange | undefined;
  #calibration: BambuCalibration | undefined;
  #agentPause: AgentPause | undefined;
  readonly #runNames = new Map<string, string>();
  #refusedAt: number | undefined;
  /**
   * The version of the profiles that was last asked for, whether or not its table has come.
   */
  #askedTable: number | undefined;

  constructor(options: BambuPrinterOptions) {
    this.options = options;
    // Subscribing in the constructor means that nobody can call `askForEverything` before its
    // answers have a listener.
    options.link.subscribe((message) => this.#take(message));
    void this.#untilLost();
  }

  async #untilLost(): Promise<void> {
    await this.options.link.ended;
    this.lost();
  }

  get isConnected(): boolean {
    return this.#isConnected;
  }

  get change(): BambuFilamentChange | undefined {
    return this.#change;
  }

  get calibration(): BambuCalibration | undefined {
    return this.#calibration;
  }

  get agentPause(): AgentPause | undefined {
    return this.#agentPause;
  }

  /** The name that a start gave to its run. */
  runNameOf(operationId: string): string | undefined {
    return this.#runNames.get(operationId);
  }

  /**
   * There is no way back to connected: a lost printer needs a new object. The last status stays,
   * so a report can still show it, marked as disconnected.
   */
  lost(): void {
    this.#isConnected = false;
    this.changes.emit();
  }

  now = (): string => this.options.runtime.clock.now();

  async askForEverything(): Promise<void> {
    await this.options.link.publish(versionRequest);
    await this.options.link.publish(fullReportRequest);
  }

  /**
   * Sorts messages by their shape. Version answers come under `info`, status reports under `print`
   * with the command `push_status`, and the rest is tried as a reply. What can't be parsed or fits
   * none of these is dropped without a word.
   */
  #take(bytes: Uint8Array): void {
    const message = parseMessage(bytes);
    if (!message) return;
    if (record(message['info'])?.['command'] === 'get_version') {
      this.#takeVersion(message);
      return;
    }
    const report = record(message['print']);
    if (report?.['command'] === 'push_status') {
      this.#takeReport(report);
      return;
    }
    const reply = replyOf(message);
    if (reply) this.handleReply(reply);
  }

  #takeVersion(message: Parameters<typeof versionOf>[0]): void {
    // If it can't be read, the version known before stays and nobody is told of a change.
    try {
      this.version = versionOf(message);
    } catch {
      return; // others ask the printer for its version, too
    }
    this.changes.emit();
  }

  /**
   * Takes in one report. The order matters: first the new status, then what was asked and seen is
   * compared with it, and only at the end are listeners told, so that they don't meet a new status
   * beside old marks.
   */
  #takeReport(report: Parameters<typeof foldReport>[1]): void {
    // The report is folded onto the status before it, which is undefined for the first one.
    const status = foldReport(this.status, report);
    this.status = status;
    this.statusAt = this.now();
    const now = Date.parse(this.statusAt);
    // A limit of 60,000 ms with `>`: a request from exactly 60,000 ms ago still counts, and one
    // from 60,001 ms ago is late.
    const isLate = (asked: { readonly askedAt: number }) =>
      now - asked.askedAt > BEGIN_MILLISECONDS;
    // Only a request that led to nothing lapses. Once a change is under way it may take longer
    // than a minute, and its request stays with it.
    if (!this.#change && this.#requestedChange && isLate(this.#requestedChange)) {
      this.#requestedChange = undefined;
    }
    const { options } = this;
    const requested = this.#requestedChange;
    // Has to be read before `followChange` replaces the change. When a change has just gone, its
    // request goes too; otherwise the next report would offer the old request to `followChange`
    // again.
    const hadChange = this.#change !== undefined;
    this.#change = followChange(this.#change, { status, model: options.model, requested, now });
    if (hadChange && !this.#change) this.#requestedChange = undefined;
    this.#followPause(status);
    this.#followCalibration(status);
    // Comes after `#followCalibration`, so a calibration that this very report shows for the first
    // time is kept, even 70 seconds after it was asked for.
    if (this.#calibration && !this.#calibration.isSeen && isLate(this.#calibration)) {
      this.#calibration = undefined;
    }
    this.#followTable(status);
    // Marks the entries whatever began the activity, since a report doesn't need to say whose
    // command it follows.
    if (isFilamentBusy(status) || isLive(status)) {
      for (const entry of this.ledger.entries) entry.sawActivity = true;
    }
    this.changes.emit();
  }

  /**
   * Keeps the agent's mark for one pause of one run. With reports RUNNING, PAUSE, RUNNING the
   * first keeps the mark, the second sets `shown` and the third removes it, so a later pause by a
   * person isn't put down to the agent.
   */
  #followPause(status: BambuPrinterStatus): void {
    const mark = this.#agentPause;
    if (!mark) return;
    const isPaused = status.gcodeState === 'PAUSE';
    if (runIdOf(status) !== mark.runId || (mark.shown && !isPaused)) this.#agentPause = undefined;
    else if (isPaused) this.#agentPause = { ...mark, shown: true };
  }

  #followCalibration(status: BambuPrinterStatus): void {
    const calibration = this.#calibration;
    if (!calibration) return;
    // Being live isn't enough: a print or another kind of calibration must not count as this one.
    const isAtIt = isLive(status) && calibrationKindOf(status) === calibration.method;
    if (calibration.hasEnded) {
      if (isLive(status)) this.#calibration = undefined; // its results were for the time until then
    } else if (isAtIt) {
      this.#calibration = { ...calibration, isSeen: true };
    } else if (calibration.isSeen) {
      // It was seen and is over. A filament method is kept with `hasEnded`, and its results are
      // asked for; the reply adds them in `handleReply`.
      const { method } = calibration;
      this.#calibration = method === 'printer' ? undefined : { ...calibration, hasEnded: true };
      if (method !== 'printer') {
        this.#ask(bambuCalibrationResultsRequest(ownSequence, method, this.nozzleDiameter));
      }
    }
  }

  /** The printer counts the versions of its profiles, so that they are read only when they have changed. */
  #followTable({ calibrationVersion }: BambuPrinterStatus): void {
    const isKnown = calibrationVersion === undefined || this.#askedTable === calibrationVersion;
    if (isKnown) return;
    // Noted before the question goes out, so that reports arriving before the answer don't ask
    // again.
    this.#askedTable = calibrationVersion;
    this.#ask(bambuCalibrationTableRequest(ownSequence, this.nozzleDiameter));
  }

  /** Asks what changes nothing; without an answer, the report does without. */
  #ask(question: CommandMessage): void {
    // Nobody waits for this promise, so the catch is needed to keep a failed publish from becoming
    // an unhandled rejection.
    void this.options.link.publish(question).catch(() => undefined);
  }

  handleReply(reply: BambuReply): void {
    const { sequence, result, unauthorized } = reply;
    // A refusal starts the waiting time anew. Only a success whose sequence the ledger knows as
    // its own ends it early: that others are obeyed proves nothing for Qiv.
    if (unauthorized) this.#refusedAt = Date.parse(this.now());
    else if (result === 'success' && sequence && this.ledger.isOwn(sequence)) {
      this.#refusedAt = undefined;
    }
    if (sequence) this.ledger.takeReply(sequence, reply);
    const rows = bambuCalibrationTable(reply);
    if (rows) {
      const version = this.status?.calibrationVersion;
      this.table = { ...(version !== undefined && { version }), rows };
    }
    const results = bambuCalibrationResults(reply);
    // Results arrive without a name for their calibration here, so they go to the current one, if
    // it is of a filament method.
    if (results && this.#calibration && this.#calibration.method !== 'printer') {
      this.#calibration = { ...this.#calibration, results };
    }
    if (rows || results || unauthorized) this.changes.emit();
  }

  /**
   * Whether the printer ignores commands. One that doesn't tell by itself is known by its refusals, and may be tried
   * again after a while.
   */
  get isDeveloperModeOff(): boolean {
    // What the printer says of itself wins over what its refusals suggest, in both directions.
    const { signatureRequired } = this.status ?? {};
    if (signatureRequired !== undefined) return signatureRequired;
    // Without a refusal the difference is Infinity, which isn't below the limit, so the mode
    // counts as on. A refusal 59,999 ms ago still says off, and one 60,000 ms ago no longer does.
    return Date.parse(this.now()) - (this.#refusedAt ?? -Infinity) < REFUSAL_MILLISECONDS;
  }

  /** Nothing runs or is about to, as far as the printer can still be heard. */
  get hasStopped(): boolean {
    const { status, isConnected, ledger } = this;
    // False in doubt: before the first report, after the connection is lost, and while a start has
    // been sent that no report has shown yet.
    return isConnected && status !== undefined && isStopped(status) && !ledger.hasUnseenStart;
  }

  get nozzleDiameter(): number {
    return this.status?.nozzleDiameter ?? assumedNozzle;
  }

  // What Qiv asks the printer for. Its next reports decide what comes of it.

  beginCalibration(method: CalibrationMethod, operationId: string): void {
    const activityId = activityIdOf(operationId);
    const askedAt = Date.parse(this.now());
    // Replaces whatever calibration was there, with its results. Until a report shows it, `isSeen`
    // is false and the time limit applies.
    this.#calibration = {
      method,
      activityId,
      operationId,
      askedAt,
      isSeen: false,
      hasEnded: false,
    };
  }

  calibrationRefused(): void {
    this.#calibration = undefined;
  }

  /** Without a slot, the filament is unloaded. */
  changeRequested(operationId: string, slot: number | undefined): void {
    this.#requestedChange = { operationId, slot, askedAt: Date.parse(this.now()) };
  }

  changeRefused(): void {
    this.#requestedChange = undefined;
  }

  questionAnswered(): void {
    if (this.#change) this.#change = answered(this.#change, Date.parse(this.now()));
  }

  pausedByAgent(): void {
    // The mark is tied to the run of this moment; without a status there is no run to tie it to,
    // and nothing is noted.
    if (this.status) this.#agentPause = { runId: runIdOf(this.status), shown: false };
  }

  pauseRefused(): void {
    // A mark that was already seen paused stays, because a refusal can't undo a pause that a
    // report has shown.
    if (!this.#agentPause?.shown) this.#agentPause = undefined;
  }

  runNamed(operationId: string, name: string): void {
    this.#runNames.set(operationId, name);
  }

  accepted(details: { readonly activityId?: string; readonly runId?: string } = {}) {
    return { status: 'accepted', observedAt: this.now(), ...details } as const;
  }

  unknown(reason: string): MachineReceipt {
    return { status: 'unknown', observedAt: this.now(), reason };
  }

  rejected({ code, message }: MachineRefusal | { code: string; message: string }): MachineReceipt {
    return { status: 'rejected', observedAt: this.now(), code, message };
  }

  unauthorizedReceipt(): MachineReceipt {
    return this.rejected({
      code: 'MACHINE_ACTION_UNSUPPORTED',
      message: developerModeMessage,
    });
  }
}

export const developerModeMessage =
  'This printer ignores commands from Qiv until Developer Mode is on.';
