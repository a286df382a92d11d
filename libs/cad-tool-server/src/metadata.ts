/** Keeps clients from hiding the tools behind a search of their own. */
export const alwaysLoad = { 'anthropic/alwaysLoad': true };
