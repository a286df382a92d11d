const PATIENCE_MILLISECONDS = 1500; // a project may have no model

const { promise, resolve } = Promise.withResolvers<void>();

/** Is called whenever a model's files have been read. */
export const noteModelRead = resolve;

/**
 * Settles once the page's first model has been read. The services that read it do much else for a project, and begin with
 * that afterwards, so that the model's picture comes no later.
 */
export function modelRead(): Promise<void> {
  setTimeout(resolve, PATIENCE_MILLISECONDS);
  return promise;
}
