// One record of what an agent's run did. Its keys and its digest are the same wherever it is made.

import { canonicalJson, sha256Hex } from '@zorlen/core';

export type EvidenceSource =
  | {
      readonly kind: 'row';
      readonly chat: string;
      readonly leaderEpoch: string;
      readonly sequence: number;
    }
  | { readonly kind: 'invocation'; readonly invocation: string }
  | { readonly kind: 'interaction'; readonly interaction: string };

/**
 * `sectionCoverage` derives the first three from the parts of a section. "omitted" is what
 * `summaryOfContent` sets when it takes the content away.
 */
export type Coverage = 'complete' | 'redacted' | 'truncated' | 'missing' | 'omitted';

export interface ContentSection {
  readonly messages: readonly {
    readonly role: 'user' | 'assistant' | 'tool';
    readonly parts: readonly ContentPart[];
  }[];
  /** How many parts were left out. */
  readonly omitted: number;
}

export interface RetainedText {
  readonly text: string;
  readonly originalBytes: number;
  readonly retainedBytes: number;
  readonly redaction: 'none' | 'redacted' | 'truncated';
}

/**
 * Media is the one kind without text fields. Code that reads `redaction` across parts has to check
 * for it first, as `sectionCoverage` does.
 */
export type ContentPart =
  | (RetainedText & { readonly kind: 'text' })
  | (RetainedText & { readonly kind: 'tool-call'; readonly call: string; readonly name: string })
  | (RetainedText & {
      readonly kind: 'tool-result';
      readonly call: string;
      readonly error: boolean;
      readonly digest: string | null;
    })
  | (RetainedText & {
      readonly kind: 'source';
      readonly path: string;
      readonly digest: string | null;
    })
  | (RetainedText & { readonly kind: 'check'; readonly result: string })
  | {
      readonly kind: 'media';
      readonly mimeType: string;
      readonly bytes: number;
      readonly digest: string | null;
    };

type Facts = Readonly<Record<string, unknown>>;

/**
 * Both planes carry the same `fact`, which is what lets a content record be turned into a summary
 * later without going back to the run.
 */
export type EvidencePayload =
  | { readonly plane: 'summary'; readonly fact: Facts }
  | {
      readonly plane: 'content';
      readonly fact: Facts;
      readonly input: ContentSection | null;
      readonly output: ContentSection | null;
      readonly context: null;
      readonly parameters: Readonly<Record<string, never>>;
    };

/**
 * `projection` describes the other fields and is made last, by `sealed`. Whoever changes another
 * field, as when the retention is renewed before sending, has to seal the record again or its
 * digest no longer matches.
 */
export interface EvidenceEnvelope {
  readonly scope: { readonly principal: string; readonly project: string };
  readonly source: EvidenceSource;
  readonly semantic: { readonly kind: string; readonly id: string };
  readonly run: Facts;
  readonly execution: Facts;
  readonly versions: Facts;
  readonly task: Facts;
  readonly clocks: Facts;
  readonly retention: Facts;
  readonly lineage: readonly { readonly leaderEpoch: string; readonly sequence: number }[];
  readonly coverage: { readonly input: Coverage; readonly output: Coverage };
  readonly projection: {
    readonly version: number;
    readonly redactor: string;
    readonly digest: string;
  };
  readonly payload: EvidencePayload;
}

/** The one JSON text that the services know of a value. Unlike our own records, it has no negative zero. */
export function canonicalEvidence(value: unknown): string {
  // The round trip turns -0 into 0 and drops fields that are undefined: { a: -0, b: undefined }
  // becomes {"a":0}. A bare undefined has no JSON text, so it fails here.
  return canonicalJson(JSON.parse(JSON.stringify(value)));
}

/**
 * The keys are JSON lists, so no separator inside an id can make two of them collide. Records wait
 * under `semantic`, which leaves out the source: two records of one project with the same kind and
 * id share it. `projection` includes the plane, so the content and the summary of one fact differ
 * there while their `source` key stays the same.
 */
export function evidenceKeys({ scope, source, semantic, projection, payload }: EvidenceEnvelope) {
  const { project } = scope;
  const key = canonicalEvidence([project, factKeyOf(source)]);
  return {
    source: key,
    semantic: canonicalEvidence([project, semantic.kind, semantic.id]),
    projection: canonicalEvidence([key, projection.version, projection.redactor, payload.plane]),
  };
}

/**
 * The leading tag keeps an invocation and an interaction with the same id apart. The order of the
 * fields is part of the key, so changing it changes the keys of known facts.
 */
function factKeyOf(source: EvidenceSource): readonly unknown[] {
  switch (source.kind) {
    case 'row':
      return ['row', source.chat, source.leaderEpoch, source.sequence];
    case 'invocation':
      return ['invocation', source.invocation];
    case 'interaction':
      return ['interaction', source.interaction];
  }
}

/** The digest covers what is told, and not the form in which it is told. */
export async function evidenceDigest(
  envelope: Omit<EvidenceEnvelope, 'projection'>,
): Promise<string> {
  const { scope, ...told } = envelope;
  // The type leaves `projection` out, but an envelope that is sealed again still carries its old
  // one at run time. Setting it to undefined makes `canonicalEvidence` drop it; otherwise the old
  // digest would flow into the new one.
  return digestOf(canonicalEvidence({ ...told, ...scope, projection: undefined }));
}

export function digestOf(text: string): string {
  return sha256Hex(new TextEncoder().encode(text));
}

/** Gives an envelope its seal. */
export async function sealed(
  envelope: Omit<EvidenceEnvelope, 'projection'>,
  redactor: string,
): Promise<EvidenceEnvelope> {
  // The redactor isn't covered: the same content sealed under two redactors has one digest. An
  // earlier projection is replaced in the copy, and the given envelope stays unchanged.
  const digest = await evidenceDigest(envelope);
  return { ...envelope, projection: { version: 1, redactor, digest } };
}

/** The record without what was said and made. Nothing for records that never had it. */
export async function summaryOfContent(
  envelope: EvidenceEnvelope,
): Promise<EvidenceEnvelope | undefined> {
  const { plane, fact } = envelope.payload;
  // Returning nothing lets `allowedForm` go on with the record it already has.
  if (plane !== 'content') return undefined;
  const coverage = { input: 'omitted', output: 'omitted' } as const;
  // The coverage has to change together with the payload, or the summary would still claim content
  // that it no longer holds. Both are under the digest, hence the new seal.
  return sealed({ ...envelope, coverage, payload: { plane: 'summary', fact } }, 'summary-only');
}
