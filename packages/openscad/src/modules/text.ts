import type { BuiltInModule } from '../evaluation/built-in-modules.ts';
import { numberAt, textAt } from '../evaluation/read-values.ts';
import { drawText, findFont, loadFont, type TextLayout } from '../geometry/fonts.ts';
import { outlineFrom } from './flat-shapes.ts';
import { fragmentsOf, resolutionOf } from './fragments.ts';

export const textModules: Readonly<Record<string, BuiltInModule>> = {
  text: {
    parameters: [
      'text',
      'size',
      'font',
      'direction',
      'language',
      'script',
      'halign',
      'valign',
      'spacing',
    ],
    make(request) {
      const size = numberAt(request, 'size') ?? 10;
      const { name: font, isKnown } = findFont(textAt(request, 'font') ?? '');
      if (!isKnown) request.warn(`This font isn't there. The text is set in Arimo.`);
      const layout: TextLayout = {
        text: textAt(request, 'text') ?? '',
        font,
        size,
        spacing: numberAt(request, 'spacing') ?? 1,
        direction: textAt(request, 'direction') ?? 'ltr',
        horizontal: textAt(request, 'halign') ?? 'left',
        vertical: textAt(request, 'valign') ?? 'baseline',
        // Curves are divided as a circle of that size is.
        steps: Math.max(2, Math.floor(fragmentsOf(size, resolutionOf(request)) / 8) + 1),
      };
      request.run.needs(`font ${font}`, () => loadFont(font));
      return request.run.shapes.made(
        { name: 'text', parameters: JSON.stringify(layout), dimension: 2 },
        (kernel) => outlineFrom(kernel, drawText(layout), 'NonZero'),
      );
    },
  },
};
