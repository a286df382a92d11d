import { requestAnswer, type AnswerFailure } from './request-answer.ts';

export interface OriginAnswerOptions<Answer> {
  /** The path of the answer at each origin. */
  readonly path: string;
  readonly parse: (body: unknown) => ServedAnswer<Answer> | undefined;
  readonly maxAgeBounds: MaxAgeBounds;
  /** Stands for an origin that has no such answer. */
  readonly absent?: Answer;
  /** How long an answer still serves after its time when the origin can't be reached. */
  readonly staleGraceSeconds: number;
  /** Milliseconds. */
  readonly requestTimeout?: number;
  readonly store?: (origin: string) => AnswerStore<Answer>;
  readonly fetch?: typeof globalThis.fetch;
  readonly now?: () => number;
}

export interface ServedAnswer<Answer> {
  readonly answer: Answer;
  readonly maxAgeSeconds: number;
}

/** How long answers hold at least and at most, in seconds. */
export interface MaxAgeBounds {
  readonly minimum: number;
  readonly maximum: number;
}

export interface CachedAnswer<Answer> {
  readonly answer: Answer;
  readonly expiresAt: number;
  readonly absent?: true;
}

export interface AnswerStore<Answer> {
  read(): CachedAnswer<Answer> | undefined;
  write(cached: CachedAnswer<Answer>): void;
}

export type Resolution<Answer> =
  | {
      readonly state: 'known';
      readonly answer: Answer;
      readonly source: 'cache' | 'network' | 'absent' | 'stale';
    }
  | { readonly state: 'unknown'; readonly reason: AnswerFailure };

export interface OriginAnswerResolver<Answer> {
  /** Returns what the origin of a URL answers. Fails only for a URL without an origin of its own. */
  resolve(url: string): Promise<Resolution<Answer>>;
}

export const originAnswerDefaults = { requestTimeout: 5000 }; // milliseconds: somebody waits for it

/** Asks each origin at most as often as it wants to be asked. */
export function createOriginAnswerResolver<Answer>({
  path,
  parse,
  maxAgeBounds,
  absent,
  staleGraceSeconds,
  requestTimeout = originAnswerDefaults.requestTimeout,
  store = createMemoryStore,
  fetch = globalThis.fetch,
  now = Date.now,
}: OriginAnswerOptions<Answer>): OriginAnswerResolver<Answer> {
  const stores = new Map<string, AnswerStore<Answer>>();
  const underWay = new Map<string, Promise<Resolution<Answer>>>();

  const ask = async (origin: string, cache: AnswerStore<Answer>): Promise<Resolution<Answer>> => {
    const url = new URL(path, origin);
    const result = await requestAnswer({ fetch, url, parse, requestTimeout });
    if (result.kind === 'answer') {
      const { answer, maxAgeSeconds } = result.body;
      const lifetime = boundMaxAge(maxAgeSeconds, maxAgeBounds) * 1000;
      cache.write({ answer, expiresAt: now() + lifetime });
      return { state: 'known', answer, source: 'network' };
    }
    if (result.kind === 'absent' && absent !== undefined) {
      const expiresAt = now() + maxAgeBounds.minimum * 1000;
      cache.write({ answer: absent, expiresAt, absent: true });
      return { state: 'known', answer: absent, source: 'absent' };
    }
    const cached = cache.read();
    if (cached && cached.expiresAt + staleGraceSeconds * 1000 > now()) {
      return { state: 'known', answer: cached.answer, source: 'stale' };
    }
    return { state: 'unknown', reason: result.kind === 'failed' ? result.reason : 'status' };
  };

  return {
    async resolve(url) {
      const { origin } = new URL(url);
      if (origin === 'null') throw new TypeError(`No origin in ${url}`);
      const cache = stores.getOrInsertComputed(origin, store);
      const cached = cache.read();
      if (cached && isAnswerFresh(cached, now())) {
        return { state: 'known', answer: cached.answer, source: 'cache' };
      }
      return underWay.getOrInsertComputed(origin, () =>
        ask(origin, cache).finally(() => underWay.delete(origin)),
      );
    },
  };
}

/** An age that is no number counts as the shortest, so that the origin is soon asked again. */
export function boundMaxAge(seconds: unknown, { minimum, maximum }: MaxAgeBounds): number {
  const isNumber = typeof seconds === 'number' && !Number.isNaN(seconds);
  return isNumber ? Math.min(maximum, Math.max(minimum, seconds)) : minimum;
}

export function isAnswerFresh({ expiresAt }: { readonly expiresAt: number }, now: number): boolean {
  return expiresAt > now;
}

export function createMemoryStore<Answer>(): AnswerStore<Answer> {
  let held: CachedAnswer<Answer> | undefined;
  return {
    read: () => held,
    write(cached) {
      held = cached;
    },
  };
}
