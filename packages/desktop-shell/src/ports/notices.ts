/** What a process, worker thread or page tells the registry about the port ends that it holds. */
export type Report =
  | { type: 'create'; channel: string }
  | { type: 'attach'; end: string } // its first use
  | { type: 'linked'; end: string } // the connection stands; from here on it tells the rest itself
  | { type: 'ship'; ticket: string; via: string } // it left in a message on another port
  | { type: 'hold'; ticket: string } // it came in a message
  | { type: 'drop'; end: string }; // it is closed

/** What the registry tells a holder. */
export type Notice = { type: 'dial'; end: string; address: string } | { type: 'gone'; end: string }; // the far end closed before a connection stood
