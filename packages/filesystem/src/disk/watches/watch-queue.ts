import { readFileSync } from 'node:fs';

/** Called after each turn of the event loop in which some watch heard something. */
export type EndOfTurn = (mayHaveLost: boolean) => void;

const watches = new Set<EndOfTurn>();
let eventsOfTurn = 0;
let hasLost = false;

/** Takes part in the count of events until the answer is called. */
export function joinWatchQueue(watch: EndOfTurn): () => void {
  watches.add(watch);
  return () => void watches.delete(watch);
}

/** Has to be called for each event of each watch, and without a name when the system says that it lost some. */
export function countWatchEvent(name: string | null): void {
  if (eventsOfTurn === 0) setImmediate(endTurn);
  eventsOfTurn += 1;
  hasLost ||= name === null;
}

function endTurn(): void {
  const mayHaveLost = hasLost || eventsOfTurn >= suspiciousEvents;
  eventsOfTurn = 0;
  hasLost = false;
  for (const watch of watches) watch(mayHaveLost);
}

/**
 * Linux keeps the events of a whole event loop in one queue, and when that is full, they vanish without a word.
 * Node.js hands on everything queued in a single turn, so a turn with nearly as many events gives it away. Half
 * is near: some of the queue may have been about watches that have ended.
 */
const suspiciousEvents = process.platform === 'linux' ? queueLength() / 2 : Infinity;

function queueLength(): number {
  try {
    return Number(readFileSync('/proc/sys/fs/inotify/max_queued_events', 'utf8'));
  } catch {
    return 16_384;
  }
}
