import { CodedError } from '@zorlen/core';

export type EventLogErrorCode =
  /** What was given is no row, or no place in a log. */
  | 'EVENT_INVALID'
  /** The row would break the history, or the history can't be told. */
  | 'HISTORY_INVALID'
  /** Another program writes the log. */
  | 'LOG_FENCED'
  /** Nobody knows what the last write left behind. */
  | 'LOG_POISONED'
  | 'LOG_CLOSED'
  | 'STORAGE_SHORT_READ'
  /** What other devices have written can't be read now. */
  | 'SEGMENTS_UNREADABLE'
  | 'WRITER_LOCKED'
  | 'CHAT_PURGED';

export class EventLogError extends CodedError {
  declare readonly code: EventLogErrorCode;
}
