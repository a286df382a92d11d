import type { Material } from '@gltf-transform/core';
import { weld } from '@zorlen/gltf';
import { zipSync, type Zippable } from 'fflate';
import type { NamedFile } from '../backend/contract.ts';
import { colorOf } from './colors.ts';
import type { ModelWriter } from './contract.ts';
import { partsOf, texCoordsOf, type PartSurface } from './parts.ts';
import { formatCoordinate, TextWriter } from './text-writer.ts';

const ALIGNMENT = 64; // programs map the files of a package into memory as they lie there
const HEADER_LENGTH = 30; // before the name of a packed file

/** A package for viewers of phones, which show the model in its size in the room. They expect Y up. */
export const writeUsdz: ModelWriter = ({ document, name }) => {
  const parts = partsOf(document, 'y-up');
  const materials = new Map<Material | null, string>();
  const pictures: NamedFile[] = [];
  const text = new TextWriter();
  text.write(`#usda 1.0
(
    defaultPrim = "Model"
    metersPerUnit = 0.001
    upAxis = "Y"
)

def Xform "Model"
{
`);
  for (const [index, part] of parts.entries()) {
    for (const [place, surface] of part.surfaces.entries()) {
      const material = materials.getOrInsertComputed(
        surface.material,
        () => `Material_${materials.size + 1}`,
      );
      const title = `${part.name.replaceAll(/\W/g, '_')}_${index + 1}_${place + 1}`;
      writeMesh(text, /^\d/.test(title) ? `_${title}` : title, surface, material);
    }
  }
  text.write('    def Scope "Materials"\n    {\n');
  for (const [material, id] of materials) {
    const texture = material?.getBaseColorTexture();
    const isJpeg = texture?.getMimeType() === 'image/jpeg';
    const picture = texture && {
      name: `textures/${id}.${isJpeg ? 'jpg' : 'png'}`,
      bytes: texture.getImage() ?? new Uint8Array(),
    };
    if (picture) pictures.push(picture);
    text.write(describeMaterial(id, colorOf(material), picture?.name));
  }
  text.write('    }\n}\n');
  const model = { name: 'model.usda', bytes: text.toBytes() };
  return [{ name: `${name}.usdz`, bytes: packAligned([model, ...pictures]) }];
};

function writeMesh(text: TextWriter, id: string, surface: PartSurface, material: string): void {
  const texCoords = texCoordsOf(surface);
  // Vertices have one texture coordinate each, so only those of plain surfaces can be joined.
  const { positions, ids } = texCoords
    ? { positions: surface.positions, ids: [] }
    : weld([surface.positions]);
  const [idOf] = ids;
  const { triangles } = surface;
  const list = (count: number, entryAt: (index: number) => string) => {
    for (let index = 0; index < count; index += 1) {
      text.write(index === 0 ? entryAt(index) : `, ${entryAt(index)}`);
    }
    text.write(']');
  };
  const vectorAt = (values: Float32Array, at: number, size: number) =>
    `(${Array.from(values.subarray(at, at + size), formatCoordinate).join(', ')})`;

  text.write(`    def Mesh "${id}" (
        prepend apiSchemas = ["MaterialBindingAPI"]
    )
    {
`);
  text.write(
    '        uniform token subdivisionScheme = "none"\n        int[] faceVertexCounts = [',
  );
  list(triangles.length / 3, () => '3');
  text.write('\n        int[] faceVertexIndices = [');
  list(triangles.length, (index) => String(idOf ? idOf[triangles[index]!] : triangles[index]));
  text.write('\n        point3f[] points = [');
  list(positions.length / 3, (index) => vectorAt(positions, index * 3, 3));
  if (texCoords) {
    text.write('\n        texCoord2f[] primvars:st = [');
    list(texCoords.length / 3, (index) => vectorAt(texCoords, index * 3, 2));
    text.write(' (\n            interpolation = "vertex"\n        )');
  }
  text.write(`\n        rel material:binding = </Model/Materials/${material}>\n    }\n`);
}

function describeMaterial(
  id: string,
  [red = 1, green = 1, blue = 1, alpha = 1]: readonly number[],
  picture: string | undefined,
): string {
  const path = `/Model/Materials/${id}`;
  const color = picture
    ? `color3f inputs:diffuseColor.connect = <${path}/Picture.outputs:rgb>`
    : `color3f inputs:diffuseColor = (${red}, ${green}, ${blue})`;
  const shaders = picture
    ? `            def Shader "Place"
            {
                uniform token info:id = "UsdPrimvarReader_float2"
                string inputs:varname = "st"
                float2 outputs:result
            }
            def Shader "Picture"
            {
                uniform token info:id = "UsdUVTexture"
                asset inputs:file = @${picture}@
                float2 inputs:st.connect = <${path}/Place.outputs:result>
                float3 outputs:rgb
            }
`
    : '';
  return `        def Material "${id}"
        {
            token outputs:surface.connect = <${path}/Surface.outputs:surface>
            def Shader "Surface"
            {
                uniform token info:id = "UsdPreviewSurface"
                ${color}
                float inputs:opacity = ${alpha}
                float inputs:roughness = 0.35
                token outputs:surface
            }
${shaders}        }
`;
}

/** Puts the files unpacked into one package. What stands between them is filled up by a field that nobody reads. */
function packAligned(files: readonly NamedFile[]): Uint8Array {
  const packed: Zippable = {};
  let end = 0;
  for (const { name, bytes } of files) {
    const start = end + HEADER_LENGTH + name.length;
    const fieldHeader = 4;
    const gap = (ALIGNMENT - ((start + fieldHeader) % ALIGNMENT)) % ALIGNMENT;
    packed[name] = [bytes, { extra: { 0x1986: new Uint8Array(gap) } }];
    end = start + fieldHeader + gap + bytes.length;
  }
  return zipSync(packed, { level: 0 });
}
