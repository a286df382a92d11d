/*
 * Writes the colour entities of a STEP file through a shared writer. For each styled item it finds
 * or creates a style assignment, links the item to it, and finally lists all the links in one
 * representation tied to the given context. Since an entity can refer only to earlier ones, each
 * chain is built from the colour outwards.
 */
import type { Rgb } from '@zorlen/nurbs-kernel';
import { _reals, _refs } from './literals.ts';
import type { _Writer } from './writer.ts';

/** An item of a STEP file that is shown in a colour of its own. */
export type _StyledItem = readonly [item: number, color: Rgb, as: 'surface' | 'curve' | 'point'];

/** Gives items their colours. Items of one colour share its style. */
export function _writeStyles(w: _Writer, styled: readonly _StyledItem[], context: number): void {
  // Without items no representation is written, so the file never gets one with an empty list.
  if (styled.length === 0) return;
  const assignments = new Map<string, number>();
  const items = styled.map(([item, color, as]) => {
    // The key holds the kind too: a red curve and a red surface need different style entities.
    const assignment = assignments.getOrInsertComputed(`${as} ${color.join()}`, () =>
      w.add(`PRESENTATION_STYLE_ASSIGNMENT((#${writeStyle(w, color, as)}))`),
    );
    return w.add(`STYLED_ITEM('color',(#${assignment}),#${item})`);
  });
  w.add(`MECHANICAL_DESIGN_GEOMETRIC_PRESENTATION_REPRESENTATION('',${_refs(items)},#${context})`);
}

function writeStyle(w: _Writer, color: Rgb, as: _StyledItem[2]): number {
  // The slice takes off the parentheses that `_reals` puts around its list, as COLOUR_RGB takes
  // three separate values.
  const rgb = w.add(`COLOUR_RGB('',${_reals(color).slice(1, -1)})`);
  if (as === 'curve') {
    const font = w.add("DRAUGHTING_PRE_DEFINED_CURVE_FONT('continuous')");
    return w.add(`CURVE_STYLE('',#${font},POSITIVE_LENGTH_MEASURE(0.1),#${rgb})`);
  }
  if (as === 'point') {
    return w.add(`POINT_STYLE('',.DOT.,POSITIVE_LENGTH_MEASURE(1.),#${rgb})`);
  }
  const fill = w.add(`FILL_AREA_STYLE_COLOUR('',#${rgb})`);
  const area = w.add(`FILL_AREA_STYLE('',(#${fill}))`);
  const surface = w.add(`SURFACE_STYLE_FILL_AREA(#${area})`);
  const side = w.add(`SURFACE_SIDE_STYLE('',(#${surface}))`);
  return w.add(`SURFACE_STYLE_USAGE(.BOTH.,#${side})`);
}
