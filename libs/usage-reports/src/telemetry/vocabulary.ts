// What may stand in a report as a label. A model, an extension or a peer can make up names, and a name can tell
// something about a person, so that everything else is sent as "other".

const words = (text: string): ReadonlySet<string> => new Set(text.split(' '));

const kernels =
  'opencascade jscad manifold smlib granulith brep assimp replicad zoo tscircuit plovanite build123d kestrelpy picogk';

export const runtimeVocabulary = {
  kernel: words(kernels),
  transport: words('utility:client'),
  format: words(
    'step stp iges igs brep brp stl obj 3mf glb gltf ply 3ds amf dae fbx lwo off usda usdz wrl x x3d ' +
      'svg png jpeg jpg webp heic dxf pdf gcode gerber kicad ts js tsx jsx kcl scad py json zip',
  ),
  limit: words('host.utility.resident'),
  middleware: words('geometry-cache gltf-edge-detection parameter-file-resolver parameter-units'),
  parameterFeature: words('unit quantityKind space reference'),
  reuse: words('off cache computed'),
  heapSource: words('kernel resident child none'),
  realm: words('utility process worker page'),
  plugin: words(
    `${kernels} gltf heic image raster svg glb morphex slicer bambu-studio ` +
      'bambu.x1c bambu.x1c.simulator bambu.a1-mini bambu.a1-mini.simulator ' +
      'grbl.longmill grbl.simulator makera.carvera makera.carvera-simulator',
  ),
  /** Why a native kernel can't be prepared here. */
  blocked: words('unsupported-target missing-system-library'),
  phase: words('extractingParams bundling computingGeometry serializingGeometry'),
  bundler: words('script'),
};

export function closedValue(vocabulary: ReadonlySet<string>, value: string): string {
  return vocabulary.has(value) ? value : 'other';
}

/** Codes are the application's own words. Whatever else stands in their place may be a message. */
export function closedCode(code: string): string {
  const isKnown = /^[A-Z][A-Z0-9_]{0,63}$/.test(code) || runtimeVocabulary.blocked.has(code);
  return isKnown ? code : 'OTHER';
}

const DAY = 24 * 60 * 60 * 1000;

export function clampMilliseconds(value: number): number {
  return clampCount(value, DAY);
}

export function clampCount(value: number, maximum: number): number {
  return Number.isNaN(value) ? 0 : Math.round(Math.min(maximum, Math.max(0, value)));
}
