import { withLooks, type FormatReader, type ReadShapes } from './format-reader.ts';
import { findLooks } from './iges-looks.ts';
import { loadOcctBackend, type MeshSettings } from './load-occt-backend.ts';

/** Tells where faces lie, and no more. */
const coarse: MeshSettings = {
  linearUnit: 'millimeter',
  linearDeflectionType: 'bounding_box_ratio',
  linearDeflection: 0.01,
  angularDeflection: 0.5,
};

/** Joins the faces of a file: if they were meshed one by one, there would be gaps between them. */
export const readIges: FormatReader = async (bytes, { mesh, compiled, shapes }) => {
  const backend = await loadOcctBackend(compiled);
  if (shapes) {
    const solids = backend.ReadBrepFile(shapes.brep, mesh);
    return solids.success ? { model: withLooks(solids, shapes.looks), shapes } : undefined;
  }
  const faces = backend.ReadIgesFile(bytes, coarse);
  if (!faces.success) return undefined;
  if (faces.meshes.length === 0) return { model: faces };
  const joined = await joinFaces(bytes);
  const solids = backend.ReadBrepFile(joined.brep, mesh);
  if (!solids.success) {
    const model = backend.ReadIgesFile(bytes, mesh);
    return model.success ? { model } : undefined;
  }
  const looks = findLooks(solids, faces);
  return { model: withLooks(solids, looks), shapes: { ...joined, looks } };
};

async function joinFaces(iges: Uint8Array): Promise<Pick<ReadShapes, 'brep' | 'lines'>> {
  const { readIgesSolids } = await import('@zorlen/opencascade');
  const { brep: text, hasRings } = await readIgesSolids(iges);
  const brep = new TextEncoder().encode(text);
  const rings = hasRings ? await readRings(iges) : undefined;
  return rings === undefined ? { brep } : { brep: new TextEncoder().encode(rings), lines: brep };
}

/** The other kernel takes no cut ring for a sliver, but can't read all files. Gives nothing unless it made solids of all. */
async function readRings(iges: Uint8Array): Promise<string | undefined> {
  const { fromIges, setWarningHandler, toBrep } = await import('@zorlen/kestrelio');
  let isWhole = true;
  setWarningHandler(() => {
    isWhole = false;
  });
  try {
    const brep = toBrep(fromIges(iges));
    return isWhole ? brep : undefined;
  } catch {
    return undefined;
  }
}
