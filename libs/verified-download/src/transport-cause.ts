const transportCodes: ReadonlySet<string> = new Set([
  'EAI_AGAIN',
  'ECONNABORTED',
  'ECONNREFUSED',
  'ECONNRESET',
  'EHOSTUNREACH',
  'ENETDOWN',
  'ENETUNREACH',
  'ENOTFOUND',
  'EPIPE',
  'EPROTO',
  'ETIMEDOUT',
  'CERT_HAS_EXPIRED',
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'ERR_TLS_CERT_ALTNAME_INVALID',
  'SELF_SIGNED_CERT_IN_CHAIN',
  'UNABLE_TO_GET_ISSUER_CERT_LOCALLY',
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
  'UND_ERR_BODY_TIMEOUT',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_HEADERS_TIMEOUT',
  'UND_ERR_SOCKET',
]);

const MOST_ERRORS = 16; // those of all addresses of a host, at most

/** What the network has said, out of errors that hide it in their causes. */
export function transportCause(error: unknown, attempt: number, attempts: number): Error {
  const queue = [error];
  const seen = new Set<unknown>();
  const codes = new Set<string>();
  while (queue.length > 0 && seen.size < MOST_ERRORS) {
    const found = queue.shift();
    if (typeof found !== 'object' || found === null || seen.has(found)) continue;
    seen.add(found);
    const code = ownValue(found, 'code');
    if (typeof code === 'string' && transportCodes.has(code)) codes.add(code);
    const errors = ownValue(found, 'errors');
    const causes = [ownValue(found, 'cause'), ...(Array.isArray(errors) ? errors : [])];
    queue.push(...causes.slice(0, MOST_ERRORS - queue.length));
  }
  const names = codes.size > 0 ? [...codes].join(', ') : 'unknown';
  return new Error(`Transport attempt ${attempt}/${attempts}; codes: ${names}`, { cause: error });
}

/** Runs no getter: these errors may come from anywhere. */
function ownValue(object: object, key: string): unknown {
  return Object.getOwnPropertyDescriptor(object, key)?.value;
}
