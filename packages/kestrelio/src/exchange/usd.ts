/*
 * Writes shapes as USD text and reads exact bodies back from it. For writing, each shape becomes a
 * record with its body, name, colour and an optional mesh, and the kernel turns the records into
 * text. For reading, the root text and the layers reachable from it are gathered first, through a
 * callback that either looks up files or asks the caller; the kernel then composes them into
 * bodies. Layers that can't be had don't stop this: the reasons are kept with the layer that named
 * them and end up as warnings, or in the error if no body was found.
 */
import type { Rgb, UsdItem, UsdLayerRecord } from '@zorlen/nurbs-kernel';
import type { _Body } from '../topology/body.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { _warn } from '../kernel/warnings.ts';
import { Mesh } from '../meshes/mesh.ts';
import { _coloredMesh } from '../meshes/tessellation.ts';
import { type ShapeList, _list } from '../topology/shape-list.ts';
import { toRgb } from '../values/colours.ts';
import { _asBytes, _readFile, _writeFile } from '../values/files.ts';
import { _repr, _typeName } from '../values/text.ts';
import type { FileFormat } from './file-format.ts';
import { type Writable, _items, _withArticle } from './items.ts';
import { MESH_OPTIONS, type MeshFileOptions } from './meshes.ts';
import { _body } from './read-body.ts';
import { _extensionOf } from './save.ts';

export interface UsdOptions extends MeshFileOptions {
  /** Whether bodies get a mesh, which is what other programs show. That is the default. */
  mesh?: boolean;
}

export interface ReadUsdOptions {
  /** The stage's unit of length, where it tells none or a wrong one. */
  units?: 'mm' | 'cm' | 'm' | 'um' | 'inch';
  /**
   * Off unless asked for, unlike `check` and `placement`.
   */
  heal?: boolean;
  /** Whether faults of the bodies are looked for and told, which is the default. */
  check?: boolean;
  /** Whether bodies come where the stage places them, which is the default. */
  placement?: boolean;
  /** Whether a body that can't be read ends the whole, instead of being left out. */
  strict?: boolean;
}

export interface FromUsdOptions extends ReadUsdOptions {
  /**
   * Gives the layers that the stage refers to: the id and the contents of one, a text that tells why there is none, or
   * null.
   */
  resolve?: ReadLayer;
}

// The number is the position of the options among the arguments, counted from 0, and the name has
// to match the one that the function passes to `_opts`.
declareOptions<UsdOptions>('toUsd', 1, [...MESH_OPTIONS, 'mesh']);
declareOptions<UsdOptions>('exportUsd', 2, [...MESH_OPTIONS, 'mesh']);
const READ_OPTIONS = ['units', 'heal', 'check', 'placement', 'strict'] as const;
declareOptions<FromUsdOptions>('fromUsd', 1, [...READ_OPTIONS, 'resolve']);
// There is no `resolve` here, because importUsd finds layers in the file system itself.
declareOptions<ReadUsdOptions>('importUsd', 1, READ_OPTIONS);

/** Why files of these kinds aren't written. */
const BINARY: Readonly<Record<string, string>> = {
  '.usdc': 'its binary form can be made from the text with usdcat',
  '.usdz': 'a package can be made from the text with usdzip',
};

/** Bodies without a colour get these in turn. */
const _DEFAULT_COLORS: readonly string[] = [
  '#acc0d6',
  '#d6b88a',
  '#9cc2a0',
  '#c99a9a',
  '#b3a5cf',
  '#8fc1c4',
  '#d0c184',
  '#b0b5bb',
];

/**
 * The length of one unit in millimetres. The keys are also the check for valid names in `_stage`,
 * so they have to agree with the type of `units`.
 */
const MILLIMETRES = { mm: 1, cm: 10, m: 1000, um: 0.001, inch: 25.4 };

/** Shapes as the text of a USD stage: exact bodies for this library, meshes for other programs. */
export function toUsd(shapes: Writable, options?: UsdOptions | null): string {
  _opts('toUsd', options, arguments.length);
  return _usdText(shapes, options ?? {}, 'toUsd');
}

export function exportUsd(shapes: Writable, path: string, options?: UsdOptions | null): void {
  _opts('exportUsd', options, arguments.length);
  const extension = _extensionOf(path);
  // Looked up before any text is made, so a refused path costs no meshing and leaves no file
  // behind.
  const reason = BINARY[extension];
  if (reason) {
    throw new RangeError(`exportUsd writes text USD (.usda, .usd), not ${extension}: ${reason}`);
  }
  _writeFile(path, _usdText(shapes, options ?? {}, 'exportUsd'), 'exportUsd');
}

/** The exact bodies in the text of a USD stage: one shape, or a list of several. */
export function fromUsd(
  contents: unknown,
  options?: FromUsdOptions | null,
): _Body | ShapeList<_Body> {
  _opts('fromUsd', options, arguments.length);
  // Without a resolver each layer that the stage names counts as missing, and the bodies of the
  // root are still read.
  const read = options?.resolve ?? (() => null);
  return _stage('stage', _text(contents), read, options ?? {}, 'fromUsd');
}

/** The exact bodies in a USD file, with the layers that it names. */
export function importUsd(path: string, options?: ReadUsdOptions | null): _Body | ShapeList<_Body> {
  _opts('importUsd', options, arguments.length);
  // The root is read outside the try below: a root that can't be read is an error, while a named
  // layer that can't be read is only noted as missing.
  const root = _text(_readFile(path, 'importUsd'), 'importUsd');
  const read: ReadLayer = (asset, from) => {
    // Web addresses and files inside a package, written as "a.usdz[b.usda]", have no path of their
    // own on disk.
    if (asset.includes('://') || asset.includes('[')) return 'it is not a file path';
    const target = _joined(from, asset);
    try {
      // The joined path serves as the id, so a file that is named from several folders is still
      // read as one layer.
      return [target, _readFile(target, 'importUsd')];
    } catch {
      return `there is no file ${target}`;
    }
  };
  return _stage(path, root, read, options ?? {}, 'importUsd');
}

/**
 * The binary extensions are listed too, so that such paths get here and are refused with a message
 * about USD.
 */
export const usdFormat: FileFormat = {
  writes: {
    extensions: ['.usda', '.usd', '.usdc', '.usdz'],
    toContents(shapes, options, extension) {
      if (!(extension in BINARY)) return toUsd(shapes, options);
      throw new RangeError(`toFile writes text USD (.usda, .usd), not ${extension}`);
    },
    toPath: exportUsd,
  },
  reads: {
    extensions: ['.usda'],
    rareExtensions: ['.usd', '.usdc', '.usdz'],
    fromContents: (contents) => fromUsd(contents),
    fromPath: (path) => importUsd(path),
  },
};

const _usdText = (shapes: unknown, options: UsdOptions, what: string): string =>
  scope(() => {
    // The records refer to bodies held by the kernel, so they are made and used within the same
    // scope.
    const items = _usdItems(shapes, options, what);
    return kernelCall(what, () => ext.usd_text(items));
  });

export function _usdItems(
  shapes: unknown,
  { mesh: isShown = true, tolerance = null, angle = 15, maxEdge = null }: UsdOptions,
  what: string,
): UsdItem[] {
  return _items(shapes, false, what).map((item, at): UsdItem => {
    // The turn goes by the place among all items, coloured ones included: after one red shape, a
    // shape without a colour gets the second default. The ninth item starts again at the first.
    const told = item.color ?? _DEFAULT_COLORS[at % _DEFAULT_COLORS.length]!;
    const color = toRgb(told as Parameters<typeof toRgb>[0]) as Rgb;
    if (item instanceof Mesh) {
      const name = item.name || 'mesh';
      // A mesh is written even with `mesh: false`, since it has nothing else to write. Its `body`
      // is null, so reading the text back gives no shape for it.
      return { body: null, name, color, mesh: _meshArrays(item), triangleColors: null };
    }
    const { _brep: body } = item;
    // The faces have to come first, as counts[0] decides below whether there is anything to mesh.
    const counts = [k.brep_face_count(body), k.brep_edge_count(body), k.brep_vertex_count(body)];
    if (counts.every((count) => count === 0)) {
      const name = item.name ? ` ${_repr(item.name)}` : '';
      throw new RangeError(
        `${what}: the ${_typeName(item)}${name} is empty: it has no faces, edges or points to write (a Boolean that left nothing?)`,
      );
    }
    const name = item.name || 'body';
    // A body of edges or points alone is valid, but has no faces to make triangles from.
    if (!isShown || counts[0] === 0) {
      return { body, name, color, mesh: null, triangleColors: null };
    }
    const [mesh, faceColors] = _coloredMesh(item, tolerance, angle, maxEdge);
    // NaN marks triangles whose face has no colour of its own. The list is flat, so index % 3
    // picks the matching channel of the body's colour: index 7 takes green. It stays null if no
    // face is coloured.
    const triangleColors =
      faceColors?.map((part, index) => (Number.isNaN(part) ? color[index % 3]! : part)) ?? null;
    return { body, name, color, mesh: _meshArrays(mesh), triangleColors };
  });
}

const _meshArrays = ({ vertices, triangles, normals }: Mesh) =>
  [vertices, triangles, normals] as const;

export function _text(contents: unknown, what = 'fromUsd'): string {
  if (typeof contents === 'string') return contents;
  const bytes = _asBytes(contents);
  // Bytes that aren't valid UTF-8 become replacement characters instead of throwing, so the start
  // of a binary file can still be recognised. A byte order mark is dropped.
  if (bytes) return new TextDecoder().decode(bytes);
  throw new TypeError(
    `${what} takes the file's contents: a text or bytes (a Uint8Array or an ArrayBuffer), not ${_withArticle(_typeName(contents))}`,
  );
}

/** Reads a layer that another one names. */
export type ReadLayer = (
  asset: string,
  from: string,
) => readonly [id: string, contents: unknown] | string | null;

/** All layers of a stage, the root first. */
export function _layers(rootId: string, rootText: string, read: ReadLayer): UsdLayerRecord[] {
  const layers = new Map<string, UsdLayerRecord>();
  // Layers that are found but not yet read. The last one found is read next, and the root comes
  // first in the result because it is the only one here at the start.
  const pending: (readonly [id: string, text: string])[] = [[rootId, rootText]];
  for (let next = pending.pop(); next; next = pending.pop()) {
    const [id, text] = next;
    // Two layers can name the same third one before it is read, which puts it here twice.
    if (layers.has(id)) continue;
    const links: Record<string, string> = {};
    const missing: Record<string, string> = {};
    // Entered before its assets are looked at, so that a layer that names itself is found as known
    // and the loop ends. The two records are filled in afterwards.
    layers.set(id, { id, text, links, missing });
    for (const asset of kernelCall('fromUsd', () => ext.usd_assets(text))) {
      const found = read(asset, id);
      if (found === null || typeof found === 'string') {
        missing[asset] = found ?? 'it was not given';
        continue;
      }
      const [target, contents] = found;
      // A layer that is known already needs just the link below; its contents aren't looked at
      // again.
      if (!layers.has(target)) {
        const layer = _text(contents);
        if (!layer.startsWith('#usda')) {
          const isBinary = /^(?:PXR-USDC|PK)/.test(layer);
          // Binary USD starts with "PXR-USDC", and packages are zip archives, which start with
          // "PK".
          missing[asset] = isBinary
            ? 'it is binary USD, which is not read'
            : 'it is not a .usda text';
          continue;
        }
        pending.push([target, layer]);
      }
      // Keyed by the path as written in this layer, since the same words can mean another file in
      // another folder.
      links[asset] = target;
    }
  }
  return [...layers.values()];
}

/** The path of a layer that another one names. */
export function _joined(from: string, asset: string): string {
  // All up to the last slash or backslash, or nothing for a bare file name: "scene/root.usda"
  // gives "scene/".
  const folder = /^.*[/\\]/.exec(from)?.[0] ?? '';
  const parts: string[] = [];
  for (const [at, part] of (asset.startsWith('/') ? asset : folder + asset)
    .split(/[/\\]/)
    .entries()) {
    // An empty first part is kept because it stands for the leading slash: "/t//b.usda" splits
    // into "", "t", "", "b.usda" and loses only the second empty part.
    if (part === '.' || (part === '' && at > 0)) continue;
    const last = parts.at(-1);
    // A step up cancels the folder before it. It is kept where there is none, after another step
    // up and right after the leading slash, so "../../b.usda" stays whole.
    if (part === '..' && last !== undefined && last !== '..' && last !== '') parts.pop();
    else parts.push(part);
  }
  return parts.join('/');
}

export function _stage(
  rootId: string,
  rootText: string,
  read: ReadLayer,
  { units, heal = false, check = true, placement = true, strict = false }: ReadUsdOptions,
  what: string,
): _Body | ShapeList<_Body> {
  // hasOwn also turns down inherited names such as "toString", which a plain lookup would find.
  if (units !== undefined && !Object.hasOwn(MILLIMETRES, units)) {
    throw new RangeError(`unknown unit '${units}'; use mm, cm, m, um or inch`);
  }
  // Zero tells the kernel that no unit was given.
  const millimetres = units === undefined ? 0 : MILLIMETRES[units];
  return scope(() => {
    const layers = _layers(rootId, rootText, read);
    const { bodies, skipped, warnings, unresolved } = kernelCall(what, () =>
      ext.usd_stage(layers, heal, check, placement, millimetres, !strict),
    );
    // Bodies that were there but couldn't be read are a modelling error with the reasons.
    // Otherwise the file simply has none, and the notes on missing layers are added because the
    // bodies may be in those.
    if (bodies.length === 0) {
      if (skipped.length > 0) {
        throw new ModelingError(`${what}: no body of the file can be read: ${skipped.join('; ')}`);
      }
      const notes = unresolved.map((note) => `; ${note}`).join('');
      throw new RangeError(`the USD file holds no BrepArray prims (bodies)${notes}`);
    }
    // Reached only if at least one body was read, so nothing is both warned of and thrown.
    for (const note of skipped) _warn(`${what}: ${note}; it is left out`);
    for (const note of [...warnings, ...unresolved]) _warn(`${what}: ${note}`);
    const shapes = bodies.map(([brep, name, color]) => _body(brep, name || null, color, what));
    // A single body comes bare and several come as a list; callers have to expect both.
    return shapes.length === 1 ? shapes[0]! : _list(shapes);
  });
}
