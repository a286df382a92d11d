const SECOND = 1000;
const MINUTE = 60 * SECOND;

/** The reporter's bounds. Times are milliseconds. */
export const reporterBounds = {
  queue: 1000, // entries
  /** This many entries are sent at once, without waiting for the interval. */
  batchEntries: 100,
  interval: 30 * SECOND,
  /** How soon the server is asked again after it said "off", and the longest that this doubles to. */
  reprobe: 15 * MINUTE,
  reprobeCap: 6 * 60 * MINUTE,
  probeRetry: 10 * SECOND,
  retries: 4,
  retryBase: SECOND,
  retryCap: 30 * SECOND,
  retryBudget: 2 * MINUTE,
  /** Older entries tell nothing that still matters. */
  expiry: 24 * 60 * MINUTE,
  keepaliveBytes: 60 * 1024, // browsers refuse more than 64 KiB
};
export type ReporterBounds = typeof reporterBounds;

export const ingestBodyBounds = { maxEntries: 200, maxBytes: 512 * 1024 };
/** The most bytes of a body without its queued entries: the ids, the reason, and the entry about the delivery. */
export const envelopeBytes = 2048;
export const policyMaxAgeBounds = { minimum: 5 * 60, maximum: 24 * 60 * 60 }; // seconds
