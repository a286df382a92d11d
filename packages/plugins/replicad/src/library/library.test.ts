/*
 * Runs modelling operations on the real library and compares volumes, areas, counts and messages
 * with values that are mostly worked out by hand. One library and its OpenCascade serve all tests,
 * so loaded fonts, listed warnings and a mocked clock outlive a test unless it resets them. Solids
 * are built anew or cloned where an operation could use them up or change them.
 */
import { readFileSync } from 'node:fs';
import { inspect } from 'node:util';
import { builtInOcctBuild, initOcct, isSound, type OpenCascadeInstance } from '@zorlen/opencascade';
import type { Drawing, FilletRadius, Shape3D, Sketch } from 'replicad';
import { expect, test, vi } from 'vitest';
import { forgetFonts } from './fonts.ts';
import { loadReplicadLibrary } from './load-library.ts';
import { createClassRules, functionRules } from './operations.ts';
import { forgetWarnings, listWarnings } from './warnings.ts';

const library = await loadReplicadLibrary(
  await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} }),
);
const { draw, drawCircle, drawRoundedRectangle, EdgeFinder, FaceFinder, importSTL } = library;
const { makeBaseBox, makeCompound, makeCylinder, measureVolume, Plane } = library;

test('every rule is for an operation that the library has', () => {
  for (const { name, classes, members } of createClassRules(library)) {
    for (const member of Object.keys(members)) {
      // Looks at the prototype's own members, so a rule for an inherited method fails unless one
      // of its classes defines that method itself.
      const isThere = classes.some(({ prototype }) => Object.hasOwn(prototype, member));
      expect(isThere, `${name}.${member}`).toBe(true);
    }
  }
  // The library may have functions without a rule, but no rule may lack its function.
  expect(Object.keys(library)).toEqual(expect.arrayContaining(Object.keys(functionRules)));
});

test('a wire skips what is no edge', () => {
  const edge = library.makeLine([0, 0, 0], [1, 0, 0]);
  const edges = [edge, false, undefined] as readonly unknown[] as (typeof edge)[];
  expect(library.assembleWire(edges).edges).toHaveLength(1);
});

test('edges are rounded by one radius, or from one to another', () => {
  // Tells the volume lost at the four upright edges, which is (4 - π) × r² × 10: about 8.6 for a
  // radius of 1 and 34.3 for 2. A radius that grows from 1 to 2 has to lie between them.
  const cutOff = (radius: FilletRadius) =>
    1000 - measureVolume(makeBaseBox(10, 10, 10).fillet(radius, (edges) => edges.inDirection('Z')));
  expect(cutOff([1, 2])).toBeGreaterThan(cutOff(1));
  expect(cutOff([1, 2])).toBeLessThan(cutOff(2));
  // The box keeps its 6 faces and gets one for each of 12 edges and 8 corners, which makes 26.
  expect(makeBaseBox(10, 10, 10).fillet([1, 1]).faces).toHaveLength(26);
  const text = '1.5' as unknown as number; // from a parameter
  expect(measureVolume(makeBaseBox(10, 10, 10).fillet(() => text))).toBeCloseTo(
    measureVolume(makeBaseBox(10, 10, 10).fillet(1.5)),
  );
});

test('edges are rounded and bevelled by exactly what fits', () => {
  const { PI } = Math;
  const top = (height: number) => (edges: typeof EdgeFinder.prototype) =>
    edges.inPlane('XY', height);
  // The radius is half of the width of 10, so nothing is left of the two flat ends.
  const lever = makeBaseBox(40, 10, 5).fillet(5, (edges) => edges.inDirection('Z'));
  // The base is a rectangle of 30 × 10 and two half discs of radius 5, at a height of 5.
  const leverVolume = 5 * (300 + 25 * PI);
  // A round of radius 1 takes 1 - π/4 of the cross-section along the rim, which is 60 mm straight
  // and 10π mm bent. At the bends, what is cut off lies inside the rim and so on a shorter way,
  // for which the last term makes up.
  const cutOffRim = (60 + 10 * PI) * (1 - PI / 4) - PI * (5 / 3 - PI / 2);
  const slot = (drawRoundedRectangle(60, 20, 10).sketchOnPlane() as Sketch).extrude(25) as Shape3D;
  const boss = makeBaseBox(20, 20, 5).fuse(makeCylinder(8, 10, [0, 0, 5]));
  // The plane at height 5 also holds the straight edges of the plate, so only the circle is kept.
  const foot = (edges: typeof EdgeFinder.prototype) => top(5)(edges).ofCurveType('CIRCLE');
  // Each size uses up a face entirely. The hollow loses 30 × 8 × 4 = 960 and two half discs of
  // radius 4, also 4 deep. The pyramid is a block of 4000 under a tip of 4000 / 3. The slot is
  // straight up to 15 mm, with half a cylinder and half a ball of radius 10 above. The chamfer of
  // the boss reaches from radius 8 to 10, the edge of its plate.
  for (const [name, solid, volume] of [
    ['lever', lever, leverVolume],
    ['lever with a round rim', lever.fillet(1, top(5)), leverVolume - cutOffRim],
    [
      'hollow lever',
      lever.shell(1, (faces) => faces.inPlane('XY', 5)),
      leverVolume - 960 - 64 * PI,
    ],
    ['ball', makeBaseBox(20, 20, 20).fillet(10), (4000 / 3) * PI],
    ['pyramid', makeBaseBox(20, 20, 20).chamfer(10, top(20)), 16000 / 3],
    ['bevelled disc', makeCylinder(15, 20).chamfer(10), (6500 / 3) * PI],
    ['slot with a round top', slot.fillet(10, top(25)), 12000 + (1500 + 2000 + 2000 / 3) * PI],
    ['boss as wide as its plate', boss.chamfer(2, foot), 2000 + (640 + 104 / 3) * PI],
  ] as const) {
    // The deviation is relative, as the thin strips that changeEdges leaves keep the volume from
    // being exact.
    expect(Math.abs(measureVolume(solid) / volume - 1), name).toBeLessThan(3e-4);
    expect(isSound(library.getOC() as OpenCascadeInstance, solid.wrapped), name).toBe(true);
  }
});

test('a fillet or chamfer that is too large names a size that fits', () => {
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0); // on a busy machine, the search would end early
  const disc = makeCylinder(15, 20);
  // Both rims are changed, and 10 + 10 uses up the height of 20. For 12, the search tries 6, 9 and
  // 10, which fit, and then 11, which doesn't.
  for (const size of [12, 15, 24]) {
    for (const verb of ['fillet', 'chamfer'] as const) {
      expect(() => disc[verb](size)).toThrow(
        `A ${verb} of ${size} mm doesn't fit at these edges. One of 10 mm does.`,
      );
    }
  }
  // The post has a radius of 1.5 and stands in the middle of a plate 6 wide, so 3 - 1.5 = 1.5 is
  // also what is left beside its foot.
  const boss = makeBaseBox(40, 6, 12).fuse(makeCylinder(1.5, 10).translate(0, 0, 12)) as Shape3D;
  expect(() => boss.fillet(6, (edges) => edges.ofCurveType('CIRCLE'))).toThrow('One of 1.5 mm');
  const plate = (drawRoundedRectangle(40, 20, 1).sketchOnPlane() as Sketch).extrude(10) as Shape3D;
  expect(() => plate.chamfer(1.5, (edges) => edges.inPlane('XY', 10))).toThrow('One of 1 mm does.');
  // The top rim asks for 18 and the lower one for 9, and both shrink by the same share. With 13
  // they take 13 + 6.5 = 19.5 of the height of 20, while 14 would take 21.
  expect(() => disc.fillet((edge) => (edge.startPoint.z > 1 ? 18 : 9))).toThrow(
    "The fillets of up to 18 mm don't fit at these edges. They do with up to 13 mm, and the others smaller alike.",
  );
  clock.mockRestore();
});

test('a fillet that would break a letter is refused, as its mesh may never end', () => {
  // Gives a function back, since toThrow has to call the failing code itself.
  const round =
    (letter: string, radius = 0.25) =>
    () => {
      const solid = library.drawText(letter, { fontSize: 12 }).sketchOnPlane() as Sketch;
      return solid.extrude(3).fillet(radius, (edges) => edges.inPlane('XY', 3));
    };
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0);
  // At letters, a larger size may fit although one in between failed, so the message doesn't call
  // the size the largest.
  expect(round('r')).toThrow('One of 0.2 mm does. A larger one may, too.');
  let minutes = 0; // so no size is found in time
  // Each look at the clock is a minute later than the one before. The limit of one second has
  // passed before the first size is tried, and the message has no size to name.
  clock.mockImplementation(() => (minutes += 1) * 60_000);
  expect(round('e')).toThrow("A fillet of 0.25 mm doesn't fit at these edges. Try a smaller size.");
  expect(round('O', 1)).toThrow("A fillet of 1 mm doesn't fit at these edges. Try a smaller size.");
  clock.mockRestore();
});

test('letters that are alike can be rounded together', () => {
  const round = (text: string) => {
    const letters = library.drawText(text, { fontSize: 12 }).sketchOnPlane() as Sketch;
    return (letters.extrude(3) as Shape3D).fillet(0.2, (edges) => edges.inPlane('XY', 3));
  };
  // A result may have as many solids as its origin, so two separate letters aren't taken for a
  // solid that fell apart.
  expect(round('nn').solids).toHaveLength(2);
  expect(measureVolume(round('nn'))).toBeCloseTo(2 * measureVolume(round('n')));
});

test('a solid that has faults already, as from a file, can be rounded', () => {
  const outline = draw().hLine(10).vLine(10).quadraticBezierCurveTo([0, 14], [5, 9]).done(); // it is open
  const solid = (outline.sketchOnPlane() as Sketch).extrude(3);
  // Makes sure that the solid counts as one with curved walls. For those, a result that is refused
  // becomes an error and isn't returned with a warning.
  expect(solid.faces.map(({ geomType }) => geomType)).toContain('EXTRUSION_SURFACE');
  expect(solid.fillet(1, (edges) => edges.inDirection('Z')).faces).toHaveLength(7);
});

test('a radius of 0 leaves edges and corners sharp', () => {
  for (const verb of ['fillet', 'chamfer'] as const) {
    const box = () => makeBaseBox(10, 10, 10);
    expect(measureVolume(box()[verb](0))).toBeCloseTo(1000);
    expect(measureVolume(box()[verb](0, (edges) => edges.inDirection('Z')))).toBeCloseTo(1000);
    // The filter has to run even where the size is 0: a plane at 11 lies above the box, and a
    // selection that finds nothing is still told.
    expect(() => box()[verb](0, (edges) => edges.inPlane('XY', 11))).toThrow(
      'no edge was selected',
    );

    // A size of 0 comes twice here, at one corner while the outline is drawn and then at all
    // corners of the finished drawing.
    const square = draw().hLine(10).customCorner(0, verb).vLine(10).hLine(-10).close();
    const plate = square[verb](0).sketchOnPlane() as Sketch;
    expect(measureVolume(plate.extrude(10))).toBeCloseTo(1000);
  }
});

test('a slot, a pocket and a hole whose size is 0 leave a part as it is', () => {
  // Starts 1 mm below the part, so that a tool 20 long reaches from -1 to 19 and through the whole
  // box of 10.
  const solidOf = (drawing: Drawing, depth: number) =>
    (drawing.sketchOnPlane('XY', -1) as Sketch).extrude(depth);
  const hole = drawCircle(0);
  const tools = {
    pocket: () => solidOf(drawRoundedRectangle(8, 8), 0),
    'pocket around an island': () => solidOf(drawRoundedRectangle(8, 8).cut(drawCircle(2)), 0),
    // The computed size in the next entry is about -5.6e-17, not 0. It has to count as nothing,
    // although sizes that are clearly below 0 are refused.
    slot: () => solidOf(drawRoundedRectangle(0, 20), 20),
    'slot of a computed size': () => solidOf(drawRoundedRectangle(0.3 - 3 * 0.1, 20), 20),
    'slot at an angle': () => solidOf(drawRoundedRectangle(20, 0).rotate(33), 20),
    hole: () => solidOf(hole.translate(2, 2), 20),
    'sketched hole': () => library.sketchCircle(0, { plane: 'XY', origin: -1 }).extrude(20),
  };
  for (const [name, tool] of Object.entries(tools)) {
    expect(measureVolume(makeBaseBox(10, 10, 10).cut(tool())), name).toBeCloseTo(1000);
  }
  // A hole without a size is cut twice, moved and unmoved, and the plate has to stay one that can
  // be extruded.
  const plate = drawRoundedRectangle(10, 10).cut(hole.translate(2, 2)).cut(hole);
  expect(measureVolume(solidOf(plate, 10))).toBeCloseTo(1000);
  // A pocket without a depth has no edges, so the fillet reports an empty selection.
  expect(() => tools.pocket().fillet(1)).toThrow('no edge was selected');
});

test('a bore whose wall is thicker than its tube is refused, and no hole of another size', () => {
  // A tube of 4 with walls of 3 on either side leaves -2 for the bore.
  const inside = 4 - 6;
  const bores = {
    circle: () => drawCircle(inside),
    'sketched circle': () => library.sketchCircle(inside),
    cylinder: () => makeCylinder(inside, 5),
    box: () => makeBaseBox(inside, 10, 5),
    'hexagonal hole': () => library.drawPolysides(inside, 6),
    hollow: () => library.makeEllipsoid(10, inside, 10),
    'sketched rectangle': () => library.sketchRectangle(10, inside),
  };
  // The message has to name the size itself, so that a model's author can find the wrong sum.
  for (const [name, bore] of Object.entries(bores)) expect(bore, name).toThrow(/below 0, .* -2 /);
  // A height is no such size: with -5, the box has 4 × 10 × 5 = 200.
  expect(measureVolume(makeBaseBox(4, 10, -5))).toBeCloseTo(200);
});

test('a cylinder with a height below 0 leads the other way', () => {
  // The vector is 2 long, which must not stretch the cylinder. Without a direction, the default
  // one is turned around as well.
  for (const direction of ['Z' as const, new library.Vector([0, 0, 2]), undefined]) {
    const bore = makeCylinder(2, -5, [0, 0, 10], direction);
    expect(measureVolume(bore)).toBeCloseTo(20 * Math.PI);
    // From 10, the bore leads down to 5 and lies in the box, so the box loses all of its 20π. Led
    // upwards, it would only touch the top.
    const drilled = makeBaseBox(10, 10, 10).cut(bore);
    expect(measureVolume(drilled)).toBeCloseTo(1000 - 20 * Math.PI);
  }
});

test('views from the opposite side are warned of, and what the warning names shows the right one', () => {
  const { drawProjection, lookFromPlane, makeBox } = library;
  const block = makeBox([0, 0, 0], [40, 30, 10]);
  // Each knob sticks out of one side and is small enough to vanish behind the block when seen from
  // the other.
  const knobs = {
    top: makeBox([2, 2, 10], [6, 6, 12]),
    bottom: makeBox([2, 2, -2], [6, 6, 0]),
    right: makeBox([40, 2, 2], [42, 6, 6]),
    left: makeBox([-2, 2, 2], [0, 6, 6]),
    front: makeBox([2, -2, 2], [6, 0, 6]),
    back: makeBox([2, 30, 2], [6, 32, 6]),
  };
  // These sides need another camera, as their own names show the opposite side. Front and back
  // aren't listed, since their names show what they say.
  const cameras = {
    top: 'XY',
    bottom: lookFromPlane('top'),
    right: 'YZ',
    left: lookFromPlane('right'),
  } as const;
  for (const [side, knob] of Object.entries(knobs) as [keyof typeof knobs, Shape3D][]) {
    // Warnings gather until they are cleared, so those of the side before would count for this
    // one.
    forgetWarnings();
    const part = block.clone().fuse(knob);
    const countLines = (shape: Shape3D, camera: Parameters<typeof drawProjection>[1]) =>
      drawProjection(shape, camera).visible.toSVGPaths().flat().length;
    // A knob that can be seen adds outlines to those of the bare block, and a hidden one adds
    // none.
    const shows = (camera: Parameters<typeof drawProjection>[1]) =>
      countLines(part, camera) > countLines(block, camera);
    const camera = side in cameras ? cameras[side as keyof typeof cameras] : side;
    expect(shows(camera), side).toBe(true);
    expect(listWarnings(), side).toEqual([]);
    // Where the name of the side is the right camera, there is no wrong view to try.
    if (camera === side) continue;
    expect(shows(side), side).toBe(false);
    const told = typeof camera === 'string' ? `write "${camera}"` : 'write lookFromPlane(';
    expect(listWarnings()[0]?.message, side).toContain(told);
  }
});

test('corners are rounded and bevelled until nothing is left of a side', () => {
  const areaOf = (drawing: Drawing) =>
    measureVolume((drawing.sketchOnPlane() as Sketch).extrude(1));
  // Four quarter discs fill π of the 2 × 2 that the corners take up. The loss grows with the
  // square of the radius: 30 × 30 with a radius of 15 keeps 225π, a full disc.
  const round = 4 - Math.PI; // what four corners lose by a radius of 1
  for (const [width, height] of [
    [40, 30],
    [30, 40],
    [30, 30],
    [42.3, 7.1],
  ] as const) {
    // Half of the shorter side is the limit, at which the rounds of two corners meet and that side
    // has no straight part.
    const radius = Math.min(width, height) / 2;
    const plate = () => drawRoundedRectangle(width, height);
    const fillet = plate().fillet(radius);
    expect(areaOf(fillet)).toBeCloseTo(width * height - round * radius ** 2, 5);
    expect([fillet.boundingBox.width, fillet.boundingBox.height]).toEqual([
      expect.closeTo(width, 4),
      expect.closeTo(height, 4),
    ]);
    // A bevel takes a triangle of r² / 2 from each of four corners, so 40 × 30 loses 450 at a size
    // of 15.
    expect(areaOf(plate().chamfer(radius))).toBeCloseTo(width * height - 2 * radius ** 2, 5);
  }
});

test('a solid that is combined with a flat shape tells how to make that solid', () => {
  // The keys are pieces of the expected messages. A drawing needs a plane first, while a sketch
  // already lies on one and only needs to be extruded.
  const tools = { 'by sketchOnPlane': drawCircle(2), 'by extrude': drawCircle(2).sketchOnPlane() };
  for (const verb of ['cut', 'fuse', 'intersect'] as const) {
    for (const [way, tool] of Object.entries(tools)) {
      const other = tool as unknown as Shape3D;
      expect(() => makeBaseBox(10, 10, 10)[verb](other)).toThrow(way);
    }
  }
});

test('a solid is hollowed out where it is opened', () => {
  const hollow = (height: number) =>
    makeBaseBox(10, 10, 10).shell(1, (faces) => faces.inPlane('XY', height));
  // Walls of 1 on four sides and a floor of 1 leave a hollow of 8 × 8 × 9, as the top is open.
  expect(measureVolume(hollow(10))).toBeCloseTo(1000 - 8 * 8 * 9);
  expect(() => hollow(11)).toThrow('Could not shell, no face was selected');
  // A finder without a condition keeps all faces, and a solid that is open everywhere has no wall
  // left.
  const everywhere = { thickness: 1, filter: new FaceFinder() };
  expect(() => makeBaseBox(10, 10, 10).shell(everywhere)).toThrow('which faces to open');
});

test.each([1, 2, 3])('a thread %d mm deep has its teeth as they are drawn', (depth) => {
  // The tooth is 2 high at its root and comes to a point at the given depth.
  const tooth = draw([0, -1]).lineTo([depth, 0]).lineTo([0, 1]).close();
  const thread = library
    .sketchHelix(4, 8, 20)
    .sweepSketch((plane) => tooth.sketchOnPlane(plane) as Sketch, { frenet: true });
  const [[left], [right]] = thread.boundingBox.bounds;
  // The points of the teeth lie at 20 + depth from the axis, so a depth of 3 gives a width of 46.
  // A tooth that tilts on its way along the helix would reach less far.
  expect(right - left).toBeCloseTo(2 * (20 + depth), 1);
});

test('a cup that becomes narrower keeps its wall up to the rim', () => {
  const outline = (size: number, radius: number, height: number) =>
    drawRoundedRectangle(size, size, radius).sketchOnPlane('XY', height) as Sketch;
  const cup = outline(40, 8, 0).loftWith(outline(20, 5, 30));
  const hollow = cup.shell(2, (faces) => faces.inPlane('XY', 30));
  expect(measureVolume(hollow)).toBeCloseTo(8908, 0);
});

test('a cone of a STEP file whose seam is off by a hair is whole', async () => {
  const file = new URL('../../../../opencascade/src/fixtures/skewed-cone.step', import.meta.url);
  const cone = await library.importSTEP(new Blob([readFileSync(file)]));
  expect(cone.mesh().faceGroups).toHaveLength(3);
});

test('a solid stays as it is when something that nearly fits into it is cut out', () => {
  const createBlock = () =>
    makeBaseBox(20, 16, 8)
      .fillet(2, (edges) => edges.inDirection('Z'))
      .cut(makeCylinder(3, 10));
  // The drill touches the side of the block at 8 + 2 = 10, where even a slight change of the
  // block's tolerances could alter the result.
  const drill = (block: Shape3D) => measureVolume(block.cut(makeCylinder(2, 20, [8, 3, -1])));
  const block = createBlock();
  // The tool is wider than the bore and off its axis by less than a millionth of a millimetre. Its
  // result is dropped, as only what happens to the block matters.
  const gap = 5e-7;
  block.cut(makeCylinder(3 + gap, 4, [gap, gap, 4]));
  // Compares exactly, with a block that was never cut, so even the last digit of the volume must
  // be the same.
  expect(drill(block)).toBe(drill(createBlock()));
});

test('edges and faces of what was joined are found in the whole', () => {
  const [base, post] = [makeBaseBox(20, 20, 10), makeBaseBox(5, 5, 10).translate(0, 0, 10)];
  const whole = base.fuse(post as Shape3D);
  // The post brings 4 edges each at its foot, its sides and its top. Those at the foot are new as
  // well, since the base had none inside its top face.
  const newEdges = new EdgeFinder().not((edges) => edges.inList(base.edges)).find(whole);
  expect(newEdges).toHaveLength(12);
  expect(new EdgeFinder().inList(post.edges).find(whole)).toHaveLength(12);
  // The bottom of the post vanishes inside the joined solid, which leaves 5 of its 6 faces.
  expect(new FaceFinder().inList(post.faces).find(whole)).toHaveLength(5);
});

test('a face is found in its plane however the solid is turned', () => {
  const degrees = Array.from({ length: 181 }, (_, index) => index);
  // Collects the angles that fail instead of stopping at the first, so that a failure shows all of
  // them.
  const hidden = degrees.filter((turn) => {
    const radians = (turn * Math.PI) / 180;
    // Turns the upward direction (0, 0, 1) about x by hand. At 90 degrees it is (0, -1, 0), and
    // the top of the plate, 2 mm from the origin, lies at y = -2.
    const [y, z] = [-Math.sin(radians), Math.cos(radians)];
    const plate = makeBaseBox(20, 10, 2).rotate(turn, [0, 0, 0], [1, 0, 0]);
    const top = new Plane([0, 2 * y, 2 * z], [1, 0, 0], [0, y, z]);
    return new FaceFinder().inPlane(top).find(plate).length !== 1;
  });
  expect(hidden).toEqual([]);
});

test('a finder tells how much it has found where one face is wanted', () => {
  const find = (height: number) =>
    new FaceFinder().inPlane('XY', height).find(makeBaseBox(2, 2, 2), { unique: true });
  expect(find(2).center.z).toBe(2);
  expect(() => find(3)).toThrow('exactly one edge or face here, but it finds 0');
});

test('a drawing stays as it was drawn', () => {
  const pen = draw().lineTo([5, 0]).lineTo([5, 5]);
  const corner = pen.done();
  const circle = drawCircle(1);
  // Taken before anything is changed, to compare with afterwards.
  const texts = [corner, circle].map((drawing) => drawing.serialize());
  // The pen goes on after done(), a curve is reversed and a bounding box is widened. None of this
  // may reach the drawings, so what they hand out has to be apart from what they keep.
  pen.lineTo([9, 9]);
  corner.blueprint.curves[0]!.reverse();
  circle.boundingBox.add(corner.boundingBox);
  expect([corner, circle].map((drawing: Drawing) => drawing.serialize())).toEqual(texts);
  expect(circle.boundingBox.width).toBeCloseTo(2, 5);
});

test('a text is in the font of the workbench until the model has loaded another', async () => {
  const heightOf = (family?: string) =>
    library.drawText('I', { fontSize: 100, fontFamily: family! }).boundingBox.height; // capitals are 69 % of it
  expect(heightOf()).toBeCloseTo(69, 1);
  // Loads a font without naming a family, which makes it the default, and then tells it by the
  // width of an "I": 1 in the thin font and 3 in the wide one.
  const write = async (fileName: string) => {
    const file = readFileSync(new URL(`./fixtures/${fileName}`, import.meta.url));
    const font = await library.loadFont(file as never);
    return { font, width: Math.round(library.drawText('I', { fontSize: 10 }).boundingBox.width) };
  };
  const thin = await write('thin.ttf');
  expect(thin.width).toBe(1);
  // The same bytes have to give the same font object, not just an equal one.
  expect((await write('thin.ttf')).font).toBe(thin.font); // by which texts are known
  expect((await write('wide.ttf')).width).toBe(3);
  const collection = '../../../../../kestrelio/src/text/fixtures/two.ttc';
  expect((await write(collection)).font.charToGlyphIndex('O')).toBe(3);
  expect(library.getFont('bold')).toBeUndefined();
  const warn = vi.spyOn(console, 'warn').mockReturnValueOnce();
  // A family that isn't loaded falls back to the default, which is the font loaded last here, not
  // that of the workbench.
  expect(heightOf('bold')).toBe(heightOf());
  expect(warn).toHaveBeenCalledWith(`The font "bold" isn't loaded: the text is in another one.`);
  warn.mockRestore();
  // Does what happens between two models. Without it, the default would still be the font loaded
  // above.
  forgetFonts();
  expect(heightOf()).toBeCloseTo(69, 1);
  await expect(library.loadFont('./wide.ttf')).rejects.toThrow(
    /^No font can be read from "\.\/wide\.ttf": .*import font from/,
  );
});

test.for([true, false])('an STL file becomes solids to work on (binary: %s)', async (binary) => {
  const box = makeBaseBox(10, 10, 10);
  // The small box lies entirely inside, so it leaves a closed hollow of 64 and a volume of 936.
  const hollow = box.cut(makeBaseBox(4, 4, 4).translate(0, 0, 3) as Shape3D);
  const solid = (await importSTL(box.clone().blobSTL({ binary }))) as Shape3D;
  // The file holds triangles, two for each side of the box, which have to be joined into 6 flat
  // faces again.
  expect(solid.faces).toHaveLength(6);
  expect(measureVolume(solid.cut(makeBaseBox(2, 2, 10)))).toBeCloseTo(960);

  const parts = makeCompound([hollow, box.translate(20, 0, 0)]);
  const { solids } = await importSTL(parts.blobSTL({ binary }));
  // The wall of the hollow is a closed body of its own in the file. It must lower the volume of
  // the first solid and not become a third one.
  expect(solids.map((part) => measureVolume(part as Shape3D))).toEqual([
    expect.closeTo(936),
    expect.closeTo(1000),
  ]);
});

test('files of another kind are told', async () => {
  const zipped = `PK\x03\x04${'7'.repeat(200)}`; // as 3MF files are
  // The first text begins as an STL file does but has no triangles.
  for (const text of ['solid', zipped]) {
    const file = new Blob([text]);
    await expect(importSTL(file)).rejects.toThrow('This is no STL file');
    await expect(library.importSTEP(file)).rejects.toThrow('This is no STEP file');
  }
});

test('bodies of an STL file that cross are joined, with their hollows left empty', async () => {
  const block = makeBaseBox(20, 20, 20);
  const hollow = block.clone().cut(makeBaseBox(10, 10, 10).translate(0, 0, 5) as Shape3D);
  // The column is 4 × 4 × 30, so 160 of it stick out above the block. In the hollow one, it also
  // fills 4 × 4 × 10 of the empty space, which adds another 160.
  for (const [part, volume] of [
    [block, 8000 + 160],
    [hollow, 7000 + 160 + 160],
  ] as const) {
    const parts = makeCompound([part, makeBaseBox(4, 4, 30)]);
    const joined = (await importSTL(parts.blobSTL({ binary: true }))) as Shape3D;
    expect(measureVolume(joined)).toBeCloseTo(volume);
    // Cutting the column out again takes its full 480, so none of it may have been left empty
    // where the bodies crossed.
    expect(measureVolume(joined.cut(makeBaseBox(4, 4, 30)))).toBeCloseTo(volume - 16 * 30);
  }
});

test('bodies of an STL file that lie in one another are one solid, but for hollows', async () => {
  // Puts the middle of each block at a height of 10, whatever its size, so that smaller ones lie
  // in the centre of larger ones.
  const block = (size: number, x = 0) =>
    makeBaseBox(size, size, size).translate(x, 0, 10 - size / 2) as Shape3D;
  // A block inside a full one adds nothing. One of 2 inside a hollow of 10 adds its 8 to the 7000.
  // Two that almost coincide count once, not twice.
  for (const [parts, volume] of [
    [[block(20), block(10)], 8000],
    [[block(20).cut(block(10)), block(2)], 7000 + 8],
    [[block(20), block(20, 1e-4)], 8000],
  ] as const) {
    const solid = (await importSTL(makeCompound([...parts]).blobSTL({ binary: true }))) as Shape3D;
    expect(measureVolume(solid)).toBeCloseTo(volume, 1);
    // The tool begins at x = 0 and takes the right half. As the parts are alike on both sides,
    // half of the volume has to be left, which shows that the solid can be worked on.
    const left = solid.cut(makeBaseBox(20, 20, 20).translate(10, 0, 0) as Shape3D);
    expect(measureVolume(left)).toBeCloseTo(volume / 2, 1);
  }
});

test('an STL file whose corners are a hair apart is a solid', async () => {
  const file = await makeBaseBox(20, 20, 20).blobSTL({ binary: true }).arrayBuffer();
  const view = new DataView(file);
  for (let corner = 0; corner < 36; corner += 1) {
    // A binary file has 84 bytes before its triangles, which take 50 each: 12 for the normal, 12
    // for each corner and 2 more. Corner 4 is the second one of the second triangle, at 84 + 50 +
    // 12 + 12 = 158.
    const at = 84 + Math.floor(corner / 3) * 50 + 12 + (corner % 3) * 12;
    // Moves x at every other corner only, so corners that were the same point no longer match
    // exactly.
    view.setFloat32(at, view.getFloat32(at, true) + 0.0005 * (corner % 2), true);
  }
  expect(measureVolume((await importSTL(new Blob([file]))) as Shape3D)).toBeCloseTo(8000, 0);
});

test('an STL file may have no normals and even sizes, which look like a text', async () => {
  // All sides lie at 8 or 38. As 32-bit numbers these are 0x41000000 and 0x42180000, without a
  // byte above 0x7F, so the bytes alone don't show that the file is binary.
  const box = makeBaseBox(30, 30, 30).translate(23, 23, 8);
  const file = await box.blobSTL({ binary: true }).arrayBuffer();
  // The title and the normals are cleared too, as a normal of -1 would bring bytes above 0x7F.
  new Uint8Array(file, 0, 80).fill(0);
  for (let at = 84; at < file.byteLength; at += 50) new Uint8Array(file, at, 12).fill(0);
  expect(measureVolume((await importSTL(new Blob([file]))) as Shape3D)).toBeCloseTo(27_000, 0);
});

test('an STL file may have a second block without a title', async () => {
  const [first, second] = await Promise.all(
    [0, 20].map((x) =>
      makeBaseBox(10, 10, 10).translate(x, 0, 0).blobSTL({ binary: true }).arrayBuffer(),
    ),
  );
  // The second block has 80 blanks for its title, and its slice begins at byte 80, where the count
  // of its triangles stands.
  const { solids } = await importSTL(new Blob([first!, ' '.repeat(80), second!.slice(80)]));
  expect(solids).toHaveLength(2);
});

test('rectangles may be as wide as their round ends', () => {
  const { drawRoundedRectangle, measureVolume, sketchRoundedRectangle } = library;
  // The two round ends of radius 5 make one full disc, which is taken off below so that only the
  // straight part is compared.
  const round = Math.PI * 25;
  const areas = [
    drawRoundedRectangle(10, 40, 5).sketchOnPlane(),
    drawRoundedRectangle(10, 40, { rx: 5, ry: 5 }).sketchOnPlane(),
    sketchRoundedRectangle(10, 40, 5),
    drawRoundedRectangle(10, 10, 8).sketchOnPlane(),
  ].map((sketch) => measureVolume((sketch as Sketch).extrude(1)));
  // Between the ends lie 10 × 30 = 300. A radius of 8 is too large for a square of 10 and counts
  // as 5, so only the disc is left.
  expect(areas.map((area) => area - round)).toEqual(
    [300, 300, 300, 0].map((area) => expect.closeTo(area, 6)),
  );
});

test('finders pass over edges without a length, which fillets leave', () => {
  const box = makeBaseBox(60, 20, 8);
  const boss = makeCylinder(15, 20, [-30, 0, -6]);
  const rounded = box.fuse(boss).fillet(1, (edges) => edges.inPlane('XY', 8));
  const logged = vi.spyOn(console, 'error').mockReturnValue();
  // The rim of the boss at 14 is the one edge there, and the search has to pass the edges without
  // a length on its way.
  expect(new EdgeFinder().inPlane('XY', 14).find(rounded)).toHaveLength(1);
  expect(logged).not.toHaveBeenCalled();
  logged.mockRestore();
});

test('what a model logs is told by its size or place', () => {
  const shelf = makeBaseBox(774, 294, 19);
  const used = shelf.clone();
  // Moving a solid uses it up, so it has no size to tell any more and is logged by its name alone.
  used.translate(1, 2, 3);
  // The copy lies 50 higher than a shelf that is 19 thick, so they share nothing, and the result
  // has no size either.
  const nothing = shelf.clone().intersect(shelf.clone().translate(0, 0, 50) as Shape3D);
  const logged = {
    'Solid { width: 774, height: 294, depth: 19 }': shelf,
    'BoundingBox { width: 774, height: 294, depth: 19 }': shelf.boundingBox,
    'Vector { x: 0, y: 0, z: 9.5 }': new library.Vector([0, 0, 9.5]),
    'Plane { origin: Vector { x: 0, y: 0, z: 5 }, normal: Vector { x: 0, y: 0, z: 1 } }':
      library.makePlane('XY', 5),
    'Drawing { width: 6, height: 4 }': library.drawRectangle(6, 4),
    Drawing: new library.Drawing(),
    Solid: used,
    Compound: nothing,
  };
  // The keys are the expected texts, so both lists have the same order and a difference shows
  // which text is wrong.
  expect(Object.values(logged).map((each) => inspect(each))).toEqual(Object.keys(logged));
});
