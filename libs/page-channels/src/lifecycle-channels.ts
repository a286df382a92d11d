/** The page has loaded, scripts and all. */
export const pageLoadedChannel = 'qiv:page-loaded';

/** Asks a page to save what it holds, because the application is about to end. */
export const quiesceChannel = 'qiv:quiesce';
export interface QuiesceRequest {
  /** The id tells the replies to this attempt from late ones. */
  readonly attemptId: string;
}

/** The page has saved, or gave up on something (`forced`). */
export const quiescedChannel = 'qiv:quiesced';
export interface QuiescedReply {
  readonly attemptId: string;
  readonly forced: boolean;
}
