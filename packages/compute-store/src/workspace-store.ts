/*
 * Keeps the results of computations in an SQLite file and hands them out again by action digest.
 * Reads go straight to the file's read connection, while put, pin, release, clear and collect
 * write through the shared StoreChanges. The store's generation number ties these together: get,
 * put and pin compare it with the one in the request and answer stale-generation when they differ,
 * so a clear needs to raise just that number. The set of poisoned actions lives in memory and
 * belongs to this object alone.
 */
import { stat } from 'node:fs/promises';
import type { SQLOutputValue } from 'node:sqlite';
import type { ContentDigest } from '@zorlen/core';
import {
  admitComputePut,
  answerComputeGet,
  computeDiscoveryKey,
  digestContent,
  maximumDiscoveryCandidates,
  validateComputeGetInput,
  type ActionDigest,
  type CanonicalAction,
  type ComputeGetAnswer,
  type ComputeGetRequest,
  type ComputePinAnswer,
  type ComputePinRequest,
  type ComputePutAnswer,
  type ComputePutRequest,
  type ComputeStoreControl,
  type ComputeStoreEntry,
  type ComputeStoreInspection,
} from '@zorlen/runtime/compute';
import type { VolumeAdmission } from './admission.ts';
import { readContent } from './contents.ts';
import { readCounters, readGeneration, type Change } from './counters.ts';
import { collectCleared, discardIfDamaged, evictUnleased, pendingBytes } from './eviction.ts';
import { publishEntries } from './publish-entries.ts';
import { addRoot, removeMemberships } from './retentions.ts';
import { StoreChanges, type InTurn } from './store-changes.ts';
import { isDiskFull, type StoreFile } from './store-file.ts';

export interface StoreLimits {
  /** How many bytes of results a workspace keeps. */
  readonly logicalQuota: number;
  /**
   * A single entry above this size makes put refuse its whole batch, however much room is left.
   */
  readonly maxEntryBytes: number;
}

/** The results of one workspace. A read sees what was there before a change that is under way, and doesn't wait for it. */
export class WorkspaceStore implements ComputeStoreControl {
  readonly #file: StoreFile;
  readonly #limits: StoreLimits;
  readonly #volume: VolumeAdmission;
  readonly #changes: StoreChanges;
  /** Actions that had several results at once: none of them is served. */
  readonly #poisoned = new Set<ActionDigest>();

  constructor(file: StoreFile, limits: StoreLimits, volume: VolumeAdmission, inTurn: InTurn) {
    this.#file = file;
    this.#limits = limits;
    this.#volume = volume;
    this.#changes = new StoreChanges(file, inTurn);
  }

  /** Another process may have cleared the store, so it is read each time. */
  get generation(): number {
    return readGeneration(this.#file.read);
  }

  /**
   * Reads the generation before and after the lookup, because the lookup waits in between and
   * takes no lock against a clear.
   */
  async get(request: ComputeGetRequest): Promise<ComputeGetAnswer> {
    validateComputeGetInput(request);
    const { generation } = this;
    if (generation !== request.generation) return { status: 'stale-generation', generation };
    const { read: sql } = this.#file;
    // The callback looks up one digest and gives back 'poisoned', nothing when this generation has
    // no such record, or the length with a function that loads the bytes when it is called.
    const answer = await answerComputeGet(request, this.#discovered(request), (digest) => {
      request.signal?.throwIfAborted();
      if (this.#poisoned.has(digest)) return 'poisoned';
      const record = sql.get`
        SELECT * FROM record WHERE action_digest = ${digest} AND generation = ${generation}`;
      // Without a record this is NaN, which goes nowhere, since the next line then returns the
      // missing record itself.
      const byteLength = Number(record?.['byte_length']);
      return record && { byteLength, read: () => this.#readEntry(record) };
    });
    // When a clear came during the lookup, the answer that was found is dropped in favour of the
    // new generation.
    const after = this.generation;
    return after === generation ? answer : { status: 'stale-generation', generation: after };
  }

  async put(request: ComputePutRequest): Promise<ComputePutAnswer> {
    const { entries, diverging } = admitComputePut(request);
    const sizes = entries.map(({ bytes }) => bytes.length);
    const total = sizes.reduce((sum, size) => sum + size, 0);
    const { logicalQuota, maxEntryBytes } = this.#limits;
    // This is settled before the disk is touched. With a quota of 100, entries of 60 and 50 are
    // refused together (110), though each would fit alone.
    if (total > logicalQuota || sizes.some((size) => size > maxEntryBytes)) {
      return { status: 'quota' };
    }
    try {
      // Runs ahead of the change below and starts changes of its own when it has to evict.
      if (!(await this.#makeRoomOnDisk(total))) {
        this.#volume.forget(); // somebody may make room until the next time
        return { status: 'quota' };
      }
      return await this.#changes.change(async (change): Promise<ComputePutAnswer> => {
        const { generation, logicalBytes } = change.counters;
        if (generation !== request.generation) return { status: 'stale-generation', generation };
        // Comes after the generation check, so a stale request poisons nothing, and before the
        // filter below, so that this batch already leaves the poisoned actions out.
        for (const digest of diverging) this.#poisoned.add(digest);
        // With 90 bytes kept, 30 new and a quota of 100, 20 must go. With 50 kept the excess is
        // -20, and an eviction that frees 0 isn't below that, so the change goes on.
        const excess = logicalBytes + total - logicalQuota;
        if ((await evictUnleased(change, excess)) < excess) return { status: 'quota' };
        const sound = entries.filter(({ actionDigest }) => !this.#poisoned.has(actionDigest));
        const published = await publishEntries(change, sound, request);
        // Whatever was asked for and not published is a conflict. With C diverging, A and B as
        // entries and A published, the conflicts are C and B.
        const asked = new Set([...diverging, ...entries.map(({ actionDigest }) => actionDigest)]);
        const conflicts = [...asked.difference(new Set(published))];
        return { status: 'committed', published, conflicts };
      });
    } catch (error) {
      // A disk that fills up in the middle of a change counts as a lack of quota, and any other
      // error reaches the caller.
      if (!isDiskFull(error)) throw error;
      this.#volume.forget();
      return { status: 'quota' };
    }
  }

  pin({ digests, retention, generation: asked }: ComputePinRequest): Promise<ComputePinAnswer> {
    // All or nothing: the digests are looked up before the first root is added, so one missing
    // digest leaves the others unpinned as well. An empty list is answered as pinned.
    return this.#changes.changeDurably((change): ComputePinAnswer => {
      const { sql, counters } = change;
      const { generation } = counters;
      if (generation !== asked) return { status: 'stale-generation', generation };
      const missing = digests.filter((digest) => {
        return !sql.get`
          SELECT 1 FROM record WHERE action_digest = ${digest} AND generation = ${generation}`;
      });
      if (missing.length > 0) return { status: 'missing', digests: missing };
      for (const digest of digests) addRoot(change, retention.name, digest);
      return { status: 'pinned', pinned: digests };
    });
  }

  release(retention: string): Promise<void> {
    // No generation is checked here, unlike in put and pin, so a release that was asked for before
    // a clear still runs after it.
    return this.#changes.change((change) => removeMemberships(change, { retention }));
  }

  async inspect(): Promise<ComputeStoreInspection> {
    const { path, read: sql } = this.#file;
    const counters = readCounters(sql);
    // SQLite puts recent writes into the log beside the database until a checkpoint, so both files
    // count.
    const files = await Promise.all([stat(path), stat(`${path}-wal`)]);
    const bytes = files.reduce((sum, { size }) => sum + size, 0);
    return {
      ...counters,
      pendingBytes: pendingBytes({ sql, counters }),
      physicalBytes: { status: 'measured', bytes },
    };
  }

  /** From now on nothing is found any more. Deleting it takes its time. */
  async clear(): ReturnType<ComputeStoreControl['clear']> {
    // Raising the generation hides the old records, because get, put and pin look for the current
    // one. The rows themselves stay until collect removes them, though the counters already say
    // zero.
    const cleared = await this.#changes.change(({ sql, counters }) => {
      counters.generation += 1;
      counters.entries = 0;
      counters.logicalBytes = 0;
      const retained = sql.get`
        SELECT count(*) AS count FROM record
        WHERE EXISTS (SELECT 1 FROM retained_content WHERE content_digest = record.content_digest)`;
      return { generation: counters.generation, retained: Number(retained!['count']) };
    });
    // The old verdicts go with the old generation, so these actions can be stored and served
    // again.
    this.#poisoned.clear();
    this.collect().catch(() => undefined); // what is left goes first when room is needed
    return { status: 'cleared', ...cleared };
  }

  /**
   * Works in many small changes instead of a long one. A pass that frees 0 doesn't end the loop,
   * but undefined does: 40, 0, 25, undefined gives 65.
   */
  async collect(): ReturnType<ComputeStoreControl['collect']> {
    let reclaimed = 0;
    const collectSome = () => this.#changes.change(collectCleared);
    for (let freed = await collectSome(); freed !== undefined; freed = await collectSome()) {
      reclaimed += freed;
    }
    await this.#changes.shrink();
    return { status: 'complete', reclaimed };
  }

  close(): Promise<void> {
    return this.#changes.close();
  }

  /**
   * Goes from cheap to costly: asks the volume, then empties the log and asks again, and evicts
   * results last.
   */
  async #makeRoomOnDisk(bytes: number): Promise<boolean> {
    const isAdmitted = async () => (await this.#volume.admit(bytes)) === 'admit';
    if (await isAdmitted()) return true;
    await this.#changes.emptyLog();
    this.#volume.forget();
    // A string is final here, and an object tells how many bytes to evict before the last attempt.
    const admission = await this.#volume.admit(bytes);
    if (typeof admission === 'string') return admission === 'admit';
    await this.#changes.change((change) => evictUnleased(change, admission.evict));
    await this.#changes.shrink();
    this.#volume.forget();
    return isAdmitted();
  }

  /**
   * Ordered by rowid, so that the limit cuts off the same candidates each time. The generation
   * isn't checked here, but in the lookup that get passes on.
   */
  #discovered({ discovery }: ComputeGetRequest): readonly ActionDigest[] {
    if (discovery === undefined) return [];
    const found = this.#file.read.all`
      SELECT action_digest FROM discovery WHERE discovery_key = ${computeDiscoveryKey(discovery)}
      ORDER BY rowid LIMIT ${maximumDiscoveryCandidates}`;
    return found.map(({ action_digest: digest }) => digest as ActionDigest);
  }

  async #readEntry(record: Record<string, SQLOutputValue>): Promise<ComputeStoreEntry | undefined> {
    const { read: sql } = this.#file;
    const actionDigest = record['action_digest'] as ActionDigest;
    const contentDigest = record['content_digest'] as ContentDigest;
    const required = sql.all`
      SELECT content_digest FROM dependency WHERE action_digest = ${actionDigest}`;
    const bytes = await readContent(sql, contentDigest, Number(record['byte_length']));
    // The bytes are hashed again before they are served. On a mismatch the caller finds nothing,
    // and the damaged content is discarded in the background without holding up the read.
    if ((await digestContent({ bytes })) !== contentDigest) {
      const discard = (change: Change) => discardIfDamaged(change, contentDigest);
      this.#changes.change(discard).catch(() => undefined); // the next read finds it again
      return undefined;
    }
    this.#changes.markUsed(actionDigest);
    // Spreading false adds nothing, so an entry without dependencies has no requiredContent at
    // all, instead of an empty list.
    return {
      action: JSON.parse(record['action'] as string) as CanonicalAction,
      actionDigest,
      contentDigest,
      mediaType: record['media_type'] as string,
      bytes,
      determinism: record['determinism'] as string,
      ...(required.length > 0 && {
        requiredContent: required.map((row) => row['content_digest'] as ContentDigest),
      }),
    };
  }
}
