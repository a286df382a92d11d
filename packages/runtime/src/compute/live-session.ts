import type {
  ComputeEngine,
  ComputeGetAnswer,
  ComputePinAnswer,
  ComputePutAnswer,
  ComputeStoreSession,
} from './store-contract.ts';

/** A store session that follows the store's generation: whoever clears the store, all hosts have to notice. */
export interface LiveSession extends ComputeStoreSession {
  /** The store's generation as far as it is known here. */
  liveGeneration(): number;
  /** Asks the store for its generation. */
  refreshGeneration(): Promise<number>;
}

export async function openLiveSession(
  engine: ComputeEngine,
  workspace: string,
): Promise<LiveSession> {
  const session = await engine.open({ workspace });
  let live = session.generation;
  const noting = <Answer extends ComputeGetAnswer | ComputePutAnswer | ComputePinAnswer>(
    answer: Answer,
  ): Answer => {
    if (answer.status === 'stale-generation') live = answer.generation;
    return answer;
  };
  const get: LiveSession['get'] = async (request) => noting(await session.get(request));
  return {
    generation: session.generation,
    durable: session.durable,
    get,
    put: async (request) => noting(await session.put(request)),
    pin: async (request) => noting(await session.pin(request)),
    release: (request) => session.release(request),
    close: () => session.close(),
    liveGeneration: () => live,
    async refreshGeneration() {
      await get({ digests: [], maxEntries: 1, maxBytes: 1, generation: live });
      return live;
    },
  };
}
