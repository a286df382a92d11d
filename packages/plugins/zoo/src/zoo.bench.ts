// Aim: an edit is seen within 0.3 s for a part of 30 operations, and 500 lines are described in 50 ms. A plate with 200
// holes takes at most 1.2 times what OpenCascade needs for building and meshing it.
import { fastestOf } from '@zorlen/core/testing';
import { startKernel } from '@zorlen/module-vm/testing';
import type { ZooNativeHandle } from './handle.ts';
import { zoo } from './index.ts';

const holes = Array.from({ length: 200 }, (_, index) => {
  const [x, y] = [10 + (index % 20) * 10, 10 + Math.floor(index / 20) * 10];
  return `circle(startSketchOn(XY), center = [${x}, ${y}], radius = 2)`;
});
const outline = `startSketchOn(XY)
  |> startProfile(at = [0, 0])
  |> line(end = [210, 0], tag = $front)
  |> line(end = [0, 110])
  |> line(end = [-210, 0])
  |> close()`;

const models = {
  'a plate with 200 holes': `extrude(${outline}
    ${holes.map((hole) => `|> subtract2d(tool = ${hole})`).join('\n')}, length = 5)`,
  'a plate that 200 bodies are cut out of': `plate = extrude(${outline}, length = 5)
    subtract([plate], tools = [${holes.map((hole) => `extrude(${hole}, length = 5)`).join(',\n')}])`,
  'a part of 30 operations': partOf(30),
  '500 lines': Array.from({ length: 500 }, (_, line) => `size${line} = ${line} * 2`).join('\n'),
};

const files = Object.fromEntries(
  Object.values(models).map((source, index) => [`${index}.kcl`, source]),
);
const kernel = await startKernel<ZooNativeHandle>(zoo(), files);
for (const [index, name] of Object.keys(models).entries()) {
  const [shown, described] = await fastestOf(
    async () => void (await kernel.render(await kernel.evaluate(`${index}.kcl`))),
    async () => void (await kernel.describe(`${index}.kcl`)),
  );
  console.log(
    `${name}: shown in ${shown!.toFixed(0)} ms, described in ${described!.toFixed(0)} ms`,
  );
}

/** Posts and holes by turns, and rounded corners at the end. */
function partOf(operations: number): string {
  const steps = Array.from({ length: operations - 1 }, (_, index) => {
    const number = index + 1;
    const post = `extrude(circle(startSketchOn(XY), center = [${number * 7}, 50], radius = 3), length = 10)`;
    return index % 2 === 0
      ? `part${number} = union([part${index}, ${post}])`
      : `part${number} = subtract([part${index}], tools = [${post}])`;
  });
  return `part0 = extrude(${outline}, length = 5)
    ${steps.join('\n')}
    fillet(part${operations - 1}, radius = 2, tags = [getNextAdjacentEdge(front)])`;
}
