export { compilePattern, type Pattern } from './pattern.ts';
export { withPatternLimits, type MatchPattern } from './pattern-limits.ts';
