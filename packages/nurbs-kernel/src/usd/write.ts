import type { BrepId, Rgb } from '../records.ts';
import { BODY_TYPE } from './stage.ts';

/** Lines at the head of each file. Lengths are millimetres. */
const HEADER = `#usda 1.0
(
    defaultPrim = "Model"
    metersPerUnit = 0.001
    upAxis = "Z"
)
`;

/** What a stage shows: an exact body, a mesh, or both. */
export interface UsdItem {
  readonly body: BrepId | null;
  readonly name: string;
  readonly color: Rgb;
  /** Its points, three numbers of points for each triangle, and the normals of all corners, if round faces look round. */
  readonly mesh:
    | readonly [
        points: ArrayLike<number>,
        triangles: ArrayLike<number>,
        normals: ArrayLike<number> | null,
      ]
    | null;
  /** Red, green and blue for each triangle, where faces have colours of their own. */
  readonly triangleColors: ArrayLike<number> | null;
}

/**
 * The text of a stage: for each item a group with its exact body, which this kernel reads, and the mesh that other
 * programs show.
 */
export function writeUsd(
  items: readonly (UsdItem & { readonly bodyText: string | null })[],
): string {
  const names = new Set<string>();
  const groups = items.map(({ name, color, mesh, triangleColors, bodyText }) => {
    const body =
      bodyText === null
        ? []
        : [
            `        def ${BODY_TYPE} "Body"`,
            '        {',
            `            custom string body = """${escaped(bodyText)}"""`,
            `            custom string name = ${quoted(name)}`,
            `            custom color3f color = ${tuple(color)}`,
            '        }',
          ];
    return [
      `    def Xform "${identifierFor(name, names)}" (`,
      `        displayName = ${quoted(name)}`,
      '    )',
      '    {',
      ...body,
      ...(mesh ? meshLines(mesh, color, triangleColors) : []),
      '    }',
    ].join('\n');
  });
  return `${HEADER}\ndef Xform "Model" (\n    kind = "component"\n)\n{\n${groups.join('\n\n')}\n}\n`;
}

function meshLines(
  [points, triangles, normals]: NonNullable<UsdItem['mesh']>,
  color: UsdItem['color'],
  triangleColors: UsdItem['triangleColors'],
): string[] {
  const triples = (numbers: ArrayLike<number>, toText: (value: number) => number) =>
    Array.from({ length: numbers.length / 3 }, (_, at) =>
      tuple([0, 1, 2].map((part) => toText(numbers[3 * at + part]!))),
    );
  const low = [Infinity, Infinity, Infinity];
  const high = [-Infinity, -Infinity, -Infinity];
  for (const [at, value] of Array.prototype.entries.call(points) as Iterable<[number, number]>) {
    low[at % 3] = Math.min(low[at % 3]!, value);
    high[at % 3] = Math.max(high[at % 3]!, value);
  }
  const colors = triangleColors ? triples(triangleColors, toLinear) : [tuple(color.map(toLinear))];
  const counts = Array.from({ length: triangles.length / 3 }, () => 3);
  return [
    '        def Mesh "Mesh"',
    '        {',
    `            float3[] extent = [${tuple(low)}, ${tuple(high)}]`,
    `            int[] faceVertexCounts = [${counts.join(', ')}]`,
    `            int[] faceVertexIndices = [${Array.from(triangles).join(', ')}]`,
    `            point3f[] points = [${triples(points, Math.fround).join(', ')}]`,
    ...(normals
      ? [
          `            normal3f[] normals = [${triples(normals, toShortNormal).join(', ')}] (`,
          '                interpolation = "faceVarying"',
          '            )',
        ]
      : []),
    '            uniform token subdivisionScheme = "none"',
    `            color3f[] primvars:displayColor = [${colors.join(', ')}] (`,
    `                interpolation = "${triangleColors ? 'uniform' : 'constant'}"`,
    '            )',
    '        }',
  ];
}

const tuple = (numbers: readonly number[]): string =>
  `(${numbers.map((value) => Number(value.toPrecision(9))).join(', ')})`;

const escaped = (text: string): string => text.replaceAll(/[\\"]/g, String.raw`\$&`);

const quoted = (text: string): string => `"${escaped(text).replaceAll(/\s/g, ' ')}"`;

/** Nobody sees finer turns, and there are six times as many normals as points. */
const toShortNormal = (part: number): number => Math.round(part * 1e4) / 1e4 + 0;

/** Shown colours are linear, unlike those that people give. */
const toLinear = (share: number): number =>
  share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;

/** Names of prims are words, each of which stands once. */
function identifierFor(name: string, taken: Set<string>): string {
  const word = name.replaceAll(/\W/g, '_').replace(/^(?=\d|$)/, '_');
  let identifier = word;
  for (let count = 2; taken.has(identifier); count += 1) identifier = `${word}_${count}`;
  taken.add(identifier);
  return identifier;
}
