import { scope } from '../kernel/handles.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { _readFile, _writeFile } from '../values/files.ts';
import type { FileFormat } from './file-format.ts';
import type { Writable } from './items.ts';
import {
  type NativeOptions,
  _fromSmb,
  _smb,
  _smp,
  fromSmb,
  fromSmp,
  toSmb,
  toSmp,
} from './native.ts';

declareOptions<NativeOptions>('save', 2, ['ascii']);

/** Writes exact shapes: several with their names and colours into an .smp file, one body into any other. */
export function save(shapes: Writable, path: string, options?: NativeOptions | null): void {
  _opts('save', options, arguments.length);
  const write = _extensionOf(path) === '.smp' ? _smp : _smb;
  _writeFile(
    path,
    scope(() => write(shapes, options?.ascii ?? true, 'save')),
    'save',
  );
}

/** The extension of a file's name, with its dot and in lower case. */
export function _extensionOf(path: string): string {
  return /[^/\\](\.[^./\\]*)$/.exec(path)?.[1]?.toLowerCase() ?? '';
}

export const smbFormat: FileFormat = {
  writes: {
    extensions: ['.smb'],
    toContents: (shapes, options) => toSmb(shapes, options),
    toPath: save,
  },
  reads: {
    extensions: ['.smb'],
    fromContents: fromSmb,
    fromPath: (path) => _fromSmb(_readFile(path, 'load'), 'load'),
  },
};

export const smpFormat: FileFormat = {
  writes: {
    extensions: ['.smp'],
    toContents: (shapes, options) => toSmp(shapes, options),
    toPath: save,
  },
  reads: {
    extensions: ['.smp'],
    fromContents: fromSmp,
    fromPath: (path) => fromSmp(_readFile(path, 'load')),
  },
};
