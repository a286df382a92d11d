import { createHash } from 'node:crypto';
import { canonicalJson } from '@zorlen/core';
import { z } from 'zod';
import type { ObjectFormat } from '../contract/port.ts';
import type {
  Person,
  RevisionActor,
  RevisionProvenance,
  RevisionTrailer,
} from '../contract/provenance.ts';

const provenancePrefix = 'Qiv-Revision: ';
const actorPrefix = 'Qiv-Actor: ';
const triggerPrefix = 'Qiv-Trigger: ';

const UNTITLED = 'Qiv revision';

/** The title, then what the application reads back, then the same for people who read the log. */
export function revisionCommitMessage(trailer: RevisionTrailer): string {
  const { provenance, summary } = trailer;
  return [
    onOneLine(summary.edited ?? summary.generated) || UNTITLED,
    '',
    provenancePrefix + canonicalJson(trailer),
    actorPrefix + onOneLine(describeActor(provenance.actor)),
    triggerPrefix + onOneLine(provenance.capture),
    '',
  ].join('\n');
}

/** A name with a line break must not pass for a line of ours. */
function onOneLine(text: string): string {
  return text.replaceAll(/[\r\n]+/g, ' ').trim();
}

function describeActor(actor: RevisionActor): string {
  return actor.kind === 'agent' ? `${actor.id} for ${nameOf(actor.onBehalfOf)}` : nameOf(actor);
}

function nameOf({ name, id }: Person): string {
  return name || id;
}

/** Returns nothing for the commits of other programs, and for those that somebody has edited beyond reading. */
export function parseRevisionCommitMessage(message: string): RevisionTrailer | undefined {
  const line = message.split('\n').findLast((line) => line.startsWith(provenancePrefix));
  if (line === undefined) return undefined;
  try {
    return trailerSchema.parse(JSON.parse(line.slice(provenancePrefix.length)));
  } catch {
    return undefined;
  }
}

// Unknown fields are dropped and not refused: later versions may write more.

const personSchema = z.object({
  kind: z.literal('person'),
  id: z.string(),
  name: z.string(),
  email: z.string().exactOptional(),
}) satisfies z.ZodType<Person>;

export const actorSchema: z.ZodType<RevisionActor> = z.discriminatedUnion('kind', [
  personSchema,
  z.object({
    kind: z.literal('agent'),
    id: z.string(),
    runId: z.string(),
    onBehalfOf: personSchema,
  }),
]);

const provenanceSchema: z.ZodType<RevisionProvenance> = z.object({
  source: z.enum(['user', 'agent', 'merge', 'restore', 'import']),
  actor: actorSchema,
  capture: z.string(),
  via: z.string(),
  runId: z.string().exactOptional(),
  attempt: z.number().exactOptional(),
  turnId: z.string().exactOptional(),
  turnCut: z.enum(['base', 'result']).exactOptional(),
  heldRunIds: z.array(z.string()).exactOptional(),
  restoredFrom: z.string().exactOptional(),
  createdAt: z.number(),
});

const trailerSchema: z.ZodType<RevisionTrailer> = z
  .object({
    parents: z.array(z.string()),
    provenance: provenanceSchema,
    summary: z.object({ generated: z.string(), edited: z.string().exactOptional() }),
  })
  .readonly();

/**
 * Names a change through all its rewrites, in Jujutsu's form: its digits run from "z" to "k", so that nobody takes the
 * id for a commit's.
 */
export function changeIdOf(format: ObjectFormat, treeId: string, trailer: RevisionTrailer): string {
  const text = canonicalJson([format, treeId, trailer]);
  const digits = createHash('sha256').update(text).digest('hex').slice(0, CHANGE_ID_DIGITS);
  return digits.replaceAll(/./g, (digit) => REVERSE_DIGITS[Number.parseInt(digit, 16)]!);
}

const CHANGE_ID_DIGITS = 32;
const REVERSE_DIGITS = 'zyxwvutsrqponmlk';
