/*
 * Translates a parsed KiCad footprint into the flat list of elements that a circuit is made of.
 * Pads become ports with copper or holes, lines on the silkscreen become paths, and lines on the
 * courtyard are joined into closed shapes. Coordinates pass through `toPoint`, which turns y up
 * and rounds, so the geometry after it works with y up. Elements refer to each other by ids built
 * from a pad's index, which must therefore be the same in each function that gets it.
 */
import { membersOf, numbersOf, type Expression } from './expressions.ts';

type Element = { readonly type: string } & Record<string, unknown>;
type Point = { readonly x: number; readonly y: number };

/**
 * There is one component to a footprint, so a fixed id will do.
 */
const component = 'pcb_component_0';

/** A footprint as the circuit compiler takes it: in millimetres about its origin, with y up. */
export function convertFootprint(footprint: Expression): Element[] {
  // Pads without copper, such as openings for paste alone, are dropped before they are numbered.
  // Port and pad ids thus run from 0 without gaps. The test finds `F.Cu` as well as `*.Cu`.
  const pads = membersOf(footprint, 'pad').filter((pad) => textOf(pad, 'layers').includes('.Cu'));
  return [
    {
      type: 'source_component',
      source_component_id: 'source_component_0',
      name: 'REF**',
      ftype: 'simple_chip',
    },
    {
      type: 'pcb_component',
      pcb_component_id: component,
      source_component_id: 'source_component_0',
      center: { x: 0, y: 0 },
      layer: 'top',
      rotation: 0,
      width: 0,
      height: 0,
    },
    ...pads.flatMap((pad, index) => [
      toPort(pad, index),
      toPad(pad, index),
      ...toWings(pad, index),
    ]),
    ...membersOf(footprint, 'fp_text')
      .filter((text) => text[1] === 'reference')
      .map(toReference),
    ...linesOn(footprint, 'F.SilkS').map(({ route, width }, index) => ({
      type: 'pcb_silkscreen_path',
      pcb_silkscreen_path_id: `pcb_silkscreen_path_${index}`,
      pcb_component_id: component,
      layer: 'top',
      route,
      stroke_width: width,
    })),
    ...toCourtyard(footprint),
  ];
}

/** Where the part's model lies below "3dmodels", and how far it is moved from the footprint's origin. */
export function modelOf(footprint: Expression): { path: string; offset: readonly number[] } {
  // Only the first model counts, and the footprint must have one.
  const [model] = membersOf(footprint, 'model');
  // `${KICAD6_3DMODEL_DIR}/A.3dshapes/B.wrl` becomes `A.3dshapes/B.step`.
  const path = String(model![1])
    .replace('${KICAD6_3DMODEL_DIR}/', '')
    .replace(/\.wrl$/, '.step');
  // Old files have inches.
  const [offset] = membersOf(model!, 'offset');
  const [at] = membersOf(model!, 'at');
  // An `offset` is in millimetres already. An `at` of 0.1 becomes 2.54. Neither goes through
  // `toPoint`, so y keeps its sign here.
  const values = offset
    ? numbersOf(offset, 'xyz')
    : numbersOf(at!, 'xyz').map((value) => value * 25.4);
  return { path, offset: values };
}

function toPort(pad: Expression, index: number): Element {
  return {
    type: 'pcb_port',
    pcb_port_id: `pcb_port_${index}`,
    source_port_id: `source_port_${index}`,
    pcb_component_id: component,
    ...placeOf(pad),
    layers: pad[2] === 'smd' ? ['top'] : ['top', 'bottom'],
  };
}

function toPad(pad: Expression, index: number): Element {
  const [, name, kind, shape] = pad;
  // The third number of `at` is the angle in degrees, which is missing on pads that aren't turned.
  const turn = numbersOf(pad, 'at')[2] ?? 0;
  // The turn goes into the sizes, since the elements are given no angle: a pad of 1 by 2 at 90
  // degrees comes out as 2 by 1.
  const turned = ([x = 0, y = 0]: readonly number[]) => (turn % 180 === 0 ? [x, y] : [y, x]);
  const [width, height] = turned(numbersOf(pad, 'size')) as [number, number];
  const common = { pcb_component_id: component, ...placeOf(pad) };
  const named = {
    ...common,
    pcb_port_id: `pcb_port_${index}`,
    port_hints: name === '' ? [] : [name],
  };
  // The ratio refers to the shorter side: 0.25 on a pad of 1 by 2 is a radius of 0.25. Pads
  // without a ratio get 0, which means square corners.
  const radius = round((numbersOf(pad, 'roundrect_rratio')[0] ?? 0) * Math.min(width, height));
  if (kind === 'smd') {
    return {
      type: 'pcb_smtpad',
      pcb_smtpad_id: `pcb_smtpad_${index}`,
      ...named,
      layer: 'top',
      shape: 'rect',
      width,
      height,
      corner_radius: radius,
      rect_border_radius: radius,
    };
  }
  const drill = numbersOf(pad, 'drill');
  // A single number is the diameter of a round hole and stands for both sides. A slot has two
  // numbers, which turn with the pad.
  const [holeWidth, holeHeight] = turned([drill[0]!, drill[1] ?? drill[0]!]) as [number, number];
  const isRound = holeWidth === holeHeight;
  if (kind === 'np_thru_hole') {
    // A hole without plating connects nothing, so it takes `common` and not `named`: no port and
    // no hints.
    return {
      type: 'pcb_hole',
      pcb_hole_id: `pcb_hole_${index}`,
      ...common,
      ...(isRound
        ? { hole_shape: 'circle', hole_diameter: holeWidth }
        : { hole_shape: 'pill', hole_width: holeWidth, hole_height: holeHeight }),
    };
  }
  const hole = isRound
    ? { hole_diameter: holeWidth }
    : { hole_width: holeWidth, hole_height: holeHeight };
  const plated = {
    type: 'pcb_plated_hole',
    pcb_plated_hole_id: `pcb_plated_hole_${index}`,
    ...named,
    layers: ['top', 'bottom'],
  };
  if (shape === 'rect' || shape === 'roundrect') {
    return {
      ...plated,
      ...hole,
      shape: isRound ? 'circular_hole_with_rect_pad' : 'pill_hole_with_rect_pad',
      hole_shape: isRound ? 'circle' : 'pill',
      pad_shape: 'rect',
      rect_pad_width: width,
      rect_pad_height: height,
      rect_border_radius: radius,
      hole_offset_x: 0,
      hole_offset_y: 0,
    };
  }
  // This must come after the rectangles, or a square pad with a round hole would end up as a
  // circle.
  if (width === height && isRound) {
    return { ...plated, ...hole, shape: 'circle', outer_diameter: width };
  }
  // What is left is longer than wide or has a slot. A pill takes a width and a height even for a
  // round hole, so `hole` isn't spread here. Its rotation is 0 because `turned` has swapped the
  // sides already.
  return {
    ...plated,
    shape: 'pill',
    hole_width: holeWidth,
    hole_height: holeHeight,
    outer_width: width,
    outer_height: height,
    ccw_rotation: 0,
  };
}

/** A pad of another shape is a rectangle with more of them, which belong to the same pin. */
function toWings(pad: Expression, index: number): Element[] {
  // A pad without `primitives` has no polygons and so no wings.
  const polygons = membersOf(membersOf(pad, 'primitives')[0] ?? [], 'gr_poly');
  const center = placeOf(pad);
  return polygons.map((polygon, wing) => {
    const corners = membersOf(membersOf(polygon, 'pts')[0]!, 'xy');
    // `slice(1)` drops the leading `xy` and leaves the two coordinates.
    const points = corners.map((corner) => toPoint(corner.slice(1).map(Number)));
    // Each polygon is replaced by the box around it.
    const { left, right, low, high } = boxOf(points);
    // The copy keeps the pad's `pcb_port_id`, which ties it to the same pin, and gets an id of its
    // own. Position and size must follow the spread to replace the pad's. Corners are relative to
    // the pad: with its centre at x = 2, a polygon from 0 to 1 lies at 2.5 and is 1 wide.
    return {
      ...toPad(pad, index),
      pcb_smtpad_id: `pcb_smtpad_${index}_${wing}`,
      x: round(center.x + (left + right) / 2),
      y: round(center.y + (low + high) / 2),
      width: round(right - left),
      height: round(high - low),
    };
  });
}

function toReference(text: Expression): Element {
  const [font] = membersOf(membersOf(text, 'effects')[0]!, 'font');
  return {
    type: 'pcb_silkscreen_text',
    pcb_silkscreen_text_id: 'pcb_silkscreen_text_0',
    pcb_component_id: component,
    layer: 'top',
    font: 'tscircuit2024',
    font_size: numbersOf(font!, 'size')[0],
    anchor_position: placeOf(text),
    anchor_alignment: 'center',
    text: 'REF**',
  };
}

interface Line {
  readonly route: readonly Point[];
  readonly width: number;
}

function linesOn(footprint: Expression, layer: string): Line[] {
  // The name of the layer has to match exactly, unlike the search for copper in
  // `convertFootprint`.
  const shapes = footprint.filter(
    (member): member is Expression => Array.isArray(member) && textOf(member, 'layer') === layer,
  );
  return shapes.flatMap((shape) => {
    const route = routeOf(shape);
    // An empty list makes `flatMap` skip shapes without a route.
    return route ? { route, width: numbersOf(shape, 'width')[0]! } : [];
  });
}

function routeOf(shape: Expression): Point[] | undefined {
  const at = (name: string) => toPoint(numbersOf(shape, name));
  switch (shape[0]) {
    case 'fp_line':
      return [at('start'), at('end')];
    case 'fp_rect': {
      const [a, b] = [at('start'), at('end')];
      // The first corner is repeated to close the path. `joinLines` takes the repetition off
      // again.
      return [a, { x: a.x, y: b.y }, b, { x: b.x, y: a.y }, a];
    }
    case 'fp_circle': {
      const [center, end] = [at('center'), at('end')];
      const radius = Math.hypot(end.x - center.x, end.y - center.y);
      // A full turn gives 24 steps and 25 points, the last of which is the first again.
      return arc(center, radius, 0, 2 * Math.PI);
    }
    case 'fp_arc':
      return arcThrough(at('start'), at('mid'), at('end'));
    default:
      return undefined; // texts
  }
}

/**
 * Finds the circle through three points, with the start as the origin of the calculation. For (1,
 * 0), (0, 1) and (-1, 0), `d` is 4 and the offset (-1, 0), so the centre is (0, 0) and the turn π.
 * The points must not lie on one line, where `d` is 0 and there is no centre.
 */
function arcThrough(start: Point, middle: Point, end: Point): Point[] {
  const [bx, by] = [middle.x - start.x, middle.y - start.y];
  const [cx, cy] = [end.x - start.x, end.y - start.y];
  // The sign tells the direction: positive if the arc runs counterclockwise with y up.
  const d = 2 * (bx * cy - by * cx);
  const x = (cy * (bx * bx + by * by) - by * (cx * cx + cy * cy)) / d;
  const y = (bx * (cx * cx + cy * cy) - cx * (bx * bx + by * by)) / d;
  const center = { x: start.x + x, y: start.y + y };
  const angleOf = (point: Point) => Math.atan2(point.y - center.y, point.x - center.x);
  const turnTo = (point: Point) => {
    // Measured in the direction of the arc and brought into the range from 0 to 2π, because
    // `atan2` jumps at ±π. From 170 to -170 degrees counterclockwise is -340, which becomes 20.
    const turn = (angleOf(point) - angleOf(start)) * Math.sign(d);
    return Math.sign(d) * ((turn + 2 * Math.PI) % (2 * Math.PI));
  };
  return arc(center, Math.hypot(x, y), angleOf(start), turnTo(end));
}

/**
 * The largest angle between two neighbouring points, 15 degrees.
 */
const STEP = Math.PI / 12;

function arc(center: Point, radius: number, from: number, turn: number): Point[] {
  // At least one step, so that a turn of 0 doesn't divide by zero. Half a circle has 12 steps and
  // 13 points, both ends included.
  const steps = Math.max(1, Math.ceil(Math.abs(turn) / STEP));
  return Array.from({ length: steps + 1 }, (_, step) => {
    const angle = from + (turn * step) / steps;
    return {
      x: round(center.x + radius * Math.cos(angle)),
      y: round(center.y + radius * Math.sin(angle)),
    };
  });
}

/** The room that a part needs, as a circle, a rectangle or an outline. */
function toCourtyard(footprint: Expression): Element[] {
  const common = { pcb_component_id: component, layer: 'top' };
  // A circle on this layer settles the matter: lines beside it are ignored.
  const [circle] = membersOf(footprint, 'fp_circle').filter(
    (shape) => textOf(shape, 'layer') === 'F.CrtYd',
  );
  if (circle) {
    const center = toPoint(numbersOf(circle, 'center'));
    const end = toPoint(numbersOf(circle, 'end'));
    const radius = round(Math.hypot(end.x - center.x, end.y - center.y));
    const id = { pcb_courtyard_circle_id: 'pcb_courtyard_circle_0' };
    return [{ type: 'pcb_courtyard_circle', ...id, ...common, center, radius }];
  }
  return joinLines(linesOn(footprint, 'F.CrtYd')).map((outline, index) => {
    const { left, right, low, high } = boxOf(outline);
    // Comparing exactly works because the limits are taken from these same numbers. Four corners
    // are enough, since `joinLines` leaves out the repeated one.
    const isRectangle =
      outline.length === 4 &&
      outline.every(({ x, y }) => [left, right].includes(x) && [low, high].includes(y));
    if (!isRectangle) {
      const id = { pcb_courtyard_outline_id: `pcb_courtyard_outline_${index}` };
      return { type: 'pcb_courtyard_outline', ...id, ...common, outline };
    }
    return {
      type: 'pcb_courtyard_rect',
      pcb_courtyard_rect_id: `pcb_courtyard_rect_${index}`,
      ...common,
      center: { x: round((left + right) / 2), y: round((low + high) / 2) },
      width: round(right - left),
      height: round(high - low),
    };
  });
}

function boxOf(points: readonly Point[]) {
  const xs = points.map(({ x }) => x);
  const ys = points.map(({ y }) => y);
  const [left, right] = [Math.min(...xs), Math.max(...xs)];
  return { left, right, low: Math.min(...ys), high: Math.max(...ys) };
}

/** Joins lines that meet at their ends into closed outlines. */
function joinLines(lines: readonly Line[]): Point[][] {
  // Copies, because joining appends to the routes.
  const rest = lines.map(({ route }) => [...route]);
  const outlines: Point[][] = [];
  // Starts with the last line and extends it only at its end, until no other line touches that.
  // With ab, bc, cd and da it begins as d, a and grows to d, a, b, c, d; the repeated d is then
  // dropped, which leaves four corners.
  for (let outline = rest.pop(); outline; outline = rest.pop()) {
    for (;;) {
      const end = outline.at(-1)!;
      const next = rest.findIndex((line) => isSame(line[0]!, end) || isSame(line.at(-1)!, end));
      if (next === -1) break;
      const [line] = rest.splice(next, 1) as [Point[]];
      // A line that was drawn the other way round is reversed first. Its first point is left out,
      // as the outline already ends there.
      outline.push(...(isSame(line[0]!, end) ? line : line.toReversed()).slice(1));
    }
    // An outline that doesn't close keeps all its points.
    outlines.push(isSame(outline[0]!, outline.at(-1)!) ? outline.slice(1) : outline);
  }
  return outlines;
}

function isSame(a: Point, b: Point): boolean {
  // Ends that were calculated or rounded separately may differ in the last decimals, so anything
  // closer than 0.002 mm is one point.
  return Math.hypot(a.x - b.x, a.y - b.y) < 0.002;
}

function placeOf(expression: Expression): Point {
  return toPoint(numbersOf(expression, 'at'));
}

/** KiCad's y points down. */
function toPoint([x = 0, y = 0]: readonly number[]): Point {
  return { x: round(x), y: round(-y) };
}

function round(value: number): number {
  // `-0.00001` gives the text "-0.0000", which is read as -0; adding 0 makes it 0. Turning y over
  // does the same to a plain 0.
  return Number(value.toFixed(4)) + 0; // without -0
}

function textOf(expression: Expression, name: string): string {
  // Joins the values of the first member of that name: `F.Cu` and `F.Paste` give "F.Cu F.Paste".
  // Without such a member the text is empty and matches no layer.
  return (membersOf(expression, name)[0] ?? []).slice(1).join(' ');
}
