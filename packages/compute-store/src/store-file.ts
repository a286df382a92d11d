import { rmSync } from 'node:fs';
import { DatabaseSync, type SQLTagStore } from 'node:sqlite';
import { CodedError } from '@zorlen/core';
import { initialCounters } from './counters.ts';

/** A workspace's database. Reads have a connection of their own, so that they needn't wait for a change to end. */
export interface StoreFile {
  readonly path: string;
  readonly database: DatabaseSync;
  readonly write: SQLTagStore;
  readonly read: SQLTagStore;
  close(): void;
}

const SCHEMA_VERSION = 1;

/** Milliseconds for which a statement waits while another process has the database locked. */
const BUSY_TIMEOUT = 5000;

// The size of pages has to be known before the first one is written, and so has the way in which they are freed:
// after the change to WAL mode SQLite ignores it, and the file never shrinks.
const settings = `
  PRAGMA page_size = 16384;
  PRAGMA auto_vacuum = INCREMENTAL;
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = NORMAL;
  PRAGMA foreign_keys = ON;
  PRAGMA wal_autocheckpoint = 0;`;

const schema = `
  CREATE TABLE IF NOT EXISTS meta (key TEXT PRIMARY KEY, value INTEGER NOT NULL) WITHOUT ROWID;

  -- refs counts the records and dependencies that name a content. Its bytes lie in parts, so that writing a large one
  -- can make room for other work.
  CREATE TABLE IF NOT EXISTS content (
    content_digest TEXT PRIMARY KEY,
    byte_length INTEGER NOT NULL,
    refs INTEGER NOT NULL
  ) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS content_part (
    content_digest TEXT NOT NULL REFERENCES content ON DELETE CASCADE,
    position INTEGER NOT NULL,
    bytes BLOB NOT NULL,
    PRIMARY KEY (content_digest, position)
  );

  CREATE TABLE IF NOT EXISTS record (
    action_digest TEXT PRIMARY KEY,
    content_digest TEXT NOT NULL REFERENCES content,
    byte_length INTEGER NOT NULL,
    generation INTEGER NOT NULL,
    action TEXT NOT NULL,
    media_type TEXT NOT NULL,
    determinism TEXT NOT NULL,
    used_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS record_by_content ON record (content_digest);
  CREATE INDEX IF NOT EXISTS record_by_use ON record (generation, used_at);
  CREATE TABLE IF NOT EXISTS dependency (
    action_digest TEXT NOT NULL REFERENCES record ON DELETE CASCADE,
    content_digest TEXT NOT NULL REFERENCES content,
    PRIMARY KEY (action_digest, content_digest)
  ) WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS dependency_by_content ON dependency (content_digest);
  CREATE TABLE IF NOT EXISTS discovery (
    action_digest TEXT NOT NULL REFERENCES record ON DELETE CASCADE,
    discovery_key TEXT NOT NULL,
    UNIQUE (discovery_key, action_digest)
  );
  CREATE INDEX IF NOT EXISTS discovery_by_action ON discovery (action_digest);

  CREATE TABLE IF NOT EXISTS root (
    retention TEXT NOT NULL,
    action_digest TEXT NOT NULL,
    PRIMARY KEY (retention, action_digest)
  ) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS retained_content (
    retention TEXT NOT NULL,
    root_action TEXT NOT NULL,
    content_digest TEXT NOT NULL,
    PRIMARY KEY (retention, root_action, content_digest)
  ) WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS retained_by_content ON retained_content (content_digest);

  CREATE VIEW IF NOT EXISTS unleased AS
    SELECT * FROM record
    WHERE NOT EXISTS (SELECT 1 FROM retained_content WHERE content_digest = record.content_digest);
  -- Leaves go with the last root that needs them.
  CREATE VIEW IF NOT EXISTS evictable AS
    SELECT * FROM unleased
    WHERE NOT EXISTS (SELECT 1 FROM dependency WHERE content_digest = unleased.content_digest);

  PRAGMA user_version = ${SCHEMA_VERSION};`;

/** Opens the database or makes it. A damaged one gives way to a new one: its results can be computed again. */
export function openStoreFile(path: string): StoreFile {
  try {
    return connect(path);
  } catch (error) {
    if (!isDamage(error)) throw error;
    removeStoreFile(path);
    return connect(path);
  }
}

export function removeStoreFile(path: string): void {
  for (const suffix of ['', '-wal', '-shm']) rmSync(path + suffix, { force: true });
}

function connect(path: string): StoreFile {
  const database = new DatabaseSync(path, { timeout: BUSY_TIMEOUT });
  const reader = new DatabaseSync(path, { timeout: BUSY_TIMEOUT, open: false });
  const close = (): void => {
    if (reader.isOpen) reader.close();
    database.close();
  };
  try {
    refuseNewerVersion(database);
    database.exec(settings);
    database.exec(`BEGIN IMMEDIATE; ${schema} ${initialCounters} COMMIT;`);
    reader.open();
    reader.exec('PRAGMA query_only = ON');
  } catch (error) {
    close();
    throw error;
  }
  const [write, read] = [database.createTagStore(), reader.createTagStore()];
  return { path, database, write, read, close };
}

function refuseNewerVersion(database: DatabaseSync): void {
  const version = Number(database.prepare('PRAGMA user_version').get()!['user_version']);
  if (version <= SCHEMA_VERSION) return;
  throw new CodedError(
    'COMPUTE_STORE_NEWER',
    'The computed results of this project were stored by a newer version of Qiv.',
  );
}

const SQLITE_CORRUPT = 11;
const SQLITE_FULL = 13;
const SQLITE_NOTADB = 26;

export function isDamage(error: unknown): boolean {
  return [SQLITE_CORRUPT, SQLITE_NOTADB].includes(sqliteCodeOf(error));
}

export function isDiskFull(error: unknown): boolean {
  return sqliteCodeOf(error) === SQLITE_FULL;
}

/** SQLite's primary code of an error, without what extended codes add. */
function sqliteCodeOf(error: unknown): number {
  return Number((error as { errcode?: unknown } | undefined)?.errcode) & 0xff;
}
