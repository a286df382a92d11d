import { z } from 'zod';

export const targetFile = z
  .string()
  .min(1)
  .describe('The file, as a path from the project folder, such as "parts/bracket.kcl".');

/** A folder, or the project folder itself when absent. */
export const folder = z
  .string()
  .optional()
  .describe('The folder, as a path from the project folder. Without it, the whole project.');
