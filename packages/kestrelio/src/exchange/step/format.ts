import type { FileFormat } from '../formats.ts';
import { exportStep, toStep } from './file-writer.ts';

export const stepFormat: FileFormat = {
  writes: {
    extensions: ['.step', '.stp'],
    toContents: (shapes, options) => toStep(shapes, options),
    toPath: exportStep,
  },
};
