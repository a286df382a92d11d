import { CodedError } from '@zorlen/core';

/** What a printer sent, or a program for it, that can't be used. Without a message, the code is all there is. */
export class BambuProtocolError extends CodedError {
  constructor(code: string, message: string = code, options?: ErrorOptions) {
    super(code, message, options);
  }
}
