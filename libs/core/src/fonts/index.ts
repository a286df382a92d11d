export { copySingleFont, joinTables } from './font-files.ts';
export { shapeLine, turnLine, type FontSource, type ShapedLetter } from './text-shaping.ts';
