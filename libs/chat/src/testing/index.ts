export { playRegistry, type PlayedPackage, type PlayedRegistry } from './play-registry.ts';
