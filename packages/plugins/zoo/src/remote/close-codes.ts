import { KclAuthError, KclConnectionError, type KclError } from '../language/errors.ts';

/** What to tell for a close code of the engine's WebSocket, in place of the engine's own words. */
export type CloseErrors = Readonly<Record<number, string>>;

/** Why the engine closed the connection before it had accepted the session. */
export function errorOfClose(
  { code, reason }: Pick<CloseEvent, 'code' | 'reason'>,
  closeErrors: CloseErrors = {},
): KclError {
  const told = closeErrors[code];
  switch (code) {
    case 4401:
    case 4403:
      return new KclAuthError(
        told ?? (reason || 'The Zoo proxy refused the connection credentials.'),
        code - 4000,
      );
  }
  if (told !== undefined) return new KclConnectionError(told);
  switch (code) {
    case 1006:
      return KclConnectionError.apiUnavailable('The connection was closed unexpectedly.');
    case 1001:
    case 1011:
      return KclConnectionError.apiUnavailable(reason || 'The server is temporarily unavailable.');
    case 1002:
    case 1008:
      return new KclAuthError(reason || 'The Zoo API rejected the connection credentials.', 401);
    case 1000:
      return new KclAuthError('The Zoo API connection closed before authorization completed.', 401);
    default:
      return KclConnectionError.webSocketFailed(reason || `Connection closed with code ${code}.`);
  }
}
