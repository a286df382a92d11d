import { openControlRecord, type ControlRecord } from '../records/control-record.ts';

/**
 * What is noted for each checkout beside the commits, such as which files lie there in place of the head's. Each capture looks
 * at that, so it is read from the disk only once.
 */
export function createCheckoutNotes<Notes>(
  pathOf: (checkoutId: string) => string,
  /** Takes any JSON value, or undefined when there is none. */
  notesIn: (json: unknown) => Notes,
): (checkoutId: string) => ControlRecord<Notes> {
  const opened = new Map<string, ControlRecord<Notes>>();
  const open = (checkoutId: string): ControlRecord<Notes> => {
    const record = openControlRecord(pathOf(checkoutId), notesIn);
    let known: Promise<Notes> | undefined;
    return {
      read: () =>
        (known ??= record.read().catch((error: unknown) => {
          known = undefined; // the next capture tries again
          throw error;
        })),
      async write(notes) {
        await record.write(notes);
        known = Promise.resolve(notes);
      },
    };
  };
  return (checkoutId) => opened.getOrInsertComputed(checkoutId, open);
}
