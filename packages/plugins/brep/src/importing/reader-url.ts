import { builtInOcctBuild } from '@zorlen/opencascade';
import type { BrepFormat } from '../formats.ts';
import { occtWasmUrl } from './load-occt-backend.ts';

/** The build of OpenCascade that reads a format. Compiling it takes longer than reading most files. */
export const readerUrlOf = (format: BrepFormat): string =>
  format === 'iges' ? occtWasmUrl : builtInOcctBuild('single').wasmUrl;
