// Plug-ins, factories and registrations are recognised by fields that nobody copies by accident. The keys
// are shared by the whole process, so that a plug-in that brought its own copy of this package is
// recognised too, and told apart by the ABI number when the two don't fit.

export const pluginAbi = 5;

export const pluginInstanceSymbol = Symbol.for('@zorlen/runtime/plugin-instance');
export const expandedPluginCapabilitiesSymbol = Symbol.for('@zorlen/runtime/plugin-capabilities');
export const pluginFactorySymbol = Symbol.for('@zorlen/runtime/plugin-factory');
export const runtimePluginFactoryAcceptsOptionsSymbol = Symbol.for(
  '@zorlen/runtime/plugin-factory-accepts-options',
);
export const runtimePluginDefinitionSymbol = Symbol.for('@zorlen/runtime/plugin-definition');

/** Sets a read-only field that is neither listed nor copied with the others. */
export function hide<Target extends object>(target: Target, key: symbol, value: unknown): Target {
  return Object.defineProperty(target, key, { value });
}

/** Reads what the object itself holds: nothing inherited, and no getter runs. */
export function ownValue(object: unknown, key: PropertyKey): unknown {
  const isHolder = typeof object === 'function' || (typeof object === 'object' && object !== null);
  return isHolder ? Object.getOwnPropertyDescriptor(object, key)?.value : undefined;
}
