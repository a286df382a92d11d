/** Changes whenever a body's mesh gets other bytes than before. */
export const version = '0.4.4';
