const PATIENCE_MILLISECONDS = 4000; // a project may have no model, or one that takes long

const { promise, resolve } = Promise.withResolvers<void>();

/** Is called with every picture that a model gives. */
export const noteFirstPicture = resolve;

/** Settles when the page has something to show. What can wait begins then, so that the window opens no slower. */
export async function firstPicture(): Promise<void> {
  setTimeout(resolve, PATIENCE_MILLISECONDS);
  await promise;
  await new Promise((drawn) => {
    // Safari's engine doesn't tell when it is idle.
    if ('requestIdleCallback' in globalThis) requestIdleCallback(drawn, { timeout: 1000 });
    else setTimeout(drawn, 200);
  });
}
