/*
 * Turns the surfaces of a document into one USD text and packs it with its pictures into a single
 * file. The parts come in with Y up, get their face materials, and each surface is written as a
 * mesh that names its material by path. Writing the meshes fills the map of materials, and
 * describing those materials collects the pictures, so the order of meshes, materials and packing
 * can't change. The mesh and material writers share no state but agree on names in the text, such
 * as "st" and "/Model/Materials".
 */
import type { Material, Texture } from '@gltf-transform/core';
import { smoothSurface } from '@zorlen/gltf';
import { zipSync, type Zippable } from 'fflate';
import type { NamedFile } from '../backend/contract.ts';
import { colorOf } from './colors.ts';
import type { ModelWriter } from './contract.ts';
import { withFaceMaterials } from './face-colors.ts';
import { normalsOf, partsOf, texCoordsOf, type PartSurface } from './parts.ts';
import { formatCoordinate, TextWriter } from './text-writer.ts';

const ALIGNMENT = 64; // programs map the files of a package into memory as they lie there
const HEADER_LENGTH = 30; // before the name of a packed file

/** A package for viewers of phones, which show the model in its size in the room. They expect Y up. */
export const writeUsdz: ModelWriter = ({ document, name }) => {
  const parts = withFaceMaterials(partsOf(document, 'y-up'));
  // Surfaces without a material share the key null, so they get one common entry too.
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
      // The callback runs before its entry is added, so the first material sees a size of 0 and
      // becomes "Material_1".
      const material = materials.getOrInsertComputed(
        surface.material,
        () => `Material_${materials.size + 1}`,
      );
      // The two numbers keep titles apart when parts share a name or differ only in replaced
      // characters: the second surface of a first part "Left arm" becomes "Left_arm_1_2".
      const title = `${part.name.replaceAll(/\W/g, '_')}_${index + 1}_${place + 1}`;
      // USD names can't begin with a digit, so "3D_1_1" is written as "_3D_1_1".
      writeMesh(text, /^\d/.test(title) ? `_${title}` : title, surface, material);
    }
  }
  text.write('    def Scope "Materials"\n    {\n');
  for (const [material, id] of materials) {
    // Besides returning the path for the text, this queues the bytes under the same path, so that
    // the reference and the packed file agree.
    const pictureOf = (texture: Texture | null | undefined, name: string) => {
      if (!texture) return undefined;
      const isJpeg = texture.getMimeType() === 'image/jpeg';
      const path = `textures/${name}.${isJpeg ? 'jpg' : 'png'}`;
      pictures.push({ name: path, bytes: texture.getImage() ?? new Uint8Array() });
      return path;
    };
    const looks = {
      color: pictureOf(material?.getBaseColorTexture(), id),
      metal: pictureOf(material?.getMetallicRoughnessTexture(), `${id}_metal`),
    };
    text.write(describeMaterial(id, material, looks));
  }
  text.write('    }\n}\n');
  const model = { name: 'model.usda', bytes: text.toBytes() };
  // The model goes first because a USDZ package is opened by its first file.
  return [{ name: `${name}.usdz`, bytes: packAligned([model, ...pictures]) }];
};

function writeMesh(text: TextWriter, id: string, surface: PartSurface, material: string): void {
  const { material: looks } = surface;
  // A mesh gets one set of coordinates, chosen for the colour picture and for the metal picture
  // only where there is no other.
  const picture = looks?.getBaseColorTexture() ?? looks?.getMetallicRoughnessTexture();
  const texCoords = texCoordsOf(surface, picture);
  const ownNormals = normalsOf(surface);
  // Without normals, viewers would round all edges. Vertices with texture coordinates can't be joined or parted for them.
  const { positions, normals, indices } =
    ownNormals || texCoords
      ? { positions: surface.positions, normals: ownNormals, indices: surface.triangles }
      : smoothSurface({ positions: surface.positions, indices: surface.triangles });
  // The caller writes the opening bracket and this closes it, so a count of 0 gives "[]". Entries
  // go out one by one instead of being joined into one long string first.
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
  // Without the scheme "none", USD would treat the mesh as a Catmull-Clark cage and round it.
  text.write(
    '        uniform bool doubleSided = 1\n        uniform token subdivisionScheme = "none"\n        int[] faceVertexCounts = [',
  );
  list(indices.length / 3, () => '3');
  text.write('\n        int[] faceVertexIndices = [');
  list(indices.length, (index) => String(indices[index]));
  text.write('\n        point3f[] points = [');
  list(positions.length / 3, (index) => vectorAt(positions, index * 3, 3));
  if (normals) {
    text.write('\n        normal3f[] normals = [');
    list(normals.length / 3, (index) => vectorAt(normals, index * 3, 3));
    text.write(' (\n            interpolation = "vertex"\n        )');
  }
  if (texCoords) {
    text.write('\n        texCoord2f[] primvars:st = [');
    // The coordinates lie in steps of three values, of which the third is left out, since a
    // texCoord2f takes two.
    list(texCoords.length / 3, (index) => vectorAt(texCoords, index * 3, 2));
    text.write(' (\n            interpolation = "vertex"\n        )');
  }
  text.write(`\n        rel material:binding = </Model/Materials/${material}>\n    }\n`);
}

/**
 * Builds the shaders of one material as text. They find each other by path, so the names Surface,
 * Picture, Metal and Place in the connections must match their definitions.
 */
function describeMaterial(
  id: string,
  material: Material | null,
  pictures: { readonly color: string | undefined; readonly metal: string | undefined },
): string {
  const path = `/Model/Materials/${id}`;
  const [red = 1, green = 1, blue = 1, alpha = 1] = colorOf(material);
  // A picture takes the place of the colour factors, while the opacity comes from alpha either
  // way.
  const color = pictures.color
    ? `color3f inputs:diffuseColor.connect = <${path}/Picture.outputs:rgb>`
    : `color3f inputs:diffuseColor = (${red}, ${green}, ${blue})`;
  // glTF keeps roughness in the green channel and metalness in the blue one. The values 0 and 0.35
  // apply only where there is no material at all.
  const factors = pictures.metal
    ? // The factors beside such a picture are mostly 1, and wood would become chrome by them alone.
      `float inputs:metallic.connect = <${path}/Metal.outputs:b>
                float inputs:roughness.connect = <${path}/Metal.outputs:g>`
    : `float inputs:metallic = ${material?.getMetallicFactor() ?? 0}
                float inputs:roughness = ${material?.getRoughnessFactor() ?? 0.35}`;
  const pictureOf = (
    name: string,
    file: string,
    outputs: string,
  ) => `            def Shader "${name}"
            {
                uniform token info:id = "UsdUVTexture"
                asset inputs:file = @${file}@
                float2 inputs:st.connect = <${path}/Place.outputs:result>
                ${outputs}
            }
`;
  // Reads the coordinates that writeMesh stores as "primvars:st". Both pictures connect to this
  // one shader, so it is written once if either exists.
  const place = `            def Shader "Place"
            {
                uniform token info:id = "UsdPrimvarReader_float2"
                string inputs:varname = "st"
                float2 outputs:result
            }
`;
  const shaders = [
    pictures.color || pictures.metal ? place : '',
    pictures.color ? pictureOf('Picture', pictures.color, 'float3 outputs:rgb') : '',
    pictures.metal
      ? pictureOf('Metal', pictures.metal, 'float outputs:g\n                float outputs:b')
      : '',
  ];
  return `        def Material "${id}"
        {
            token outputs:surface.connect = <${path}/Surface.outputs:surface>
            def Shader "Surface"
            {
                uniform token info:id = "UsdPreviewSurface"
                ${color}
                float inputs:opacity = ${alpha}
                ${factors}
                token outputs:surface
            }
${shaders.join('')}        }
`;
}

/** Puts the files unpacked into one package. What stands between them is filled up by a field that nobody reads. */
function packAligned(files: readonly NamedFile[]): Uint8Array {
  // The zip is written in the order of these keys, which has to be the order in which the offsets
  // below are counted.
  const packed: Zippable = {};
  let end = 0;
  for (const { name, bytes } of files) {
    // Counting characters as bytes holds because the names given here are plain ASCII.
    const start = end + HEADER_LENGTH + name.length;
    const fieldHeader = 4;
    // For "model.usda" the name ends at 30 + 10 = 40, the field's own header at 44, and a gap of
    // 20 puts the bytes at 64. The outer remainder turns a gap of 64 into 0.
    const gap = (ALIGNMENT - ((start + fieldHeader) % ALIGNMENT)) % ALIGNMENT;
    packed[name] = [bytes, { extra: { 0x1986: new Uint8Array(gap) } }];
    end = start + fieldHeader + gap + bytes.length;
  }
  // Level 0 stores the bytes as they are; compressed ones would have other lengths, and the
  // offsets counted above would be wrong.
  return zipSync(packed, { level: 0 });
}
