/** What a process, worker thread or page tells the registry about the port ends that it holds. */
export type Report =
  | { type: 'create'; channel: string }
  | { type: 'attach'; end: string } // its first use
  | { type: 'linked'; end: string } // the connection stands; from here on it tells the rest itself
  | { type: 'ship'; ticket: string; via: string } // it left in a message on another port
  | { type: 'hold'; ticket: string } // it came in a message
  | { type: 'drop'; end: string }; // it is closed

/** Reads what another process reports, or throws: it may run other people's code. */
export function readReport(value: unknown): Report {
  const report = (value ?? {}) as Record<string, unknown>;
  const texts = textsOf[report['type'] as Report['type']];
  if (!texts?.every((name) => typeof report[name] === 'string')) {
    throw new Error('A process reports something unknown.');
  }
  return report as Report;
}

const textsOf: { readonly [Type in Report['type']]: readonly string[] } = {
  create: ['channel'],
  attach: ['end'],
  linked: ['end'],
  ship: ['ticket', 'via'],
  hold: ['ticket'],
  drop: ['end'],
};

/** What the registry tells a holder. */
export type Notice = { type: 'dial'; end: string; address: string } | { type: 'gone'; end: string }; // the far end closed before a connection stood
