// What model code finds in place of the timers of the process, which it shares with its host.

const registryName = '@zorlen/runtime/model-globals';
const timers = new Set<ReturnType<typeof setTimeout>>();

const modelGlobals = {
  setTimeout: endedWithBuild(setTimeout),
  setInterval: endedWithBuild(setInterval),
};
Object.assign(globalThis, { [Symbol.for(registryName)]: modelGlobals });

/** The expressions to put in place of names that model code uses, by these names. */
export const modelGlobalExpressions: ReadonlyMap<string, string> = new Map(
  Object.keys(modelGlobals).map((name) => [
    name,
    `globalThis[Symbol.for(${JSON.stringify(registryName)})][${JSON.stringify(name)}]`,
  ]),
);

export function hasModelTimers(): boolean {
  return timers.size > 0;
}

/** Once a model is built, its timers could only add up from build to build, or end the host by what they throw. */
export function endModelTimers(): void {
  for (const timer of timers) clearTimeout(timer);
  timers.clear();
}

function endedWithBuild<Args extends unknown[]>(
  start: (...args: Args) => ReturnType<typeof setTimeout>,
) {
  const startAndNote = (...args: Args) => {
    const timer = start(...args);
    timers.add(timer);
    return timer;
  };
  // Among these properties is the form that gives a promise.
  return Object.defineProperties(startAndNote, Object.getOwnPropertyDescriptors(start));
}
