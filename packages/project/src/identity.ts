import { messageOf } from '@zorlen/core';
import * as z from 'zod';

/** The file that holds the project's id. It stands beside the manifest, and travels with projects that began in Qiv. */
export const projectIdentityPath = 'qiv.identity.json';
export const projectIdentityMaxBytes = 1024;

const INVALID_RECORD = 'The persisted project identity is invalid.';

/** Ids become folder names and parts of addresses. */
export const projectIdSchema = z.string().regex(/^[A-Za-z0-9][A-Za-z0-9_-]{0,127}$/);
export const projectIdentitySchema = z.strictObject({ projectId: projectIdSchema });
export type ProjectIdentityRecord = z.infer<typeof projectIdentitySchema>;

export type ProjectIdentityResult =
  | { status: 'resolved'; projectId: string }
  | { status: 'conflict'; expectedProjectId: string; actualProjectId: string }
  | { status: 'failed'; message: string }
  | { status: 'missing' };

export function parseProjectIdentityBytes(bytes: Uint8Array): ProjectIdentityRecord {
  if (bytes.length > projectIdentityMaxBytes) {
    throw new Error(`Project identity record exceeds ${projectIdentityMaxBytes} bytes.`);
  }
  try {
    return projectIdentitySchema.parse(JSON.parse(new TextDecoder().decode(bytes)));
  } catch (error) {
    throw new Error(INVALID_RECORD, { cause: error });
  }
}

/** Why these bytes may not replace the record, or nothing when they may. */
export function checkProjectIdentityReplacement(bytes: Uint8Array): string | undefined {
  try {
    parseProjectIdentityBytes(bytes);
    return undefined;
  } catch {
    return `${projectIdentityPath} must stay the record of the project's id: {"projectId": "…"}.`;
  }
}

export function formatProjectIdentity(record: ProjectIdentityRecord): Uint8Array {
  return new TextEncoder().encode(`${JSON.stringify(record, undefined, 2)}\n`);
}

export function resultFor(record: unknown, preferredProjectId?: string): ProjectIdentityResult {
  const { data, success } = projectIdentitySchema.safeParse(record);
  if (!success) return { status: 'failed', message: INVALID_RECORD };
  if (preferredProjectId !== undefined && preferredProjectId !== data.projectId) {
    return {
      status: 'conflict',
      expectedProjectId: preferredProjectId,
      actualProjectId: data.projectId,
    };
  }
  return { status: 'resolved', projectId: data.projectId };
}

export interface ProjectIdentityInput {
  /** Tells locations apart in messages; the steps know how to reach the files. */
  readonly locationKey: string;
  /** "read" never writes: a project without identity is "missing". "ensure" gives it one. */
  readonly mode: 'read' | 'ensure';
  readonly preferredProjectId?: string;
  /** The record, or its absence, when the caller has just looked. */
  readonly initialIdentity?: { readonly record?: unknown };
}

/** The answer when it can be told without reading anything. */
export function knownProjectIdentityResult({
  preferredProjectId,
  initialIdentity,
  mode,
}: Omit<ProjectIdentityInput, 'locationKey'>): ProjectIdentityResult | undefined {
  if (preferredProjectId !== undefined && !projectIdSchema.safeParse(preferredProjectId).success) {
    return { status: 'failed', message: 'The supplied project identity is invalid.' };
  }
  if (initialIdentity === undefined) return undefined;
  if (initialIdentity.record !== undefined) {
    return resultFor(initialIdentity.record, preferredProjectId);
  }
  return mode === 'read' ? { status: 'missing' } : undefined;
}

export interface ProjectIdentitySteps {
  /** Gives the record, or nothing when the project has none. */
  readIdentity(locationKey: string, signal: AbortSignal): Promise<unknown>;
  mintIdentity(locationKey: string, signal: AbortSignal): Promise<string>;
  /** Writes the record unless there is one by now, and gives the one that stands. */
  initializeIdentity(
    locationKey: string,
    record: ProjectIdentityRecord,
    signal: AbortSignal,
  ): Promise<unknown>;
}

export interface ProjectIdentityActor {
  /** Never rejects: a step that fails is the answer "failed". */
  readonly settled: Promise<ProjectIdentityResult>;
  stop(): void;
}

/** Looks a project's id up and, if asked to, gives the project one. */
export function createProjectIdentityActor(
  input: ProjectIdentityInput,
  steps: ProjectIdentitySteps,
): ProjectIdentityActor {
  const stopping = new AbortController();
  const settled = resolveIdentity(input, steps, stopping.signal).catch(
    (error: unknown): ProjectIdentityResult => ({ status: 'failed', message: messageOf(error) }),
  );
  return { settled, stop: () => stopping.abort() };
}

async function resolveIdentity(
  input: ProjectIdentityInput,
  steps: ProjectIdentitySteps,
  signal: AbortSignal,
): Promise<ProjectIdentityResult> {
  const { locationKey, mode, preferredProjectId } = input;
  const known = knownProjectIdentityResult(input);
  if (known !== undefined) return known;
  if (input.initialIdentity === undefined) {
    const record = await steps.readIdentity(locationKey, signal);
    signal.throwIfAborted();
    if (record !== undefined) return resultFor(record, preferredProjectId);
    if (mode === 'read') return { status: 'missing' };
  }
  const projectId = preferredProjectId ?? (await steps.mintIdentity(locationKey, signal));
  signal.throwIfAborted();
  const standing = await steps.initializeIdentity(locationKey, { projectId }, signal);
  return resultFor(standing, preferredProjectId);
}
