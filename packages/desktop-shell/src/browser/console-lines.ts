/*
 * Turns three kinds of browser events into one form of console line and hands each to `tell` as it
 * comes. Logged values go through `textOf`, and the stack of a call or an exception through
 * `placeOf`; log entries bring their own place.
 */
import type { WindowEvents } from '../contract.ts';
import type { BrowserSession, Fields } from './browser-pipe.ts';

type ConsoleLine = WindowEvents['console'][0];

/** Tells what a page logs, its uncaught errors and what the browser has to say about it. */
export function listenToConsole(page: BrowserSession, tell: (line: ConsoleLine) => void): void {
  page.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    tell({ level: type, message: args.map(textOf).join(' '), ...placeOf(stackTrace) });
  });
  page.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
    const { text, exception, stackTrace } = exceptionDetails;
    tell({ level: 'error', message: exception?.description ?? text, ...placeOf(stackTrace) });
  });
  page.on('Log.entryAdded', ({ entry }) => {
    const { level, text, url = '', lineNumber = 0 } = entry;
    tell({ level, message: text, sourceId: url, lineNumber });
  });
}

/**
 * The first field that is there wins: NaN has no plain `value`, so its `unserializableValue` "NaN"
 * is shown.
 */
function textOf({ value, unserializableValue, description, type }: Fields): string {
  return String(value ?? unserializableValue ?? description ?? type);
}

/**
 * Takes the innermost call; without a stack or frames the place is '' and 0.
 */
function placeOf(stackTrace: Fields | undefined): Pick<ConsoleLine, 'sourceId' | 'lineNumber'> {
  const frame = stackTrace?.['callFrames'][0];
  return { sourceId: frame?.url ?? '', lineNumber: frame?.lineNumber ?? 0 };
}
