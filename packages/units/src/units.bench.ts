/*
 * Times unit admission and text parsing, printing the mean milliseconds per round. Order matters:
 * the first call takes the cost of the tables, and the single round over 1,000 codes has to
 * precede the repeated ones to count as cold.
 */
import { admitUnit, parseInput } from './index.ts';

const prefixes = ['', 'k', 'c', 'm', 'u', 'n', 'p', 'M', 'G', 'T'];
const bases = ['m', 's', 'N', 'Pa', 'J', 'W', 'V', 'A', 'Hz', 'K'];
const forms = ['', '2', '/s', '/m2', '.s', '.m/s2', '/(m.K)', '-1', '/min', '.kg/(m3.s)'];
const codes = prefixes.flatMap((prefix) =>
  bases.flatMap((base) => forms.map((form) => prefix + base + form)),
);

measure('first unit, which builds the tables', 1, () => admitUnit('mm'));
measure('1,000 different units, cold', 1, admitAll);
measure('1,000 different units', 20, admitAll);
measure('1,000 texts such as "1.5 mm"', 20, () => {
  for (let index = 0; index < 1000; index++) parseInput({ text: `${index / 2} mm` });
});

function admitAll(): void {
  for (const code of codes) {
    // A refusal can return early, so counting one would make admission look faster than it is.
    if (admitUnit(code).status !== 'success') throw new Error(`"${code}" was refused.`);
  }
}

function measure(name: string, rounds: number, work: () => unknown): void {
  const start = performance.now();
  for (let round = 0; round < rounds; round++) work();
  const milliseconds = (performance.now() - start) / rounds;
  console.log(`${name.padEnd(40)} ${milliseconds.toFixed(1).padStart(7)} ms`);
}
