/*
 * Converts small USD models to GLB and checks the names, bounds and warnings that come out. The
 * models are put together from text: a block with known measures, a transform that moves it, and a
 * stage in millimetres with Z up. Parts that must not show are placed far away, so that the bounds
 * give them away if they do. The cases cover references within a file and between files,
 * transforms, circular and exploding references, and what is reported as lost.
 */
import { readFileSync } from 'node:fs';
import { readGltfDocument } from '@zorlen/gltf/extensions';
import { strToU8, zipSync } from 'fflate';
import { beforeEach, expect, test, vi } from 'vitest';
import { convertFiles } from '../backend/convert.ts';
import { boundsOf, corner } from '../fixtures/models.ts';

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
});

/**
 * Goes through the whole conversion, not only the USD reader. Names are sorted, so the order of
 * nodes doesn't matter, but duplicates stay and can be counted.
 */
async function open(name: string, content: string | Uint8Array) {
  const bytes = typeof content === 'string' ? strToU8(content) : content;
  const { files, warnings } = await convertFiles([{ name, bytes }], { to: 'glb' });
  const glb = files[0]!.bytes;
  const nodes = (await readGltfDocument(glb)).getRoot().listNodes();
  return {
    names: nodes.map((node) => node.getName()).toSorted(),
    bounds: await boundsOf(glb),
    warnings,
  };
}

/**
 * Four triangles that fill 50 by 20 by 30, starting at the origin; the bounds expected below
 * follow from these numbers.
 */
const block = `def Mesh "block"
{
  int[] faceVertexCounts = [3, 3, 3, 3]
  int[] faceVertexIndices = [${corner.triangles.join()}]
  point3f[] points = [${corner.points.map((point) => `(${point.join()})`).join()}]
}`;
/**
 * USD multiplies row vectors, so the shift stands in the last row of the matrix. The word "custom"
 * is there because the reader has to cope with it.
 */
const movedTo = (
  x: number,
  y = 0,
) => `custom matrix4d xformOp:transform = ((1,0,0,0),(0,1,0,0),(0,0,1,0),(${x},${y},0,1))
uniform token[] xformOpOrder = ["xformOp:transform"]`;
const stage = (things: string) => `#usda 1.0
(
  metersPerUnit = 0.001
  upAxis = "Z"
)
${things}`;

/**
 * "far" reaches the block in two steps, through a class that brings the shift by 200 along. "lost"
 * refers to a file that isn't there. "hidden" and "unused" would stretch the bounds to 950 if they
 * were shown.
 */
const copies = stage(`def Xform "World"
{
  ${block}
  def "near" (
    references = </World/block>
  )
  {
    ${movedTo(100)}
  }
  def "far" (
    inherits = </_class>
  )
  {
  }
  def "lost" (
    prepend references = @lamp.usd@</Lamp>
  )
  {
  }
  def "hidden" (
    prepend references = [
      </World/block>,
      </World/near>
    ]
  )
  {
    token visibility = "invisible"
    ${movedTo(900)}
  }
  def "unused" (
    active = false
    references = </World/block>
  )
  {
    ${movedTo(900)}
  }
}
class "_class" (
  references = </World/block>
)
{
  ${movedTo(0, 200)}
}`);

// One expectation holds for text, for text in a package and for binary data, which take different
// parsers. Packages are stored without compression, as USDZ demands.
test.for<[name: string, content: string | Uint8Array]>([
  ['part.usda', copies],
  ['text.usdz', zipSync({ 'part.usda': strToU8(copies) }, { level: 0 })],
  [
    'binary.usdz',
    zipSync(
      { 'part.usdc': readFileSync(new URL('../fixtures/references.usdc', import.meta.url)) },
      { level: 0 },
    ),
  ],
])('%s shows what refers to other things, and nothing that is hidden', async ([name, content]) => {
  // "near" ends at 100 + 50 = 150 and "far" at 200 + 20 = 220. "lost" leaves a warning but no
  // node.
  expect(await open(name, content)).toEqual({
    names: ['block', 'far', 'near'],
    bounds: [0, 0, 0, 150, 220, 30],
    warnings: [`${name} is shown without what it takes from "lamp.usd".`],
  });
});

// Steps apply from the last to the first: (x, y) goes to (x - 50, y), turns to (-y, x - 50), and
// ends at (50 - y, x - 50), so x runs from 30 to 50 and y from -50 to 0. The leaning matrix adds
// twice the height to x, which takes the top at 30 to 60.
test.for([
  // Turned about the end of the longest edge, it stands there.
  [
    'turned about a pivot',
    `double3 xformOp:translate:rotatePivot = (50, 0, 0)
     float xformOp:rotateZ:spin = 90
     uniform token[] xformOpOrder = ["xformOp:translate:rotatePivot", "xformOp:rotateZ:spin", "!invert!xformOp:translate:rotatePivot"]`,
    [30, -50, 0, 50, 0, 30],
  ],
  [
    'leaning',
    `matrix4d xformOp:transform = ((1,0,0,0),(0,1,0,0),(2,0,1,0),(0,0,0,1))
     uniform token[] xformOpOrder = ["xformOp:transform"]`,
    [0, 0, 0, 60, 20, 30],
  ],
] as const)('a USD part stands where its file says: %s', async ([, steps, bounds]) => {
  // Only the first brace is replaced, so the steps land in the body of the mesh.
  const placed = stage(block.replace('{', `{\n${steps}`));
  expect((await open('part.usda', placed)).bounds).toEqual(bounds);
});

// Both shifts must add up: 1000 + 100 = 1100, and the block's length of 50 makes 1150. Losing
// either placement would show in the bounds.
test('a mesh of another file in a package stands where both files place it', async () => {
  const thing = `def "part" (
  references = @part.usda@</block>
)
{
  ${movedTo(1000)}
}`;
  const part = stage(block.replace('{', `{\n${movedTo(100)}`));
  const files = { 'all.usda': strToU8(stage(thing)), 'part.usda': strToU8(part) };
  const { bounds } = await open('all.usdz', zipSync(files, { level: 0 }));
  expect(bounds).toEqual([1100, 0, 0, 1150, 20, 30]);
});

test('USD things that refer to each other end somewhere', async () => {
  const circle = stage(`def "a" (
  references = </b>
)
{
  ${block}
}
def "b" (
  references = </a>
)
{
}`);
  // Each of the two ends up with one block: its own, or a copy of the other's.
  expect(await open('part.usda', circle)).toMatchObject({ names: ['block', 'block'] });
  // Each thing holds the one before it twice, so t1 has 2 blocks, t2 has 4, and t20 would have
  // 2^20 = 1,048,576. A short file must be refused before all these copies are made.
  const doubled = Array.from({ length: 20 }, (_, index) => {
    const parts = ['left', 'right'].map(
      (side) => `def "${side}" (
    references = </t${index}>
  )
  {
  }`,
    );
    return `def "t${index + 1}"\n{\n  ${parts.join('\n  ')}\n}`;
  });
  const endless = stage(`def "t0"\n{\n${block}\n}\n${doubled.join('\n')}`);
  await expect(open('part.usda', endless)).rejects.toThrow(
    'made of more objects than can be shown',
  );
});

test('USD parts that are scattered or chosen by variants are told to be missing', async () => {
  const trees = stage(`def PointInstancer "trees"
{
  ${block}
  variantSet "season" = {
    "winter" {
    }
  }
}`);
  // Both losses share one sentence, in the order in which the reader notes them: variants while it
  // parses the text, scattered copies once the things are composed.
  expect((await open('part.usda', trees)).warnings).toEqual([
    'part.usda is shown without its variants and the copies that it scatters.',
  ]);
});
