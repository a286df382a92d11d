import type { FileFormat } from '../formats.ts';
import { fromDxf, importDxf } from './outlines.ts';

export const dxfFormat: FileFormat = {
  reads: { extensions: ['.dxf'], fromContents: fromDxf, fromPath: importDxf },
};
