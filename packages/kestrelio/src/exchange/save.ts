import { scope } from '../kernel/handles.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import type { ShapeList } from '../topology/shape-list.ts';
import type { Shape } from '../topology/shape.ts';
import { _readFile, _writeFile } from '../values/files.ts';
import type { Writable } from './items.ts';
import { type NativeOptions, _fromSmb, _smb, _smp, fromSmp } from './native.ts';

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

/** Reads what `save` wrote. */
export function load(path: string): Shape | ShapeList<Shape> {
  const bytes = _readFile(path, 'load');
  return _extensionOf(path) === '.smp' ? fromSmp(bytes) : _fromSmb(bytes, 'load');
}

/** Of a file's name, with its dot and in lower case. */
export function _extensionOf(path: string): string {
  return /[^/\\](\.[^./\\]*)$/.exec(path)?.[1]?.toLowerCase() ?? '';
}
