// What kind of deployment a server is: whether the maker runs it, and who pays there for model calls.

import { isPlainRecord } from '@zorlen/core';
import { z } from 'zod';
import {
  createMemoryStore,
  createOriginAnswerResolver,
  isAnswerFresh,
  type AnswerStore,
  type CachedAnswer,
  type OriginAnswerOptions,
  type OriginAnswerResolver,
} from './resolver.ts';

const deploymentAnswer = z.object({
  /** "cloud" is the maker's own. */
  hosting: z.enum(['cloud', 'own']),
  funding: z.enum(['funded', 'unfunded']),
});
export type DeploymentAnswer = z.infer<typeof deploymentAnswer>;

/**
 * Stands for the answer of servers that are older than the question: all of them were the maker's, and charged the
 * account.
 */
export const absentAnswer: DeploymentAnswer = { hosting: 'cloud', funding: 'funded' };

export const deploymentAnswerKeyPrefix = 'qiv.deployment:';

export function createDeploymentResolver(
  options: Pick<OriginAnswerOptions<DeploymentAnswer>, 'fetch' | 'now' | 'store'> = {},
): OriginAnswerResolver<DeploymentAnswer> {
  return createOriginAnswerResolver({
    path: '/v1/deployment',
    parse(body) {
      const read = parseDeploymentAnswer(body);
      if (read.status !== 'valid') return undefined;
      const { maxAge } = body as { readonly maxAge?: number };
      return { answer: read.answer, maxAgeSeconds: maxAge ?? NaN };
    },
    maxAgeBounds: { minimum: 5 * 60, maximum: 24 * 60 * 60 },
    absent: absentAnswer,
    staleGraceSeconds: 24 * 60 * 60,
    store: (origin) => originStore(origin, undefined, options.now),
    ...options,
  });
}

export function parseDeploymentAnswer(
  value: unknown,
):
  | { readonly status: 'valid'; readonly answer: DeploymentAnswer }
  | { readonly status: 'invalid' } {
  const { data: answer } = deploymentAnswer.safeParse(value);
  return answer ? { status: 'valid', answer } : { status: 'invalid' };
}

export type KeyValueStorage = Pick<Storage, 'getItem' | 'setItem'>;

/** Keeps the answer of one origin, also for the next start where there is a storage. */
export function originStore(
  origin: string,
  storage: KeyValueStorage | undefined,
  now: () => number = Date.now,
): AnswerStore<DeploymentAnswer> {
  const memory = createMemoryStore<DeploymentAnswer>();
  const stored = storage && createStorageAnswerStore(storage, deploymentAnswerKeyPrefix + origin);
  return {
    read() {
      const cached = memory.read() ?? stored?.read();
      // What stands for a missing answer is a guess, and no guess outlives its time.
      return cached?.absent && !isAnswerFresh(cached, now()) ? undefined : cached;
    },
    write({ answer, expiresAt }) {
      const isAbsent = answer === absentAnswer;
      const cached = { answer, expiresAt, ...(isAbsent && { absent: true as const }) };
      memory.write(cached);
      stored?.write(cached);
    },
  };
}

function createStorageAnswerStore(
  storage: KeyValueStorage,
  key: string,
): AnswerStore<DeploymentAnswer> {
  return {
    read() {
      try {
        return parseCached(JSON.parse(storage.getItem(key) ?? 'null'));
      } catch {
        return undefined;
      }
    },
    write(cached) {
      try {
        storage.setItem(key, JSON.stringify(cached));
      } catch {
        // The storage is full or switched off: the answer is asked for again after the next start.
      }
    },
  };
}

export function parseCached(stored: unknown): CachedAnswer<DeploymentAnswer> | undefined {
  if (!isPlainRecord(stored)) return undefined;
  const { expiresAt, absent } = stored;
  const read = parseDeploymentAnswer(stored['answer']);
  if (read.status !== 'valid' || typeof expiresAt !== 'number' || !Number.isFinite(expiresAt)) {
    return undefined;
  }
  return { answer: read.answer, expiresAt, ...(absent === true && { absent }) };
}
