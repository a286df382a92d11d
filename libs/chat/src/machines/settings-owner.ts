import {
  codeOf,
  concatBytes,
  createSerialQueue,
  deepFreeze,
  getOwn,
  isEqual,
  isPlainRecord,
  messageOf,
  onAbort,
  sameBytes,
  setOwn,
  Topic,
  type JsonValue,
  type PlainRecord,
  type Unsubscribe,
  KeptLast,
} from '@zorlen/core';
import type { ConfigurationDefinition } from '@zorlen/runtime';
import {
  machineTypeIdSchema,
  maximumSettingsBytes,
  readMachineConfiguration,
  readMachineSettings,
  type MachineSettingsRecord,
  type SettingsReading,
} from '@zorlen/runtime/machines';
import type { FileSystemProvider } from '@zorlen/types';

export type MachineSettingsSnapshot =
  | SettingsReading
  | { readonly status: 'absent' }
  | {
      readonly status: 'unavailable';
      readonly code: 'SETTINGS_UNAVAILABLE';
      readonly message: string;
    };

/** One change of a record: the keys that lead to the field, and its new value. Without one the field is removed. */
export interface SettingsEdit {
  readonly path: readonly string[];
  readonly after?: JsonValue;
}

/** What became of a save. */
export type SettingsSettlement =
  | { readonly status: 'saved'; readonly record: MachineSettingsRecord }
  /** Nothing was written. */
  | { readonly status: 'refused'; readonly message: string }
  | { readonly status: 'uncertain'; readonly message: string };

export interface SettingsSave {
  /** The same save under the same id is done once. */
  readonly operationId: string;
  readonly typeId: string;
  readonly edits: readonly SettingsEdit[];
}

type SettingsFiles = Pick<FileSystemProvider, 'readFileStream' | 'writeFileChecked' | 'watch'>;

interface OwnerOptions {
  /** Who reads the settings: what they would refuse isn't saved. */
  readonly definitions?: readonly ConfigurationDefinition[];
}

const MAX_ENTRIES = 32;
const MAX_CACHED_BYTES = 8 * 1024 * 1024;
const MAX_KEPT_SAVES = 256;
const MAX_ATTEMPTS = 5; // while others write the same file
const CLOSED = 'Machine settings authority is closed.';

export const machineSettingsPath = (typeId: string) =>
  `.qiv/machines/${machineTypeIdSchema.parse(typeId)}.json`;

interface Entry {
  readonly typeId: string;
  readonly topic: Topic<MachineSettingsSnapshot>;
  /** Settles once changes are noticed; with false where nothing can be watched. */
  readonly watching: Promise<boolean>;
  unwatch: () => void;
  /** Whether the snapshot may be out of date. */
  isDirty: boolean;
  /** Grows with each notice of a change: what was read before one doesn't count. */
  epoch: number;
  /** Runs one save after the other. */
  readonly inOrder: ReturnType<typeof createSerialQueue>;
  /** Saves that are waiting or under way. */
  pending: number;
  reading?: Promise<MachineSettingsSnapshot> | undefined;
  bytes?: Uint8Array | undefined;
  snapshot?: MachineSettingsSnapshot;
}

/** The saved settings of a folder's types of machines, read once and again only when they change. */
export class MachineSettingsOwner {
  readonly #files: SettingsFiles;
  readonly #definitions: readonly ConfigurationDefinition[];
  readonly #saves = new KeptLast<string, Promise<SettingsSettlement>>(MAX_KEPT_SAVES);
  /** The folder's types of machines. The one that was used last stands last. */
  readonly #entries = new Map<string, Entry>();
  #isClosed = false;

  constructor(files: SettingsFiles, { definitions = [] }: OwnerOptions = {}) {
    if (!files.readFileStream || !files.writeFileChecked) {
      throw new Error('Machine settings require bounded streaming reads and checked writes.');
    }
    this.#files = files;
    this.#definitions = definitions;
  }

  pathOf(typeId: string): string {
    return machineSettingsPath(typeId);
  }

  async read({
    typeId,
    signal,
  }: {
    readonly typeId: string;
    readonly signal?: AbortSignal;
  }): Promise<MachineSettingsSnapshot> {
    signal?.throwIfAborted();
    const entry = this.#entryOf(typeId);
    if (entry.pending > 0) await entry.inOrder(async () => undefined);
    const isWatched = await entry.watching;
    if (!entry.isDirty && isWatched && entry.snapshot) return entry.snapshot;
    const snapshot = await this.#reread(entry);
    signal?.throwIfAborted();
    return snapshot;
  }

  /** Changes the saved settings, which begin with one profile where there are none. */
  save({ operationId, typeId, edits }: SettingsSave): Promise<SettingsSettlement> {
    const known = this.#saves.get(operationId);
    if (known) return known;
    const entry = this.#entryOf(typeId);
    entry.pending += 1;
    const saving = entry
      .inOrder(() => this.#saveNow(entry, edits))
      .finally(() => {
        entry.pending -= 1;
        if (entry.isDirty && this.#isHeld(entry)) this.#tellChange(entry);
      });
    this.#saves.set(operationId, saving);
    return saving;
  }

  /** How a save ended, for whoever didn't hear it. */
  async settlement(operationId: string): Promise<SettingsSettlement> {
    return (
      this.#saves.get(operationId) ?? {
        status: 'uncertain',
        message: 'The original save is no longer available from this authority.',
      }
    );
  }

  /** Calls the handler with every later snapshot. */
  subscribe(
    typeId: string,
    handler: (snapshot: MachineSettingsSnapshot) => void,
    { signal }: { readonly signal?: AbortSignal } = {},
  ): Unsubscribe {
    const unsubscribe = this.#entryOf(typeId).topic.subscribe(handler);
    const forgetSignal = onAbort(signal, unsubscribe);
    return () => {
      unsubscribe();
      forgetSignal();
    };
  }

  dispose(): void {
    this.#isClosed = true;
    for (const entry of this.#entries.values()) this.#drop(entry);
  }

  #entryOf(typeId: string): Entry {
    machineTypeIdSchema.parse(typeId);
    if (this.#isClosed) throw new Error(CLOSED);
    const known = this.#entries.get(typeId);
    if (known) {
      this.#entries.delete(typeId);
      this.#entries.set(typeId, known);
      return known;
    }
    this.#makeRoom();
    if (this.#entries.size >= MAX_ENTRIES) {
      throw new Error('Machine settings reader is at capacity.');
    }
    const watching = Promise.withResolvers<boolean>();
    const entry: Entry = {
      typeId,
      topic: new Topic({ name: 'MachineSettings' }),
      watching: watching.promise,
      unwatch: () => undefined,
      isDirty: true,
      epoch: 0,
      inOrder: createSerialQueue(),
      pending: 0,
    };
    this.#entries.set(typeId, entry);
    void this.#watch(entry).then(watching.resolve, () => watching.resolve(false));
    return entry;
  }

  /** Drops what nobody uses, the longest unused first. */
  #makeRoom(): void {
    let cached = 0;
    for (const { bytes } of this.#entries.values()) cached += bytes?.length ?? 0;
    for (const entry of this.#entries.values()) {
      if (this.#entries.size < MAX_ENTRIES && cached <= MAX_CACHED_BYTES) return;
      if (entry.topic.size > 0 || entry.pending > 0 || entry.reading || entry.isDirty) continue;
      cached -= entry.bytes?.length ?? 0;
      this.#drop(entry);
    }
  }

  #drop(entry: Entry): void {
    this.#entries.delete(entry.typeId);
    entry.topic.dispose();
    entry.unwatch();
  }

  #isHeld(entry: Entry): boolean {
    return !this.#isClosed && this.#entries.get(entry.typeId) === entry;
  }

  async #watch(entry: Entry): Promise<boolean> {
    const { watch } = this.#files;
    if (!watch) return false;
    const paths = [machineSettingsPath(entry.typeId)];
    const end = await watch.call(this.#files, { paths }, () => this.#noteChange(entry));
    entry.unwatch = () => void end();
    if (!this.#isHeld(entry)) entry.unwatch();
    return true;
  }

  #noteChange(entry: Entry): void {
    if (!this.#isHeld(entry)) return;
    entry.isDirty = true;
    entry.epoch += 1;
    this.#tellChange(entry);
  }

  /** Reads again for those who watch, once no save is under way any more. */
  #tellChange(entry: Entry): void {
    if (entry.topic.size === 0 || entry.pending > 0) return;
    this.#reread(entry).catch(() => undefined); // it was closed meanwhile
  }

  async #saveNow(entry: Entry, edits: readonly SettingsEdit[]): Promise<SettingsSettlement> {
    const path = machineSettingsPath(entry.typeId);
    for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt += 1) {
      const before = await this.#reread(entry);
      if (before.status === 'refused' || before.status === 'unavailable') {
        return { status: 'refused', message: before.message };
      }
      const record = before.status === 'current' ? before.record : firstRecord(entry.typeId);
      const edited = await this.#edit(record, edits);
      if ('message' in edited) return { status: 'refused', message: edited.message };
      const { data } = edited;
      const expected = entry.bytes ?? null;
      let failure: unknown;
      let isOutdated = false;
      try {
        const write = { path, data, preconditions: [{ path, expected }] };
        isOutdated = (await this.#files.writeFileChecked!(write)).status === 'conflict';
      } catch (error) {
        failure = error;
      }
      this.#noteChange(entry);
      if (isOutdated) continue;
      // After a failure the file itself tells whether it was written all the same.
      const after = await this.#reread(entry);
      const isWritten = entry.bytes !== undefined && sameBytes(entry.bytes, data);
      if (after.status === 'current' && (isWritten || failure === undefined)) {
        return { status: 'saved', record: after.record };
      }
      return { status: 'uncertain', message: messageOf(failure ?? 'The file has changed since.') };
    }
    return { status: 'refused', message: 'Others keep changing these settings. Try again.' };
  }

  /** The edited file, unless somebody who reads it would refuse it. */
  async #edit(
    record: MachineSettingsRecord,
    edits: readonly SettingsEdit[],
  ): Promise<{ readonly data: Uint8Array } | { readonly message: string }> {
    try {
      const text = `${JSON.stringify(applySettingsEdits(record, edits), undefined, 2)}\n`;
      const data = new TextEncoder().encode(text);
      const reading = readMachineSettings({ bytes: data, typeId: record.typeId });
      if (reading.status !== 'current') return reading;
      const settings = deepFreeze(reading.record);
      const profiles = new Set(edits.map(({ path: [, profileId] }) => profileId));
      for (const profileId of Object.keys(settings.profiles).filter((id) => profiles.has(id))) {
        for (const definition of this.#definitions) {
          const read = await readMachineConfiguration({ settings, profileId, definition });
          if (read.status === 'refused') return read;
        }
      }
      return { data };
    } catch (error) {
      return { message: messageOf(error) };
    }
  }

  /** All who ask at the same time share one read. */
  #reread(entry: Entry): Promise<MachineSettingsSnapshot> {
    entry.reading ??= this.#readNow(entry).finally(() => {
      entry.reading = undefined;
    });
    return entry.reading;
  }

  async #readNow(entry: Entry): Promise<MachineSettingsSnapshot> {
    for (;;) {
      const { epoch, typeId } = entry;
      let bytes: Uint8Array | undefined;
      let failure: unknown;
      try {
        bytes = await this.#readBytes(machineSettingsPath(typeId));
      } catch (error) {
        failure = error;
      }
      if (!this.#isHeld(entry)) throw new Error(CLOSED);
      if (entry.epoch !== epoch) continue; // it changed under our hands
      if (failure !== undefined) {
        const message = messageOf(failure);
        return this.#publish(entry, {
          status: 'unavailable',
          code: 'SETTINGS_UNAVAILABLE',
          message,
        });
      }
      entry.isDirty = false;
      // The bytes of a file that is too large aren't kept either.
      const isKnown = bytes
        ? entry.bytes !== undefined && sameBytes(bytes, entry.bytes)
        : entry.snapshot?.status === 'absent';
      if (isKnown && entry.snapshot && entry.snapshot.status !== 'unavailable') {
        return entry.snapshot;
      }
      entry.bytes = bytes && bytes.length <= maximumSettingsBytes ? bytes : undefined;
      return this.#publish(
        entry,
        bytes ? readMachineSettings({ bytes, typeId }) : { status: 'absent' },
      );
    }
  }

  /**
   * The file's bytes, or nothing for a missing file. One byte more than settings may have tells that there are too
   * many.
   */
  async #readBytes(path: string): Promise<Uint8Array | undefined> {
    const chunks: Uint8Array[] = [];
    try {
      const stream = this.#files.readFileStream!(path, { length: maximumSettingsBytes + 1 });
      for await (const chunk of stream) chunks.push(chunk);
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return undefined;
      throw error;
    }
    return concatBytes(chunks);
  }

  #publish(entry: Entry, next: MachineSettingsSnapshot): MachineSettingsSnapshot {
    const { snapshot: last } = entry;
    if (last && isEqual(last, next)) return last;
    const snapshot =
      last?.status === 'current' && next.status === 'current'
        ? { ...next, record: keepUnchanged(last.record, next.record) }
        : next;
    entry.snapshot = Object.freeze(snapshot);
    entry.topic.emit(snapshot);
    return snapshot;
  }
}

const firstRecord = (typeId: string): MachineSettingsRecord => ({
  version: 1,
  typeId,
  activeProfile: 'default',
  profiles: { default: { name: 'Default', configurations: {} } },
});

/** An edited copy of a record. Whatever lies around the edited fields has to be there. */
function applySettingsEdits(
  record: MachineSettingsRecord,
  edits: readonly SettingsEdit[],
): MachineSettingsRecord {
  const copy = structuredClone(record);
  for (const { path, after } of edits) {
    const key = path.at(-1);
    if (key === undefined) throw new Error('A record identity cannot be replaced.');
    let place: PlainRecord = copy;
    for (const step of path.slice(0, -1)) {
      const next = getOwn(place, step);
      if (!isPlainRecord(next)) {
        throw new Error('The edited profile or configuration was removed.');
      }
      place = next;
    }
    if (after === undefined) delete place[key];
    else setOwn<unknown>(place, key, after);
  }
  return copy;
}

/** Blocks that are as they were stay the same objects, since what was found out of them is kept by them. */
function keepUnchanged(
  last: MachineSettingsRecord,
  next: MachineSettingsRecord,
): MachineSettingsRecord {
  const profiles = Object.entries(next.profiles).map(([id, profile]) => {
    const known = Object.hasOwn(last.profiles, id) ? last.profiles[id] : undefined;
    if (!known) return [id, profile] as const;
    if (isEqual(known, profile)) return [id, known] as const;
    const configurations = Object.entries(profile.configurations).map(([source, block]) => {
      const before = Object.hasOwn(known.configurations, source)
        ? known.configurations[source]
        : undefined;
      return [source, before && isEqual(before, block) ? before : block] as const;
    });
    const kept = Object.freeze(Object.fromEntries(configurations));
    return [id, Object.freeze({ ...profile, configurations: kept })] as const;
  });
  return Object.freeze({ ...next, profiles: Object.freeze(Object.fromEntries(profiles)) });
}
