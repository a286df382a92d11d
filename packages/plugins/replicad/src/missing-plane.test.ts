import { startKernel } from '@zorlen/module-vm/testing';
import { expect, test } from 'vitest';
import { replicad } from './index.ts';

test.for(['drawRoundedRectangle(60, 40, 5).extrude(5)', 'outline.revolve()'])(
  '%s leads to the plane that is missing',
  async (code) => {
    const { evaluate } = await startKernel(replicad(), {
      'a.ts': `
        import { drawCircle, drawRoundedRectangle } from 'replicad';
        const outline = drawCircle(5);
        export default () => ${code};`,
    });
    const message = expect.stringMatching(/ is not a function\. .*"\.sketchOnPlane\(\)\.\w+\(…\)"/);
    await expect(evaluate('a.ts')).rejects.toMatchObject({ issues: [{ message }] });
  },
);
