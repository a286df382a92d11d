/*
 * Runs small KCL programs that import a length in inches, and checks the advice in the errors as
 * well as the sizes that result.
 */
import { expect, test } from 'vitest';
import { startPrograms } from '../fixtures/start-programs.ts';

test('who calculates with a size from a file in inches is led to the right size', async () => {
  const { run } = await startPrograms({
    'sizes.kcl': '@settings(defaultLengthUnit = in)\nexport size = 4',
  });
  const widthWith = async (radius: string) => {
    const [disc] = await run(`import size from "sizes.kcl"
      disc = startSketchOn(XY) |> circle(center = [0, 0], radius = ${radius}) |> extrude(length = 1)`);
    return disc!.box[1][0]! - disc!.box[0][0]!;
  };
  await expect(widthWith('size / 2')).rejects.toThrow(
    /write `10mm` for a length and `2_`.*\): deg`/,
  );
  // 4 inches are 101.6 mm; half of that as radius makes the disc 101.6 mm wide.
  expect(await widthWith('size / 2_')).toBeCloseTo(4 * 25.4);
  await expect(widthWith('size + 10')).rejects.toThrow('write `10mm`');
  // The radius is 101.6 + 10 = 111.6 mm, so the width is 223.2 mm.
  expect(await widthWith('size + 10mm')).toBeCloseTo(2 * (4 * 25.4 + 10));
});
