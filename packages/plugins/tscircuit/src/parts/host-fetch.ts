/** The fetch of the process, whatever stands in its place while a circuit is built. */
export const { fetch: hostFetch } = globalThis;
