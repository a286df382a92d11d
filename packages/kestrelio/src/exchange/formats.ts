import { brepFormat } from './brep.ts';
import { dxfFormat } from './dxf/format.ts';
import { glbFormat, gltfFormat } from './gltf.ts';
import { igesFormat } from './iges/file-reader.ts';
import { objFormat } from './obj.ts';
import { smbFormat, smpFormat } from './save.ts';
import { stepFormat } from './step/format.ts';
import { stlFormat } from './stl.ts';
import { svgFormat } from './svg.ts';
import { usdFormat } from './usd.ts';
import type { FileFormat } from './file-format.ts';

/** Enter a new format here, and `exportFile`, `toFile`, `fromFile` and `load` know it. Messages list them in this order. */
export const fileFormats: readonly FileFormat[] = [
  stepFormat,
  igesFormat,
  stlFormat,
  glbFormat,
  gltfFormat,
  objFormat,
  smbFormat,
  smpFormat,
  dxfFormat,
  svgFormat,
  usdFormat,
  brepFormat,
];
