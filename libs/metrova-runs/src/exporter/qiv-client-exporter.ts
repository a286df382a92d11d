/*
 * Wraps a runtime client as an exporter that keeps its last successful artifacts, by request. An
 * export first looks for a kept artifact and compares the sources it consumed with those of now;
 * only if they differ does a kernel run again. ClientConnection hands the client to all methods
 * and starts it at most once at a time. Closing empties the cache before it lets go of the client.
 */
import { canonicalJson, type JsonObject, KeptLast } from '@zorlen/core';
import {
  isSameSources,
  type ExportAnswer,
  type ExportArtifact,
  type ExportRequest,
  type MetrovaExporter,
} from '@zorlen/metrova';
import type { RuntimeClient } from '@zorlen/runtime/client';
import { currentSources } from './current-sources.ts';
import { exportEvidence } from './export-evidence.ts';
import { kernelExtensions } from './requests.ts';

export interface ClientExporterOptions {
  /** A given client stays open; one that the exporter has started ends with it. */
  readonly client: RuntimeClient | (() => Promise<RuntimeClient>);
  /** The extensions of the models that it exports. Without them, the client is asked. */
  readonly extensions?: readonly string[];
  readonly id?: string;
}

const MAX_CACHED = 16; // files of some megabytes each

/** Exports models as the application's kernels build them, and again only when their sources have changed. */
export async function qivClientExporter(options: ClientExporterOptions): Promise<MetrovaExporter> {
  const { id = 'qiv' } = options;
  const connection = new ClientConnection(options.client);
  // Without given extensions the client is connected here already, so a failed start rejects the
  // creation. With them, it waits for the first export or revision.
  const extensions = options.extensions ?? kernelExtensions(await connection.client());
  const cache = new KeptLast<string, Promise<ExportArtifact | undefined>>(MAX_CACHED);

  return {
    id,
    extensions: [...extensions],
    capabilities: { formats: ['glb', 'step'], parameters: true, region: true, inlineSources: true },

    async export(request) {
      const client = await connection.client();
      const key = canonicalJson(request as unknown as JsonObject);
      // Entries are promises, so an equal request that comes while an export runs waits for that
      // one. If it fails, this request goes on to an export of its own.
      const known = await cache.get(key)?.catch(() => undefined);
      if (known && (await isReusable(client, request, known))) return copyOf(known);

      const exporting = exportEvidence(client, request);
      // This copy is made before the caller below gets the answer, whose bytes it may then change
      // without harm to the cache.
      const entry = exporting.then((answer) => (answer.success ? copyOf(answer) : undefined));
      entry.catch(() => undefined); // whoever asked hears of it
      cache.set(key, entry);
      let answer: ExportAnswer | undefined;
      try {
        return (answer = await exporting);
      } finally {
        // Failures aren't kept. The comparison spares a newer entry that has meanwhile taken the
        // same key.
        if (!answer?.success && cache.get(key) === entry) cache.delete(key);
      }
    },

    revision: async ({ file }) => currentSources(await connection.client(), file),

    async close() {
      cache.clear();
      await connection.release();
    },
  };
}

async function isReusable(
  client: RuntimeClient,
  { file, inline }: ExportRequest,
  { consumedSources }: ExportArtifact,
): Promise<boolean> {
  // Inline files are part of the request and so of the key: an entry found by it was made from the
  // same text.
  if (inline) return true;
  const current = await currentSources(client, file).catch(() => undefined);
  return isSameSources(consumedSources, current);
}

/** Whoever gets an artifact may change its bytes. */
function copyOf(artifact: ExportArtifact): ExportArtifact {
  return { ...artifact, bytes: artifact.bytes.slice() };
}

class ClientConnection {
  readonly #source: ClientExporterOptions['client'];
  #started: Promise<RuntimeClient> | undefined;

  constructor(source: ClientExporterOptions['client']) {
    this.#source = source;
  }

  async client(): Promise<RuntimeClient> {
    const source = this.#source;
    // Callers at the same time share one start, instead of launching a client each.
    if (typeof source === 'function') return (this.#started ??= this.#start(source));
    // A given client is asked to connect at each use, so its connect must bear being called again.
    await source.connect();
    return source;
  }

  async release(): Promise<void> {
    // Only a started client is ever stored here, so a given one isn't terminated. A start that
    // failed leaves nothing to end.
    const started = await this.#started?.catch(() => undefined);
    this.#started = undefined;
    await started?.terminate();
  }

  #start(start: () => Promise<RuntimeClient>): Promise<RuntimeClient> {
    const starting = (async () => {
      const client = await start();
      await client.connect();
      return client;
    })();
    starting.catch(() => {
      // A start that fails late must not wipe out a newer one.
      if (this.#started === starting) this.#started = undefined; // the next call tries again
    });
    return starting;
  }
}
