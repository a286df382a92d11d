// Print programs as toolpaths, also for pages: loads no slicer.

export { GcodeParser, parseGcode } from './parse-gcode.ts';
export { ToolpathParseError } from './records.ts';
export { summarizePrint, type PrintSummary } from './summarize-print.ts';
export {
  featureKinds,
  type FeatureKind,
  type HeaderEstimate,
  type Toolpath,
  type ToolpathColumns,
  type ToolpathCoverage,
  type ToolpathEvent,
  type ToolpathLayer,
} from './toolpath.ts';
