/** Where a failure lies: its first byte, the byte after its last, and the id of the module. */
export type SourceRange = readonly [start: number, end: number, moduleId: number];

/**
 * An empty range, for failures without a known place. It is also the default when a subclass
 * passes on an undefined range.
 */
export const nowhere: SourceRange = [0, 0, 0];

/** A failure of the language library, of an engine or of what stands between them. */
export class KclError extends Error {
  readonly kind: string;
  /** The message without the kind. */
  readonly msg: string;
  readonly sourceRange: SourceRange;

  constructor(kind: string, msg: string, sourceRange = nowhere, options?: ErrorOptions) {
    // The kind leads the message: `export` with `no solids` reads `export: no solids`. Code that
    // shows only the words takes msg instead.
    super(`${kind}: ${msg}`, options);
    // new.target is the class that was called with new, so subclasses get their own name without
    // setting it.
    this.name = new.target.name;
    this.kind = kind;
    this.msg = msg;
    this.sourceRange = sourceRange;
  }

  static simple(kind: string, msg: string): KclError {
    return new KclError(kind, msg);
  }
}

export class KclAuthError extends KclError {
  readonly statusCode: number | undefined;

  constructor(msg: string, statusCode?: number, sourceRange?: SourceRange) {
    super('auth', msg, sourceRange);
    this.statusCode = statusCode;
  }
}

export class KclExportError extends KclError {
  /** The format that failed. */
  readonly exportType: string | undefined;

  constructor(msg: string, exportType?: string, sourceRange?: SourceRange) {
    super('export', msg, sourceRange);
    this.exportType = exportType;
  }
}

export class KclConnectionError extends KclError {
  readonly statusCode: number | undefined;
  readonly isApiUnavailable: boolean;

  /**
   * Takes no source range, so the error always carries nowhere: a lost connection belongs to no
   * line of the program.
   */
  constructor(
    msg: string,
    {
      statusCode,
      isApiUnavailable = false,
    }: { statusCode?: number; isApiUnavailable?: boolean } = {},
  ) {
    super('connection', msg);
    this.statusCode = statusCode;
    this.isApiUnavailable = isApiUnavailable;
  }

  /**
   * The 503 is set here, not read from a response.
   */
  static apiUnavailable(details?: string): KclConnectionError {
    const message =
      'The Zoo CAD API is currently unavailable. This could be due to network issues or the service being temporarily down.';
    return new KclConnectionError(details ? `${message} Details: ${details}` : message, {
      isApiUnavailable: true,
      statusCode: 503,
    });
  }

  /**
   * Leaves the status code undefined, as no HTTP status is at hand, but marks the API as
   * unavailable just like apiUnavailable does.
   */
  static webSocketFailed(details?: string): KclConnectionError {
    const message = 'Failed to establish a connection to the Zoo CAD API.';
    return new KclConnectionError(details ? `${message} ${details}` : message, {
      isApiUnavailable: true,
    });
  }
}
