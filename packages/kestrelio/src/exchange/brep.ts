/*
 * Writes exact bodies as BREP text and reads them back, from memory or from a path. The public
 * functions check their options and pass their own name along, so that messages tell which one was
 * called. Writing goes through `write`, which has `_breps` refuse unsuitable shapes before the
 * kernel makes the text; reading goes through `_read`. `brepFormat` offers the same functions by
 * file extension.
 */
import type { BrepId } from '@zorlen/nurbs-kernel';
import type { _Body } from '../topology/body.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { _warn } from '../kernel/warnings.ts';
import { Mesh } from '../meshes/mesh.ts';
import { type ShapeList, _list } from '../topology/shape-list.ts';
import { _readFile, _writeFile } from '../values/files.ts';
import { _repr, _typeName } from '../values/text.ts';
import type { FileFormat } from './file-format.ts';
import { type Writable, _items } from './items.ts';
import { _bytes } from './native.ts';
import { _body } from './read-body.ts';

/**
 * Options left out get their defaults in `_read`: no healing, checking on, not strict.
 */
export interface ReadBrepOptions {
  /** Whether faults of the bodies are repaired. */
  heal?: boolean;
  /** Whether faults are looked for and told, which is the default. */
  check?: boolean;
  /** Whether a part of the file that can't be read ends the whole, instead of being left out. */
  strict?: boolean;
}
declareOptions<ReadBrepOptions>('fromBrep', 1, ['heal', 'check', 'strict']);
declareOptions<ReadBrepOptions>('importBrep', 1, ['heal', 'check', 'strict']);

/** Exact bodies as the text that OpenCascade and the programs that are built on it read. */
export function toBrep(shapes: Writable): string {
  return write(shapes, 'toBrep');
}

export function exportBrep(shapes: Writable, path: string): void {
  // The text is complete before the file is touched, so shapes that are refused leave an existing
  // file as it was.
  _writeFile(path, write(shapes, 'exportBrep'), 'exportBrep');
}

/** The bodies of such a text: one shape, or a list of several. */
export function fromBrep(
  contents: unknown,
  options?: ReadBrepOptions | null,
): _Body | ShapeList<_Body> {
  // `arguments.length` also counts arguments beyond the declared ones, which the parameters would
  // hide.
  _opts('fromBrep', options, arguments.length);
  return _read(_bytes(contents, 'fromBrep'), options ?? {}, 'fromBrep');
}

export function importBrep(
  path: string,
  options?: ReadBrepOptions | null,
): _Body | ShapeList<_Body> {
  _opts('importBrep', options, arguments.length);
  return _read(_readFile(path, 'importBrep'), options ?? {}, 'importBrep');
}

export const brepFormat: FileFormat = {
  writes: {
    extensions: ['.brep'],
    toContents(shapes, options) {
      // `toBrep` has no parameter for options, so without this check they would be dropped in
      // silence.
      _opts('toBrep', options);
      return toBrep(shapes);
    },
    toPath(shapes, path, options) {
      _opts('exportBrep', options);
      exportBrep(shapes, path);
    },
  },
  reads: { extensions: ['.brep'], fromContents: fromBrep, fromPath: importBrep },
};

const write = (shapes: unknown, what: string): string =>
  scope(() => {
    const breps = _breps(shapes, what);
    return kernelCall(what, () => ext.occt_text(breps));
  });

/** The bodies to write. */
export function _breps(shapes: unknown, what: string): BrepId[] {
  // Meshes are refused first, because the face count needs the kernel body of an exact shape.
  const breps = _items(shapes, false, what).map((item) => {
    if (item instanceof Mesh) {
      throw new TypeError(
        `${what}: a .brep file holds exact bodies, not a Mesh: write meshes with exportStl, exportObj or exportGlb`,
      );
    }
    if (k.brep_face_count(item._brep) === 0) {
      const name = item.name ? ` ${_repr(item.name)}` : '';
      throw new RangeError(
        `${what}: the ${_typeName(item)}${name} has no faces to write (a Boolean that left nothing?)`,
      );
    }
    // The id still belongs to its item: callers may read from it but must not delete it.
    return item._brep;
  });
  // An empty list passes the checks above, as there is no item to fail them.
  if (breps.length === 0) throw new RangeError(`${what}: nothing to write`);
  return breps;
}

export function _read(
  contents: Uint8Array,
  { heal = false, check = true, strict = false }: ReadBrepOptions,
  what: string,
): _Body | ShapeList<_Body> {
  return scope(() => {
    // `skipped` tells what could not be read, `warnings` what was noticed besides.
    const { bodies, skipped, warnings } = kernelCall(what, () =>
      ext.occt_read(contents, heal, check),
    );
    if (strict && skipped.length > 0) {
      // The bodies are still bare ids that no shape owns, so they are deleted by hand before the
      // throw. The error names the first skipped part, even if there are several.
      for (const brep of bodies) ext.delete_brep(brep);
      throw new ModelingError(`${what}: ${skipped[0]}`);
    }
    for (const note of skipped) _warn(`${what}: ${note}; left out (strict: true throws)`);
    for (const note of warnings) _warn(`${what}: ${note}`);
    const shapes = bodies.map((brep) => _body(brep, null, null, what));
    // One body comes back as itself, two or more as a list, so callers who don't know the file
    // must expect both.
    return shapes.length === 1 ? shapes[0]! : _list(shapes);
  });
}
