import { z } from 'zod';
import type { RpcRefusal } from './invocation.ts';

/** Why a tool that works on the project refused a call. */
export const rpcClientErrorCode = {
  /** Something about the arguments, such as a path outside the project. */
  validationError: 'validationError',
  fileNotFound: 'fileNotFound',
  /** A saved record of the application that can't be read. Its bytes stay as they are. */
  invalidRecord: 'invalidRecord',
  ioError: 'ioError',
  /** Nobody offers the operation here. */
  unknown: 'unknown',
  resultTooLarge: 'resultTooLarge',
  unsupportedTextEncoding: 'unsupportedTextEncoding',
  invalidTextEncoding: 'invalidTextEncoding',
  ambiguousMatch: 'ambiguousMatch',
  contextNotFound: 'contextNotFound',
  /** The bytes that somebody reviewed aren't there any more. */
  editConflict: 'editConflict',
  skillNotFound: 'skillNotFound',
  /** A person has to agree first. */
  consentRequired: 'consentRequired',
} as const;

export type RpcClientErrorCode = keyof typeof rpcClientErrorCode;

/** For whoever gets refusals from another process. */
export const rpcClientErrorCodeSchema = z.enum(rpcClientErrorCode);

export function refusal(errorCode: RpcClientErrorCode, message: string): RpcRefusal {
  return { success: false, errorCode, message };
}
