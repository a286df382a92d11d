/** The browser ended by a fault, or was ended, while it was to show a window. */
export class BrowserFailedError extends Error {
  constructor(program: string) {
    super(`${program} ended before it showed a window.`);
    this.name = 'BrowserFailedError';
  }
}
