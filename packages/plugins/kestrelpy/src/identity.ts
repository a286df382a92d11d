/**
 * The id that the plugin, its worker record and its scenes share.
 */
export const kernelId = 'kestrelpy';
