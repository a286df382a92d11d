/*
 * Has a machine's driver examine a program, and turns its answer into a record that an acceptance
 * can be held to. The settings are completed, validated and copied within limits before the driver
 * prepares the program with them. The record then takes digests of these settings and of the
 * driver's answer, by which two preparations can be compared. Errors from any of these steps can
 * be turned into a code and a readable message at the end.
 */
import {
  cloneBoundedJson,
  codeOf,
  isJsonValue,
  messageOf,
  randomUuid,
  recordDigestOf,
  type BoundedJsonLimits,
  type JsonValue,
} from '@zorlen/core';
import {
  isMachineFailureCode,
  jobPreparationSchema,
  type JobPreparation,
  type MachineArtifactReference,
  type MachineDirectoryEntry,
  type PreparedJobRecord,
} from '@zorlen/runtime/machines';
import { MachineError } from '../machine-error.ts';
import { replyWithin } from '../operations/run.ts';
import type { JobsHost } from './contract.ts';

/**
 * Prepared at 12:00:00, a program runs out at 12:10:00. From then on an acceptance only leads to
 * another look.
 */
const PREPARATION_LIFETIME = 10 * 60 * 1000; // milliseconds; after that the machine may stand otherwise
const PREPARE_MILLISECONDS = 5 * 60 * 1000; // large programs are read whole

/**
 * The same bounds hold for all three kinds of values, and each kind has its own code.
 */
const valueLimits = { maximumDepth: 12, maximumNodes: 1024, maximumCharacters: 65_536 };
const limitsOf = (code: string): BoundedJsonLimits => ({ code, ...valueLimits });
const configurationLimits = limitsOf('NODE_MACHINE_PREPARATION_CONFIGURATION');
const providerDataLimits = limitsOf('NODE_MACHINE_PROVIDER_PREPARATION');
const preparedLimits = limitsOf('NODE_MACHINE_PREPARED_JOB');

/**
 * Applied to what callers hand in and again to what validation returns, so both keep to the same
 * bounds.
 */
export const ownConfiguration = (configuration: JsonValue): JsonValue =>
  cloneBoundedJson(configuration, configurationLimits);

export interface ProgramForMachine {
  readonly machineId: string;
  readonly artifact: MachineArtifactReference;
  readonly configuration: JsonValue;
  readonly signal: AbortSignal;
}

export interface SettledPreparation {
  readonly preparation: JobPreparation;
  /** The person's settings, with what follows from the program and the form's own defaults. */
  readonly configuration: JsonValue;
}

/** Has the machine's driver look at a program. Nothing is sent that would move the machine. */
export async function prepareProgram(
  host: Pick<JobsHost, 'session' | 'driver' | 'now'>,
  { machineId, artifact, configuration: asked, signal }: ProgramForMachine,
): Promise<SettledPreparation> {
  const jobs = host.session(machineId)?.jobs;
  // A missing session throws, while a machine that takes no programs gives a refusal. Callers have
  // to handle both.
  if (!jobs) throw new MachineError('MACHINE_UNAVAILABLE');
  if (jobs.type === 'unsupported') {
    return refused(host, asked, {
      code: 'MACHINE_JOB_UNSUPPORTED',
      message: 'This machine takes no programs.',
    });
  }
  // Completion is optional and comes before validation, so the schema sees values that follow from
  // the program and not gaps. This step and the preparation each have their own limit of five
  // minutes.
  const complete = jobs.completeConfiguration?.({ artifact, configuration: asked, signal });
  const completed = complete ? await replyWithin(PREPARE_MILLISECONDS, complete) : asked;
  const { definition } = await host.driver(machineId);
  const checked = await definition.submissionConfiguration.schema['~standard'].validate(completed);
  // Only the first problem is told. The refusal carries the settings as the person gave them, not
  // the completed ones.
  if (checked.issues) {
    return refused(host, asked, {
      code: 'MACHINE_PREPARATION_FAILED',
      message: `Some values of the job are not valid: ${checked.issues[0]?.message ?? 'unknown'}`,
    });
  }
  // Validation may return a new value, with defaults filled in. If JSON can't hold that value, the
  // completed settings are used instead, because the record and its digests need JSON.
  const configuration = ownConfiguration(
    isJsonValue(checked.value) ? checked.value : (completed as JsonValue),
  );
  const reply = await replyWithin(
    PREPARE_MILLISECONDS,
    jobs.prepare({ artifact, configuration, signal }),
  );
  // The reply is checked against the schema, so a malformed one throws here and doesn't reach a
  // record.
  return { preparation: jobPreparationSchema.parse(reply), configuration };
}

/**
 * Gives refusals made here the same form as a driver's, so callers need only one way to treat
 * them.
 */
const refused = (
  { now }: Pick<JobsHost, 'now'>,
  configuration: JsonValue,
  refusal: { readonly code: string; readonly message: string },
): SettledPreparation => ({
  configuration,
  preparation: { status: 'refused', ...refusal, observedAt: now() },
});

/** What a person accepts, and what the start is held to afterwards. */
export function recordOfPreparation({
  entry,
  physicalMachineId,
  artifact,
  preparation,
  configuration,
  now,
}: {
  readonly entry: MachineDirectoryEntry;
  readonly physicalMachineId: string;
  readonly artifact: MachineArtifactReference;
  readonly preparation: Exclude<JobPreparation, { status: 'refused' }>;
  readonly configuration: JsonValue;
  readonly now: string;
}): PreparedJobRecord {
  const { machineId, providerId, descriptor } = entry;
  const { setup, remoteName, parser } = preparation;
  const isStored =
    descriptor.capabilities.jobs.type === 'supported' &&
    descriptor.capabilities.jobs.delivery === 'stored';
  // The transfer and the start both use this name, so a missing one has to show before anybody can
  // accept the job.
  if (isStored && remoteName === undefined) {
    throw new Error('The machine did not name the program it would store.');
  }
  const providerData = cloneBoundedJson(preparation.providerData, providerDataLimits);
  // Settings and provider data are included by their digests, so the one digest taken over these
  // facts covers them too.
  const facts = {
    preparedId: randomUuid(),
    machineId,
    physicalMachineId,
    artifact,
    ...(remoteName !== undefined && { remoteName }),
    parser,
    configurationDigest: recordDigestOf(configuration),
    providerDataDigest: recordDigestOf(providerData),
    // The same setup on a machine with another nozzle or firmware is another one.
    setupDigest: recordDigestOf({
      setup,
      machine: { id: descriptor.id, revision: descriptor.capabilities.revision ?? null },
    }),
    preparedAt: now,
    expiresAt: new Date(Date.parse(now) + PREPARATION_LIFETIME).toISOString(),
  };
  // The digest is taken from the copy that is returned, before the digest is added to it. To
  // compute it again, leave preparedDigest out.
  const owned = cloneBoundedJson(facts, preparedLimits);
  return {
    version: 2,
    prepared: { ...owned, preparedDigest: recordDigestOf(owned) },
    providerId,
    configuration,
    providerData,
  };
}

/** Why a job failed, for people and for those who tell failures apart. */
export function failureOf(error: unknown): { readonly code: string; readonly message: string } {
  // Some errors carry their code as the message, so both places are searched and the first known
  // code wins. An error with no code of its own and the message MACHINE_ARTIFACT_TOO_LARGE keeps
  // that as its code, if it is a known one, and gets the sentence below as its message.
  const thrown = error instanceof Error ? messageOf(error) : 'MACHINE_PREPARATION_FAILED';
  const own = codeOf(error);
  const code = [own, thrown].find(isMachineFailureCode) ?? 'MACHINE_PREPARATION_FAILED';
  // Cutting at 1024 can split a character that takes two code units; toWellFormed replaces the
  // half that is left.
  const message = (jobProblems[thrown] ?? thrown).slice(0, 1024).toWellFormed();
  // An empty message gives way to the code, so there is something to show.
  return { code, message: message || code };
}

/** What a person can do about it, where only a code is known. */
const jobProblems: Readonly<Record<string, string>> = {
  MACHINE_ARTIFACT_NOT_FOUND:
    'The program has changed since it was checked, or is gone. Check it again.',
  MACHINE_ARTIFACT_MISMATCH: 'The program has changed since it was checked. Check it again.',
  MACHINE_ARTIFACT_TOO_LARGE: 'The program is too large for this machine.',
  MACHINE_UNAVAILABLE: 'This machine is not connected.',
  MACHINE_REPLY_TIMEOUT: 'The machine took too long to look at the program.',
  MACHINE_HOST_QUIESCING: 'Qiv was about to quit, so nothing was started.',
};
