/** The library that models are written with. */
export type ReplicadLibrary = typeof import('replicad');
