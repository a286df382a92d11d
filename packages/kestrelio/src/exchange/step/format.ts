/*
 * Ties the STEP reader and writer to their file extensions as one `FileFormat`, for contents in
 * memory as well as for paths.
 */
import type { FileFormat } from '../file-format.ts';
import { fromStep, importStep } from './file-reader.ts';
import { exportStep, toStep } from './file-writer.ts';

export const stepFormat: FileFormat = {
  writes: {
    extensions: ['.step', '.stp'],
    toContents: (shapes, options) => toStep(shapes, options),
    toPath: exportStep,
  },
  reads: {
    extensions: ['.step', '.stp'],
    rareExtensions: ['.p21'],
    fromContents: fromStep,
    fromPath: importStep,
  },
};
