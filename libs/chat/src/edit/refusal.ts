import type { RpcClientErrorCode } from '../contract/index.ts';

/** Why an edit can't be made. Nothing has been written then. */
export interface EditRefusal {
  readonly ok: false;
  readonly errorCode: RpcClientErrorCode;
  readonly message: string;
}

export function refuse(errorCode: RpcClientErrorCode, message: string): EditRefusal {
  return { ok: false, errorCode, message };
}
