/*
 * Produces the fixed surroundings of a drawing as flat lists of tags: header, tables, blocks and
 * objects. The header and tables depend on the drawing's extent, layers and units, whereas blocks
 * and objects are constants. The sections refer to one another through the handles in `_H`, so a
 * record and the tags pointing at it must keep using the same entry. Layer handles and the next
 * free handle come from the caller.
 */
import type { Point2 } from '../../sketches/polygons.ts';
import { _shortestText as _reprFloat } from '../../values/numbers.ts';

/*
 * What stands around the entities of a drawing, in the form of AutoCAD 2000: later programs read it, and so do the old
 * ones beside machines.
 */

/** A number that tells what is meant, and a value, with a blank between them. */
export type Tag = `${number} ${string}`;

/** Handles of what every drawing has. */
export const _H = {
  VPORTS: '1',
  LTYPES: '2',
  LAYERS: '3',
  STYLES: '4',
  VIEWS: '5',
  UCSS: '6',
  APPIDS: '7',
  DIMSTYLES: '8',
  BLOCK_RECORDS: '9',
  ROOT: 'A',
  GROUPS: 'B',
  BY_BLOCK: '10',
  BY_LAYER: '11',
  CONTINUOUS: '12',
  DASHED: '13',
  STYLE: '14',
  APPID: '15',
  DIMSTYLE: '16',
  VPORT: '17',
  /** The space that all entities belong to. */
  MODEL: '1A',
  MODEL_BEGIN: '1B',
  MODEL_END: '1C',
  PAPER: '1D',
  PAPER_BEGIN: '1E',
  PAPER_END: '1F',
} as const;

interface Box {
  readonly lo: Point2;
  readonly hi: Point2;
}

export function headerSection(drawing: {
  readonly unit: number;
  readonly metric: boolean;
  /** Whether names have characters beyond ASCII, which drawings since 2007 write as UTF-8. */
  readonly unicode: boolean;
  readonly box: Box;
  /**
   * Has to lie beyond the handles in use, those in `_H` and those of the layers included, because
   * programs number new objects from here on.
   */
  readonly nextHandle: string;
}): Tag[] {
  const corner = ([x, y]: Point2): Tag[] => [
    `10 ${_reprFloat(x)}`,
    `20 ${_reprFloat(y)}`,
    '30 0.0',
  ];
  return [
    '9 $ACADVER',
    drawing.unicode ? '1 AC1021' : '1 AC1015',
    '9 $DWGCODEPAGE',
    '3 ANSI_1252',
    '9 $HANDSEED',
    `5 ${drawing.nextHandle}`,
    '9 $INSUNITS',
    `70 ${drawing.unit}`,
    '9 $MEASUREMENT',
    `70 ${Number(drawing.metric)}`,
    '9 $EXTMIN',
    ...corner(drawing.box.lo),
    '9 $EXTMAX',
    ...corner(drawing.box.hi),
  ];
}

interface Layer {
  readonly name: string;
  /**
   * Must be the name of a row in the LTYPE table, such as `Continuous` or `DASHED`; nothing here
   * checks it.
   */
  readonly linetype: string;
  readonly handle: string;
}

export function tablesSection(drawing: {
  readonly layers: readonly Layer[];
  readonly dash: readonly [dash: number, gap: number];
  readonly box: Box;
}): Tag[] {
  const layers = drawing.layers.map(({ name, linetype, handle }): Row => [
    handle,
    `2 ${name}`,
    '70 0',
    '62 7',
    `6 ${linetype}`,
  ]);
  const text: Tag[] = ['40 0.0', '41 1.0', '50 0.0', '71 0', '42 2.5', '3 txt', '4 '];
  return [
    ...table('VPORT', _H.VPORTS, 'AcDbViewport', [
      [_H.VPORT, '2 *Active', '70 0', ...viewOf(drawing.box)],
    ]),
    ...table('LTYPE', _H.LTYPES, 'AcDbLinetype', [
      linetype(_H.BY_BLOCK, 'ByBlock', ''),
      linetype(_H.BY_LAYER, 'ByLayer', ''),
      linetype(_H.CONTINUOUS, 'Continuous', 'Solid line'),
      linetype(_H.DASHED, 'DASHED', 'Dashed __ __ __', drawing.dash),
    ]),
    ...table('LAYER', _H.LAYERS, 'AcDbLayer', layers),
    ...table('STYLE', _H.STYLES, 'AcDbTextStyle', [[_H.STYLE, '2 Standard', '70 0', ...text]]),
    ...table('VIEW', _H.VIEWS, 'AcDbView', []),
    ...table('UCS', _H.UCSS, 'AcDbUCS', []),
    ...table('APPID', _H.APPIDS, 'AcDbRegApp', [[_H.APPID, '2 ACAD', '70 0']]),
    ...table('DIMSTYLE', _H.DIMSTYLES, 'AcDbDimStyle', [[_H.DIMSTYLE, '2 Standard', '70 0']]),
    ...table('BLOCK_RECORD', _H.BLOCK_RECORDS, 'AcDbBlock', [
      [_H.MODEL, '2 *Model_Space'],
      [_H.PAPER, '2 *Paper_Space'],
    ]),
  ];
}

/**
 * The row's own handle comes first, apart from its tags, because `table` has to put the owner and
 * the class markers between them.
 */
type Row = readonly [handle: string, ...Tag[]];

/**
 * Wraps rows in the head and end of a table. Each row names the table's handle as its owner, and
 * its class marker is derived from `kind`: `AcDbLayer` gives `AcDbLayerTableRecord`. Without rows,
 * as for VIEW and UCS, the head with a count of 0 and the end remain.
 */
function table(name: string, handle: string, kind: string, rows: readonly Row[]): Tag[] {
  const isOfDimensions = name === 'DIMSTYLE'; // they have handles of their own kind
  return [
    '0 TABLE',
    `2 ${name}`,
    `5 ${handle}`,
    '330 0',
    '100 AcDbSymbolTable',
    `70 ${rows.length}`,
    ...(isOfDimensions ? (['100 AcDbDimStyleTable'] as const) : []),
    ...rows.flatMap(([own, ...tags]): Tag[] => [
      `0 ${name}`,
      `${isOfDimensions ? 105 : 5} ${own}`,
      `330 ${handle}`,
      '100 AcDbSymbolTableRecord',
      `100 ${kind}TableRecord`,
      ...tags,
    ]),
    '0 ENDTAB',
  ];
}

/** What programs show when they open the drawing: all of it. */
function viewOf({ lo, hi }: Box): Tag[] {
  const aspect = 1.5;
  // A tenth more than the box needs, whichever side is the tighter one. A box from (0, 0) to (300,
  // 100) needs max(100, 300 / 1.5) = 200, so the height is 220 around (150, 50). The tiny minimum
  // keeps the height positive when the box is a single point.
  const height = 1.1 * Math.max(hi[1] - lo[1], (hi[0] - lo[0]) / aspect, 1e-9);
  const [x, y] = [0, 1].map((axis) => (lo[axis]! + hi[axis]!) / 2) as [number, number];
  return [`12 ${_reprFloat(x)}`, `22 ${_reprFloat(y)}`, `40 ${_reprFloat(height)}`, `41 ${aspect}`];
}

function linetype(
  handle: string,
  name: string,
  text: string,
  dash?: readonly [number, number],
): Row {
  const [line, gap] = dash ?? [0, 0];
  // Gaps are written as negative lengths, yet the total length adds both as positive. A dash of 3
  // with a gap of 1.5 gives two elements, 3 and −1.5, and a total of 4.5; a solid line has no
  // elements and a total of 0.
  const pattern = dash ? [line, -gap] : [];
  return [
    handle,
    `2 ${name}`,
    '70 0',
    `3 ${text}`,
    '72 65',
    `73 ${pattern.length}`,
    `40 ${_reprFloat(line + gap)}`,
    ...pattern.flatMap((length): Tag[] => [`49 ${_reprFloat(length)}`, '74 0']),
  ];
}

export const blocksSection: readonly Tag[] = [
  ...block('*Model_Space', _H.MODEL, _H.MODEL_BEGIN, _H.MODEL_END),
  ...block('*Paper_Space', _H.PAPER, _H.PAPER_BEGIN, _H.PAPER_END, ['67 1']),
];

function block(name: string, record: string, begin: string, end: string, paper: Tag[] = []): Tag[] {
  // The begin and the end of a block are separate records with handles of their own, but share
  // these tags. `record` must be the handle that the BLOCK_RECORD table gives to the same name.
  const owner: Tag[] = [`330 ${record}`, '100 AcDbEntity', ...paper, '8 0'];
  const place: Tag[] = ['70 0', '10 0.0', '20 0.0', '30 0.0'];
  return [
    '0 BLOCK',
    `5 ${begin}`,
    ...owner,
    '100 AcDbBlockBegin',
    `2 ${name}`,
    ...place,
    `3 ${name}`,
    '1 ',
    '0 ENDBLK',
    `5 ${end}`,
    ...owner,
    '100 AcDbBlockEnd',
  ];
}

/**
 * The root dictionary points to the group dictionary by handle, and that one names the root as its
 * owner, so both links have to change together. The group dictionary itself is empty.
 */
export const objectsSection: readonly Tag[] = [
  '0 DICTIONARY',
  `5 ${_H.ROOT}`,
  '330 0',
  '100 AcDbDictionary',
  '281 1',
  '3 ACAD_GROUP',
  `350 ${_H.GROUPS}`,
  '0 DICTIONARY',
  `5 ${_H.GROUPS}`,
  `330 ${_H.ROOT}`,
  '100 AcDbDictionary',
  '281 1',
];
