export {
  createDesktopRuntimeImplementation,
  type DesktopRuntimeOptions,
} from './desktop-runtime.ts';
export { limitModels, type ModelLimits } from './limit-models.ts';
export { serveUtilityRuntime, type UtilityParentPort } from './serve-utility-runtime.ts';
