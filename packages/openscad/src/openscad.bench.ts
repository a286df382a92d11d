// Aims: a plate with 200 rounded holes in less than half the time that OpenSCAD takes (see the comparison in
// `scripts`), and after a change of one parameter in a tenth of that.
import { OpenScadEngine } from './engine.ts';

const source = `
  text = "A";
  module hole() minkowski() { cylinder(r = 2, h = 6, $fn = 32); sphere(1, $fn = 16); }
  difference() {
    cube([210, 110, 5]);
    for (x = [0 : 19], y = [0 : 9]) translate([10 + x * 10, 10 + y * 10, -1]) hole();
  }
  translate([0, 120, 0]) linear_extrude(2) text(text, size = 20);`;

const engine = new OpenScadEngine();
for (const [what, text, includeEdges] of [
  ['from nothing', '"A"', false],
  ['with its edges', '"A"', true],
  ['with another text', '"B"', true],
] as const) {
  const start = performance.now();
  const { triangleCount } = await engine.renderToGlb(source, {
    files: new Map(),
    binaryFiles: new Map(),
    parameters: new Map([['text', text]]),
    includeEdges,
  });
  const time = performance.now() - start;
  console.log(
    `plate with 200 rounded holes ${what}: ${time.toFixed(0)} ms (${triangleCount} triangles)`,
  );
}

const steps = `function fibonacci(n) = n < 2 ? n : fibonacci(n - 1) + fibonacci(n - 2);
  x = fibonacci(27);`;
const start = performance.now();
await engine.renderToGlb(steps, {
  files: new Map(),
  binaryFiles: new Map(),
  parameters: new Map(),
  includeEdges: false,
});
console.log(`832,000 calls of a function: ${(performance.now() - start).toFixed(0)} ms`);
