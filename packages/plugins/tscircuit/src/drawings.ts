/*
 * Turns circuit JSON into SVG text with a library that is loaded when a drawing is asked for, and
 * then patches the text that comes back. A schematic gets a view box. A board also gets the matrix
 * from millimetres to places in the drawing, and then its own outline as its ground. The patches
 * are plain text edits that read sizes from the root tag, and a patch leaves the SVG as it is when
 * it lacks what it needs. For the dark theme, elements are recoloured in copies before the
 * conversion, so the caller's circuit stays unchanged.
 */
import { loadDrawings } from '../libraries/index.js';
import { boardColorsOf, css, lighten, type Color } from './board/colors.ts';
import { finishes } from './board/finishes.ts';
import {
  elementsOf,
  isPoint,
  numberAt,
  pointsOf,
  type CircuitElement,
  type CircuitJson,
} from './circuit-json.ts';
import type { PcbOptions, SchematicOptions } from './options.ts';

/** Draws one sheet, or the whole schematic. */
export async function drawSchematic(
  circuitJson: CircuitJson,
  { theme }: SchematicOptions,
  sheetId: string | undefined,
): Promise<string> {
  const { convertCircuitJsonToSchematicSvg: convert } = await loadDrawings();
  const isDark = theme === 'dark';
  return withViewBox(
    convert(isDark ? circuitJson.map(withDarkColor) : circuitJson, {
      ...(sheetId !== undefined && { schematicSheetId: sheetId }),
      ...(isDark && { colorOverrides: { schematic: darkSchematic } }),
    }),
  );
}

/**
 * Three of these colours also feed darkColors below, so a new label_local, reference or pin colour
 * changes the texts and lines that are recoloured there, too.
 */
const darkSchematic = {
  background: '#1e2024',
  sheet_background: '#1e2024',
  worksheet: '#7a7f8a',
  sheet: '#7a7f8a',
  component_body: '#2c3038',
  component_outline: '#e08a7a',
  pin: '#e08a7a',
  pin_name: '#8ec6c9',
  pin_number: '#e08a7a',
  no_connect: '#e08a7a',
  reference: '#8ec6c9',
  sheet_name: '#8ec6c9',
  value: '#8ec6c9',
  wire: '#74c98a',
  wire_crossing: '#1e2024',
  junction: '#74c98a',
  label_local: '#d8dbe2',
  label_global: '#e08a7a',
  label_hier: '#d6b36a',
  label_background: '#2c3038',
  net_name: '#d8dbe2',
  note: '#8fa8e0',
  table: '#7a7f8a',
};

/** The compiler gives texts and lines dark colours of its own, which the palette doesn't reach. */
const darkColors = new Map<unknown, string>([
  ['#000000', darkSchematic.label_local],
  ['#006464', darkSchematic.reference],
  ['rgb(132, 0, 0)', darkSchematic.pin],
]);

function withDarkColor(element: CircuitElement): CircuitElement {
  // False or undefined for elements outside the schematic and for colours that the map lacks, and
  // such elements pass through as they are. A text in '#000000' becomes '#d8dbe2', while an orange
  // one stays orange.
  const color = element.type.startsWith('schematic_') && darkColors.get(element['color']);
  return color ? { ...element, color } : element;
}

export async function drawPcb(
  circuitJson: CircuitJson,
  { palette, pinNumbers }: PcbOptions,
): Promise<string> {
  const { convertCircuitJsonToPcbSvg: convert } = await loadDrawings();
  const svg = convert(circuitJson, {
    showPinNumbers: pinNumbers,
    matchBoardAspectRatio: true,
    drawPaddingOutsideBoard: false,
    ...(palette === 'fabrication' && fabricationPalette(circuitJson)),
  });
  // The order matters: withBoardShape reads the matrix from the root tag, so withPcbScale has to
  // come first and add it where the library gave none.
  return withBoardShape(withPcbScale(withViewBox(svg), circuitJson), circuitJson);
}

/** The library fills the whole picture, so what lies beside a round board would seem to lie on it. */
function withBoardShape(svg: string, circuitJson: CircuitJson): string {
  const outline = pointsOf(elementsOf(circuitJson, 'pcb_board')[0]?.['outline']);
  const matrix = /data-real-to-screen-transform="matrix\(([^)]+)/.exec(rootOf(svg))?.[1];
  const [scaleX, , , scaleY, offsetX, offsetY] = matrix?.split(',').map(Number) ?? [];
  // Without a matrix the list above is empty and offsetY is undefined, so the rectangle stays.
  // Fewer than three corners enclose no area.
  if (outline.length < 3 || offsetY === undefined) return svg;
  const places = outline.map(({ x, y }) => `${x * scaleX! + offsetX!} ${y * scaleY! + offsetY}`);
  // The rectangle becomes a path such as M0 0L800 0L800 533Z and keeps its class. The space before
  // the names in the second pattern saves attributes such as stroke-width from being dropped.
  return svg.replace(/<rect class="boundary"[^>]*>/, (rectangle) =>
    rectangle
      .replace('<rect', `<path d="M${places.join('L')}Z"`)
      .replaceAll(/ (?:x|y|width|height)="[^"]*"/g, ''),
  );
}

/** The colours of the finished board, seen from above. */
function fabricationPalette(circuitJson: CircuitJson): object {
  const { maskColor, bottomMaskColor, silkColor, bottomSilkColor } = boardColorsOf(
    elementsOf(circuitJson, 'pcb_board')[0],
  );
  const sides = (top: Color, bottom: Color) => ({ top: css(top), bottom: css(bottom) });
  const gold = finishes.enig.color;
  const covered = sides(lighten(maskColor, 0.16), lighten(bottomMaskColor, 0.16));
  return {
    showSolderMask: true,
    layer: 'top',
    backgroundColor: css(maskColor),
    colorOverrides: {
      copper: sides(gold, lighten(gold, 0.15)),
      soldermask: sides(maskColor, bottomMaskColor),
      soldermaskOverCopper: covered,
      soldermaskWithCopperUnderneath: covered,
      silkscreen: sides(silkColor, bottomSilkColor),
      substrate: 'rgb(201, 172, 120)',
      drill: 'rgb(28, 28, 30)',
      boardOutline: 'rgba(255, 255, 255, 0.35)',
    },
  };
}

/** Lets the drawing scale with the place where it is shown. */
export function withViewBox(svg: string): string {
  const root = rootOf(svg);
  const width = attributeOf(root, 'width');
  const height = attributeOf(root, 'height');
  if (root.includes(' viewBox=') || width === undefined || height === undefined) return svg;
  return addAttribute(svg, `viewBox="0 0 ${width} ${height}"`);
}

/** Tells how millimetres on the board, whose y points up, become places in the drawing. */
export function withPcbScale(svg: string, circuitJson: CircuitJson): string {
  const [board] = elementsOf(circuitJson, 'pcb_board');
  const root = rootOf(svg);
  const svgWidth = Number(attributeOf(root, 'width') ?? 0);
  if (!board || !(svgWidth > 0) || root.includes('data-real-to-screen-transform')) return svg;

  const outline = pointsOf(board['outline']);
  const center = isPoint(board['center']) ? board['center'] : { x: 0, y: 0 };
  const [width, height] = [numberAt(board, 'width') ?? 0, numberAt(board, 'height') ?? 0];
  const xs = [center.x - width / 2, center.x + width / 2];
  const { minX, maxX, maxY } =
    outline.length > 0
      ? {
          minX: Math.min(...outline.map(({ x }) => x)),
          maxX: Math.max(...outline.map(({ x }) => x)),
          maxY: Math.max(...outline.map(({ y }) => y)),
        }
      : { minX: xs[0]!, maxX: xs[1]!, maxY: center.y + height / 2 };
  // Written as a negation so that NaN is refused as well as a width of zero, which would make the
  // scale infinite.
  if (!(maxX > minX)) return svg;
  const scale = svgWidth / (maxX - minX);
  // The second scale is negative since y points down in the drawing. A board of 30 by 20 mm around
  // 0, 0 in a drawing 800 wide gets the scale 26.67 and the offsets 400 and 266.67.
  const matrix = [scale, 0, 0, -scale, -minX * scale, maxY * scale].map((value) => value + 0);
  return addAttribute(svg, `data-real-to-screen-transform="matrix(${matrix.join(',')})"`);
}

function rootOf(svg: string): string {
  // Attributes are sought in the root tag alone, or the width of an inner element could pass for
  // that of the drawing.
  return svg.slice(0, svg.indexOf('>'));
}

/** The attribute's number; undefined for a value with a unit. */
function attributeOf(root: string, name: string): string | undefined {
  return new RegExp(` ${name}="([\\d.]+)"`).exec(root)?.[1];
}

function addAttribute(svg: string, attribute: string): string {
  // A function as the replacement keeps a $ in the attribute from being read as a replacement
  // pattern.
  return svg.replace('<svg ', () => `<svg ${attribute} `);
}
