/** What a command failed of: its own request, the geometry library, or a stop that somebody asked for. */
export type OfflineErrorKind = 'bad_request' | 'internal_engine' | 'execute_interrupted';

/** The failure of one command. */
export class OfflineEngineError extends Error {
  readonly kind: OfflineErrorKind;

  constructor(message: string, kind: OfflineErrorKind, options?: ErrorOptions) {
    super(message, options);
    this.name = 'OfflineEngineError';
    this.kind = kind;
  }
}

export function badRequest(message: string): OfflineEngineError {
  return new OfflineEngineError(message, 'bad_request');
}
