/** What helps whoever opens a link of an earlier run, or one that was opened before. */
export const WAY_ON = 'Start Qiv again: it goes on, and opens its window or gives you a new link.';
