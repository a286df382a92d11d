import { runtimeFailure } from '../runtime-issues.ts';

/** What an operation answers whose files changed while it read them. It is mostly tried again. */
export const mixedSources = runtimeFailure(
  'SOURCE_CHANGED',
  'The files of the model changed while it was built. Evaluate it again.',
);
