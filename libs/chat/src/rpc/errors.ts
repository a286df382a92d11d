/*
 * Turns whatever was thrown into a refusal with a code that the RPC contract knows and the message
 * of the error. The dispatcher calls it for errors of calls that were not aborted.
 */
import { codeOf, getOwn, messageOf, VirtualPathError } from '@zorlen/core';
import { rpcClientErrorCode, type RpcClientErrorCode, type RpcRefusal } from '../contract/index.ts';
import { refusal } from '../contract/refusals.ts';

/** What the codes of file systems mean to a model. */
const errnoToRpcCode: Readonly<Record<string, RpcClientErrorCode>> = {
  ENOENT: 'fileNotFound',
  ENOTDIR: 'fileNotFound',
  EISDIR: 'validationError',
  EINVAL: 'validationError',
  EACCES: 'validationError',
  EROFS: 'validationError',
  ETIMEDOUT: 'validationError', // a pattern took too long
  EFBIG: 'resultTooLarge',
  RESULT_TOO_LARGE: 'resultTooLarge', // of a picture
  CONSENT_REQUIRED: 'consentRequired',
  INVALID_TEXT_ENCODING: 'invalidTextEncoding',
  INVALID_RECORD: 'invalidRecord',
};

export function getErrorCode(error: unknown): RpcClientErrorCode {
  if (error instanceof VirtualPathError) return 'validationError';
  if (!(error instanceof Error)) return 'unknown';
  const code = codeOf(error) ?? '';
  // A code of the contract itself passes unchanged before the table is asked. An Error with
  // another code, or with none, ends as 'ioError'; 'unknown' is left for thrown values that are no
  // Error.
  return getOwn(rpcClientErrorCode, code) ?? getOwn(errnoToRpcCode, code) ?? 'ioError';
}

export function toRpcError(error: unknown): RpcRefusal {
  return refusal(getErrorCode(error), messageOf(error));
}
