import { asBuffer, getOwn } from '@zorlen/core';
import type { ExportFile } from '../contracts/results.ts';

const mimeTypes: Readonly<Record<string, string>> = {
  // Models
  '3mf': 'model/3mf',
  amf: 'application/x-amf',
  dae: 'model/vnd.collada+xml',
  glb: 'model/gltf-binary',
  gltf: 'model/gltf+json',
  iges: 'model/iges',
  igs: 'model/iges',
  mtl: 'model/mtl',
  obj: 'model/obj',
  ply: 'model/ply',
  step: 'model/step',
  stl: 'model/stl',
  stp: 'model/step',
  usdz: 'model/vnd.usdz+zip',
  vdb: 'application/vnd.openvdb',
  x3d: 'model/x3d+xml',
  // Print programs
  gcode: 'text/x-gcode',
  'gcode.3mf': 'model/3mf',
  // Drawings and pictures
  avif: 'image/avif',
  dxf: 'image/vnd.dxf',
  gif: 'image/gif',
  jpeg: 'image/jpeg',
  jpg: 'image/jpeg',
  ktx2: 'image/ktx2',
  pdf: 'application/pdf',
  png: 'image/png',
  svg: 'image/svg+xml',
  tif: 'image/tiff',
  tiff: 'image/tiff',
  webp: 'image/webp',
  // Data
  csv: 'text/csv',
  json: 'application/json',
  txt: 'text/plain',
  zip: 'application/zip',
};

/** The media type of a file extension, which has no leading dot. Formats without a type of their own are bytes. */
export function lookupMimeType(extension: string): string {
  return getOwn(mimeTypes, extension.toLowerCase()) ?? 'application/octet-stream';
}

export function createExportFile(extension: string, name: string, bytes: Uint8Array): ExportFile {
  return { name, bytes: asBuffer(bytes), mimeType: lookupMimeType(extension) };
}

/** What an export answers has at least one file. For kernels that collect their files one by one. */
export function nonemptyExportFiles(
  files: readonly ExportFile[],
): readonly [ExportFile, ...ExportFile[]] {
  if (files.length === 0) throw new Error('The export has no files.');
  return files as readonly [ExportFile, ...ExportFile[]];
}
