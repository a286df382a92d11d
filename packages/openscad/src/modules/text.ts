/*
 * Makes the flat shape of a text: the font and the layout are read from the call, missing
 * characters are warned of, and the outline is drawn when a kernel asks for it.
 */
import { fragmentsOf, resolutionOf } from '../geometry/fragments.ts';
import { findFont, readTextLayout, textParameters, warnOfMissing } from '../text/arguments.ts';
import { drawText } from '../text/layout.ts';
import type { BuiltInModule } from './module-request.ts';
import { outlineFrom } from './flat-shapes.ts';

export const textModules: Readonly<Record<string, BuiltInModule>> = {
  text: {
    parameters: textParameters,
    unnamed: 3,
    make(request) {
      const font = findFont(request, request.run.fonts);
      const given = readTextLayout(request);
      warnOfMissing(request, font, given.text);
      // Curves are divided as a circle of that size is.
      const sides = fragmentsOf(given.size, resolutionOf(request));
      // A curve gets one step for each full eighth of the circle's sides and one more, but at
      // least 2: 30 sides give 4 steps, and 5 sides give 2.
      const layout = { ...given, steps: Math.max(2, Math.floor(sides / 8) + 1) };
      return request.run.shapes.made(
        { name: 'text', parameters: JSON.stringify([font.id, layout]), dimension: 2 },
        (kernel) => outlineFrom(kernel, drawText(font, layout), 'NonZero'),
      );
    },
  },
};
