/** A person closed the window while it opened. */
export class WindowClosedError extends Error {
  constructor() {
    super('The window was closed while it opened.');
    this.name = 'WindowClosedError';
  }
}
