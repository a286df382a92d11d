/*
 * Writes bodies, curves, points and planes as the text of a STEP file. What is passed in is
 * flattened to a list and checked before anything is written. The items then go through one
 * `_Writer`, whose ids tie them together: bodies become products first, then the loose items by
 * label. Styles come last, because they refer to ids that were collected in the shared `styled`
 * list on the way. A body that the exact writer refuses is written a second time as NURBS.
 */
import { _Body } from '../../topology/body.ts';
import { ModelingError } from '../../kernel/errors.ts';
import { scope } from '../../kernel/handles.ts';
import { _isCrash } from '../../kernel/native-failures.ts';
import { _opts, declareOptions } from '../../kernel/options.ts';
import { _warn } from '../../kernel/warnings.ts';
import { _cellSources, _sourceLabel } from '../../parts/cells.ts';
import { Part } from '../../bodies/part.ts';
import { Edge } from '../../topology/edge.ts';
import { Face } from '../../topology/face.ts';
import { Vertex } from '../../topology/vertex.ts';
import { Wire } from '../../topology/wire.ts';
import { toRgb } from '../../values/colours.ts';
import { _isInProject, _writeFile } from '../../values/files.ts';
import { Plane } from '../../values/plane.ts';
import { _typeName } from '../../values/text.ts';
import { Vector } from '../../values/vector.ts';
import { version } from '../../version.ts';
import { type Writable, _isList, _withArticle } from '../items.ts';
import { _BodyWriter, _NeedsNurbs } from './body-writer.ts';
import { _writeCurve } from './curve-writer.ts';
import { _reals, _refs, _s } from './literals.ts';
import { StepCurve, StepFrame, StepModel, StepPoint } from './model.ts';
import { _ProductWriter } from './products.ts';
import { type _StyledItem, _writeStyles } from './styles.ts';
import { _Writer } from './writer.ts';

type LooseItem = StepFrame | StepCurve | StepPoint;
type StepItem = _Body | LooseItem;

/** What a STEP file can hold: bodies, curves, points and coordinate systems, or lists of them. */
export type StepWritable =
  | Writable
  | StepModel
  | StepItem
  | Plane
  | Vector
  | Iterable<StepWritable>;

declareOptions('toStep', 1, []);
declareOptions('exportStep', 2, []);

/** The text of a STEP file, which other CAD programs open as exact solids with their names and colours. */
export function toStep(shapes: StepWritable, options?: object | null): string {
  _opts('toStep', options, arguments.length);
  // The header holds the time to the second, so two calls with the same shapes can give different
  // texts.
  return scope(() => writeStep(shapes, 'toStep', new Date()));
}

export function exportStep(shapes: StepWritable, path: string, options?: object | null): void {
  _opts('exportStep', options, arguments.length);
  // A model writes its files at every run: only another shape should change them.
  const time = new Date(_isInProject(path) ? 0 : Date.now());
  // The text is complete before the file is touched: an export that fails here never gets to the
  // write.
  const text = scope(() => writeStep(shapes, 'exportStep', time));
  _writeFile(path, text, 'exportStep');
}

function writeStep(shapes: unknown, what: string, time: Date): string {
  const items = _stepItems(shapes).map((item) => writableItem(item, what));
  if (items.length === 0) throw new RangeError(`${what}: nothing to write`);
  const w = new _Writer();
  const products = new _ProductWriter(w);
  const styled: _StyledItem[] = [];
  // One placement at the origin serves the representations of all products.
  const origin = w.axis2([0, 0, 0], [0, 0, 1], [1, 0, 0]);
  const bodies = items.filter((item) => item instanceof _Body);
  for (const [index, body] of bodies.entries()) {
    // Unnamed bodies are numbered by their place among all bodies: the second is `part_2` even if
    // the first has a name.
    const label = body.name || `part_${index + 1}`;
    // The same split as in `itemsOf`, which writes solids for a `Part` and a sheet for other
    // bodies. The two have to agree, or the representation would not fit its items.
    const representation =
      body instanceof Part
        ? 'ADVANCED_BREP_SHAPE_REPRESENTATION'
        : 'MANIFOLD_SURFACE_SHAPE_REPRESENTATION';
    products.add(label, representation, [origin, ...itemsOf(w, body, label, styled)]);
  }
  const others = items.filter((item): item is LooseItem => !(item instanceof _Body));
  // A loose item goes under its product, or else under its own name. Items that have neither share
  // one group, which is written as `geometry`.
  for (const [label, ofProduct] of Map.groupBy(others, ({ product, name }) => product || name)) {
    const [representation, written] = writeLooseItems(w, ofProduct, styled);
    products.add(label || 'geometry', representation, [origin, ...written]);
  }
  _writeStyles(w, styled, products.context);
  return w.text(header(time));
}

function header(time: Date): string[] {
  // The first 19 characters of the ISO time are the date and the time to the second, without the
  // fraction and the zone.
  return [
    "FILE_DESCRIPTION((''),'2;1');",
    `FILE_NAME('','${time.toISOString().slice(0, 19)}',(''),(''),'kestrelio ${version}','kestrelio','');`,
    "FILE_SCHEMA(('AUTOMOTIVE_DESIGN { 1 0 10303 214 1 1 1 1 }'));",
  ];
}

/** What to write, one after the other. Values that can't be written are among them. */
export function _stepItems(shapes: unknown): unknown[] {
  // Faces are no items of their own: the shell made from one passes as a body further on.
  if (shapes instanceof Face) return [shapes.toShell()];
  if (shapes instanceof Edge || shapes instanceof Wire) return [new StepCurve('', shapes)];
  if (shapes instanceof Vertex) return [new StepPoint('', shapes.point)];
  if (shapes instanceof Vector) return [new StepPoint('', shapes)];
  if (shapes instanceof Plane) return [new StepFrame('', shapes)];
  // A model is taken apart, so that what was read can be written again. Its notes on skipped
  // bodies are not carried over.
  if (shapes instanceof StepModel) {
    const { bodies, frames, curves, points } = shapes;
    return [...bodies, ...frames, ...curves, ...points];
  }
  // Nested lists are flattened in order. A value of an unknown kind is passed on as it is, for
  // `writableItem` to refuse by name.
  return _isList(shapes) ? Array.from(shapes).flatMap(_stepItems) : [shapes];
}

function writableItem(item: unknown, what: string): StepItem {
  const kinds = [_Body, StepFrame, StepCurve, StepPoint];
  if (kinds.some((kind) => item instanceof kind)) return item as StepItem;
  throw new TypeError(
    `${what} writes parts, sheets, faces, curves, points and planes, not ${_withArticle(_typeName(item))}`,
  );
}

/** The solids or the sheet of a body. Their colours, and those of its faces, go to `styled`. */
function itemsOf(w: _Writer, body: _Body, label: string, styled: _StyledItem[]): number[] {
  const cellLabels = body instanceof Part ? _cellLabels(body, label) : null;
  const names = cellLabels?.map(([name]) => name) ?? null;
  // Makes a new writer for each attempt, since a writer works on one `_brep` and the second
  // attempt has that of the converted body.
  const write = (exact: _Body) => {
    const writer = new _BodyWriter(w, exact._brep);
    const items = body instanceof Part ? writer.solids(label, names) : writer.sheets(label);
    return { writer, items };
  };
  const { writer, items } = withNurbsFallback(body, label, write);
  for (const [at, item] of items.entries()) {
    // `writer.cells` leads from an item to the cell it came from, and so to that cell's colour.
    // Without cell labels the body's own colour serves.
    const [, color] = cellLabels?.[writer.cells[at]!] ?? [label, body.color];
    if (color) styled.push([item, toRgb(color as string), 'surface']);
  }
  // Sorted by face index, so the styles don't depend on the order in which the faces were written.
  // A face may have been written as several items, and each of them gets the colour.
  for (const [face, written] of [...writer.faceItems].toSorted(([a], [b]) => a - b)) {
    const color = writer.faceColors[face];
    if (color) styled.push(...written.map((item) => [item, color, 'surface'] as const));
  }
  return items;
}

function withNurbsFallback<Result>(
  body: _Body,
  label: string,
  write: (body: _Body) => Result,
): Result {
  try {
    return write(body);
  } catch (failure) {
    // Only this failure asks for a conversion. Others would come back with the converted body or
    // have nothing to do with its geometry, so they pass through.
    if (!(failure instanceof _NeedsNurbs)) throw failure;
    _warn(
      `export STEP: '${label}' has ${failure.message}, which STEP cannot hold as the kernel does: the body is written converted to NURBS (toNurbs), which approximates them`,
    );
  }
  const converted = body.toNurbs();
  try {
    return write(converted);
  } finally {
    // The converted body is gone once this returns, after a failure too, so the result of `write`
    // must not need it any more.
    converted.dispose();
  }
}

/** The names and colours of a merged part's cells, from the parts that went into each; else null. */
export function _cellLabels(
  part: Part,
  label: string,
): readonly (readonly [name: string | null, color: unknown])[] | null {
  try {
    const sources = _cellSources(part);
    return sources?.map((ofCell) => _sourceLabel([...ofCell], label, part.color)) ?? null;
  } catch (failure) {
    // Labels are an extra: where the sources can't be told, null lets the part be written under
    // its own label and colour. A crash is passed on even if its error is of an expected kind.
    const isExpected = failure instanceof ModelingError || failure instanceof RangeError;
    if (!isExpected || _isCrash(failure)) throw failure;
    return null;
  }
}

/** Coordinate systems, curves and points. */
function writeLooseItems(
  w: _Writer,
  items: readonly LooseItem[],
  styled: _StyledItem[],
): readonly [representation: string, items: number[]] {
  // Kept apart because curves and points are gathered into one set, while frames stand in the
  // representation by themselves.
  const frames: number[] = [];
  const geometry: number[] = [];
  for (const item of items) {
    const name = _s(item.name);
    let id: number;
    if (item instanceof StepFrame) {
      const { origin, zDir, xDir } = item.plane;
      id = w.axis2(origin.toArray(), zDir.toArray(), xDir.toArray(), name);
      frames.push(id);
    } else if (item instanceof StepCurve) {
      id = _writeCurve(w, item.shape, name);
      geometry.push(id);
    } else {
      const coordinates = _reals(item.point.toArray());
      id = w.add(`CARTESIAN_POINT(${name},${coordinates})`);
      geometry.push(id);
    }
    if (item.color) styled.push([id, item.color, item instanceof StepPoint ? 'point' : 'curve']);
  }
  // With frames alone there is nothing to gather, and an empty set is avoided. One frame and three
  // points, on the other hand, give two items: the frame and a set of three.
  if (geometry.length === 0) return ['SHAPE_REPRESENTATION', frames];
  const set = w.add(`GEOMETRIC_CURVE_SET('',${_refs(geometry)})`);
  return ['GEOMETRICALLY_BOUNDED_WIREFRAME_SHAPE_REPRESENTATION', [...frames, set]];
}
