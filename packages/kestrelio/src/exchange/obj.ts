/*
 * Writes the triangles of shapes as OBJ text, either returned or put into a file. Both public
 * functions check their options and build the text in a scope through `_obj`, which meshes the
 * shapes and writes points, normals and faces object by object. `exportObj` touches the path only
 * once the whole text exists, so a refused shape leaves no file behind.
 */
import { scope } from '../kernel/handles.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { _writeFile } from '../values/files.ts';
import { _generalText } from '../values/numbers.ts';
import { _cornerNormals } from './corner-normals.ts';
import type { FileFormat } from './file-format.ts';
import type { Writable } from './items.ts';
import { MESH_OPTIONS, type MeshFileOptions, _meshes } from './meshes.ts';

declareOptions<MeshFileOptions>('toObj', 1, MESH_OPTIONS);
declareOptions<MeshFileOptions>('exportObj', 2, MESH_OPTIONS);

/** The triangles of shapes as a Wavefront OBJ file, one object for each. */
export function toObj(shapes: Writable, options?: MeshFileOptions | null): string {
  _opts('toObj', options, arguments.length);
  return scope(() => _obj(shapes, options ?? {}, 'toObj'));
}

export function exportObj(shapes: Writable, path: string, options?: MeshFileOptions | null): void {
  _opts('exportObj', options, arguments.length);
  const text = scope(() => _obj(shapes, options ?? {}, 'exportObj'));
  _writeFile(path, text, 'exportObj');
}

export const objFormat: FileFormat = {
  writes: {
    extensions: ['.obj'],
    toContents: (shapes, options) => toObj(shapes, options),
    toPath: exportObj,
  },
};

export function _obj(shapes: unknown, options: MeshFileOptions, what: string): string {
  const lines = ['# kestrelio'];
  // OBJ counts from 1 and goes on counting through all objects, so these carry over from one mesh
  // to the next.
  let [firstPoint, firstNormal] = [1, 1];
  const write = (keyword: string, numbers: ArrayLike<number>, digits: number) => {
    for (let at = 0; at < numbers.length; at += 3) {
      const triple = [numbers[at]!, numbers[at + 1]!, numbers[at + 2]!];
      lines.push(`${keyword} ${triple.map((value) => _generalText(value, digits)).join(' ')}`);
    }
  };
  for (const [index, { item, mesh }] of _meshes(shapes, options, what).entries()) {
    const { vertices, triangles } = mesh;
    const [normals, normalOf] = _cornerNormals(mesh);
    lines.push(`o ${_plainName(item.name || `part_${index + 1}`)}`);
    write('v', vertices, 12);
    write('vn', normals, 6);
    // Mesh indices start at 0 in each mesh. After an object with four points and two normals,
    // corner 0 of the next is written as 5//3.
    const corner = (at: number) => `${firstPoint + triangles[at]!}//${firstNormal + normalOf[at]!}`;
    for (let at = 0; at < triangles.length; at += 3) {
      lines.push(`f ${corner(at)} ${corner(at + 1)} ${corner(at + 2)}`);
    }
    // Raised only after the faces are written, as `corner` reads both counters when it is called.
    firstPoint += vertices.length / 3;
    firstNormal += normals.length / 3;
  }
  return `${lines.join('\n')}\n`;
}

/** Names end with their line, so one that has several would be read as data. */
const _plainName = (name: string): string => name.replaceAll(/\p{Cc}/gu, ' ');
