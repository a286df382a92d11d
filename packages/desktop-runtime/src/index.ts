export {
  createDesktopRuntimeImplementation,
  type DesktopRuntimeOptions,
} from './desktop-runtime.ts';
export { serveUtilityRuntime, type UtilityParentPort } from './serve-utility-runtime.ts';
