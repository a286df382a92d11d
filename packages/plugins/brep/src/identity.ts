/**
 * Goes into the `sourceRefs` of each part's topology.
 */
export const kernelId = 'brep';
