/** What a step can't do with these bodies or sizes. The status at the head of the text is what callers read. */
export type Status = 'SM_ERR_INVALID_INPUT' | 'SM_ERR_NOT_SUPPORTED' | 'SM_ERR_NO_RESULT';

/** An algorithm that ended without a result, or with one that is plainly wrong. */
export const noResult = (what: string): Error => failure('SM_ERR_NO_RESULT', what);

export const invalidInput = (what: string): Error => failure('SM_ERR_INVALID_INPUT', what);

/** Always says what to do instead. */
export const notSupported = (what: string, instead: string): Error =>
  failure('SM_ERR_NOT_SUPPORTED', `${what}; ${instead}`);

function failure(status: Status, what: string): Error {
  return new Error(`${status}: ${what}`);
}
