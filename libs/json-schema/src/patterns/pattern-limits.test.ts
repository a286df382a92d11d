/*
 * Holds step estimates against a budget from both sides: ordinary patterns stay below it, runaway
 * ones exceed it and still come back. The budget repeats the unexported MAX_UNGUARDED_STEPS of
 * pattern-limits.ts, so the two change together.
 */
import { expect, test } from 'vitest';
import { compilePattern, withPatternLimits } from './index.ts';

function answerOf(source: string, text: string): boolean | undefined {
  const pattern = compilePattern(source);
  // Returning undefined here would look like a match that was given up.
  if (pattern === undefined) throw new Error(`${source} is no expression`);
  return withPatternLimits((matches) => matches(pattern, text));
}

// What a search may cost without a guard; the estimates decide who needs one.
const affordable = 5_000_000;

test.for<[source: string, length: number]>([
  ['^[a-z]+(-[a-z0-9]+)*$', 500],
  [String.raw`^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)(-[\w.]+)?$`, 10_000],
  [String.raw`^(?:[^\\"]|\\.)*$`, 10_000],
  [String.raw`^[^@]+@[^@]+\.[a-z]{2,}$`, 500],
  [String.raw`^(?=.*[A-Z])(?=.*\d).{8,}$`, 10_000],
  [String.raw`^\p{L}+( \p{L}+)*$`, 500],
])('%s needs no guard', ([source, length]) => {
  expect(compilePattern(source)?.estimateSteps(length)).toBeLessThan(affordable);
});

test.for<[source: string, text: string]>([
  ['^(a+)+$', 'a'],
  ['(a|a)*b', 'a'],
  ['^(?:a?){30}a{30}$', 'a'],
  [String.raw`^(\w+\s?)*$`, 'a'],
  [String.raw`(.*)\1x(.*)*y`, 'a'],
  ['^(?:(?:a*)*b)*$', 'a'],
  ['(?=(a+)+$)', 'a'],
  [String.raw`^(([a-z])+.)+[A-Z]([a-z])+$`, 'a'],
])('%s can run for ever, and is stopped', ([source, letter]) => {
  expect(compilePattern(source)?.estimateSteps(60)).toBeGreaterThan(affordable);
  const text = `${letter.repeat(60)}!`;
  // No text here matches, so true is the one wrong answer; time decides between the others.
  expect([undefined, false]).toContain(answerOf(source, text));
});

test('counts what a lookahead reads each time that a repetition gives way', () => {
  // The length counts as 16,384, so the group can end in 16,385 ways, and the lookahead costs
  // about 32,770 steps after each: over 500 million.
  const pattern = compilePattern(String.raw`^(a\w)*(?!a*)`);
  expect(pattern?.estimateSteps(10_000)).toBeGreaterThan(affordable);
});
