import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { escapeSvgAttribute, writeGlb } from '@zorlen/gltf';
import { _shapeNodes, _zUp } from '../exchange/gltf.ts';
import { type Writable, _items } from '../exchange/items.ts';
import { _base64, _summary } from '../exchange/summary.ts';
import { scope } from '../kernel/handles.ts';
import { _opts, _withOptions, declareOptions } from '../kernel/options.ts';
import { _readFile } from '../values/files.ts';
import type { PointLike } from '../values/vector.ts';
import { _vec3 } from './options.ts';
import { _zlib } from './png.ts';

export interface PageMeshOptions {
  /** What the browser's tab says. */
  title?: string;
  /** How far triangles may lie off the shapes; by default a thousandth of their size. */
  tolerance?: number | null;
  /** Degrees between the normals of neighbouring triangles. */
  angle?: number;
  /** Whether edges are drawn. */
  edges?: boolean;
}

export interface HtmlPageOptions extends PageMeshOptions {
  /** The direction from the model towards the viewer, at the start. */
  view?: PointLike;
  /** How far away the viewer begins: 1 for a model that just fits. */
  margin?: number;
}
declareOptions<HtmlPageOptions>('htmlPage', Infinity, [
  'title',
  'tolerance',
  'angle',
  'edges',
  'view',
  'margin',
]);

/** A web page that shows the shapes, to be turned and zoomed. All that it needs is in it. */
export function htmlPage(...shapesAndOptions: (Writable | HtmlPageOptions)[]): string {
  const [shapes, options] = _withOptions<Writable, HtmlPageOptions>(shapesAndOptions);
  _opts('htmlPage', options);
  const { title = 'kestrelio', tolerance = null, angle = 12, edges = true } = options;
  const { view = [1, -1.25, 0.75], margin = 1.1 } = options;
  const [glb, summary] = _glbBytes(shapes, tolerance, angle, edges);
  const [x, y, z] = _vec3(view);
  const { page, version } = template();
  const texts: Readonly<Record<string, string>> = {
    V: version,
    TITLE: escapeSvgAttribute(String(title)),
    VIEW: JSON.stringify([x, z, 0 - y]), // the page's Y runs up
    MARGIN: String(Number(margin)),
    HUD: summary,
    GLB: _base64(glb),
  };
  return page.replaceAll(/__([A-Z]+)__/g, (whole, name: string) => texts[name] ?? whole);
}

/** The shapes as binary glTF, and a line of HTML about them. */
export function _glbBytes(
  shapes: readonly Writable[],
  tolerance: number | null,
  angle: number,
  edges: boolean,
): readonly [glb: Uint8Array, summary: string] {
  return scope(() => {
    const nodes = _shapeNodes(shapes, { tolerance, angle, edges }, 'htmlPage');
    return [writeGlb(_zUp(nodes)), _summary(_items(shapes, false, 'htmlPage'))];
  });
}

/** The modules of three.js, in an order in which each imports only those before it. */
const MODULES = [
  'build/three.core.js',
  'build/three.module.js',
  'examples/jsm/utils/BufferGeometryUtils.js',
  'examples/jsm/utils/SkeletonUtils.js',
  'examples/jsm/loaders/GLTFLoader.js',
  'examples/jsm/controls/OrbitControls.js',
  'examples/jsm/environments/RoomEnvironment.js',
];

let known: { readonly page: string; readonly version: string } | undefined;

/** The page with its viewer, but without a model. */
function template(): NonNullable<typeof known> {
  if (known) return known;
  const read = (path: string) => _readFile(path, 'htmlPage');
  const three = join(dirname(createRequire(import.meta.url).resolve('three')), '..');
  const library = MODULES.map((path) => {
    const name = path.split('/').at(-1)!;
    // Others import the main module by the package's name.
    return [name === 'three.module.js' ? 'three' : name, _base64(_zlib(read(join(three, path))))];
  });
  const text = (bytes: Uint8Array) => new TextDecoder().decode(bytes);
  const page = text(read(join(import.meta.dirname, 'viewer-page.html')));
  const { version } = JSON.parse(text(read(join(three, 'package.json')))) as { version: string };
  known = { page: page.replace('__LIBRARY__', () => JSON.stringify(library)), version };
  return known;
}
