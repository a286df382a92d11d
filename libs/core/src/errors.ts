/** An error that callers tell apart by `code`; the message is for people. */
export class CodedError extends Error {
  readonly code: string;

  constructor(code: string, message: string, options?: ErrorOptions) {
    super(message, options);
    this.name = new.target.name;
    this.code = code;
  }
}

/** The text code of anything thrown, or nothing. Node.js, our own errors and peers' records all carry one. */
export function codeOf(error: unknown): string | undefined {
  if (typeof error !== 'object' || error === null) return undefined;
  const code = (error as { code?: unknown }).code;
  return typeof code === 'string' ? code : undefined;
}

/** Whether a failure says that nothing is at the path. */
export function isNotFoundError(error: unknown): boolean {
  const code = codeOf(error);
  return code === 'ENOENT' || code === 'ENOTDIR';
}

/** The text that tells a person what was thrown, also when it was no error. Never throws itself. */
export function messageOf(error: unknown): string {
  try {
    const hasMessage = typeof error === 'object' && error !== null && 'message' in error;
    return String((hasMessage && error.message) || error); // without a message, at least the error's name
  } catch {
    return 'Something without a text was thrown.'; // such as a record without a prototype
  }
}

/** Tells that no answer came, and from where. `fetch` only says that it failed. */
export function unreachableError(url: string | URL, error: unknown): Error {
  const { cause = error } = error as Error;
  // A server with several addresses fails with an error for each, and none for all.
  const reason: unknown = cause instanceof AggregateError ? cause.errors[0] : cause;
  // What the system says, as "getaddrinfo ENOTFOUND", only repeats it. An outdated certificate is worth telling.
  const isSystems = Object.hasOwn(Object(reason), 'syscall');
  const detail = isSystems ? '.' : `: ${messageOf(reason)}`;
  return new Error(`${new URL(url).host} can’t be reached${detail}`, { cause: error });
}

/** Names anything thrown without its message, which may quote the model or a path. */
export function stableErrorCode(thrown: unknown): string {
  if (typeof thrown !== 'object' || thrown === null) return 'UNKNOWN';
  const { code, name } = thrown as { code?: unknown; name?: unknown };
  if (typeof code === 'string' && /^[A-Z][A-Z0-9_]{0,63}$/.test(code)) return code;
  if (typeof name === 'string' && /^[A-Za-z][A-Za-z0-9_]{0,63}$/.test(name)) return name;
  return 'UNKNOWN';
}
