/**
 * What a run of a model has as `process`, which really is its host's: without the functions that would end the host. What
 * the model puts in their place holds for this run only.
 */
export function createModelProcess(): NodeJS.Process {
  const replaced = {
    exit: refusalOf('exit'),
    reallyExit: refusalOf('reallyExit'),
    abort: refusalOf('abort'),
    kill(pid: number, signal?: NodeJS.Signals | number) {
      const isHost = Number(pid) === process.pid || Number(pid) === 0; // zero means its whole group
      if (isHost && signal !== 0) refusalOf('kill')();
      return process.kill(pid, signal);
    },
  };
  const ownerOf = (name: PropertyKey) => (Object.hasOwn(replaced, name) ? replaced : process);
  return new Proxy(process, {
    get: (_, name) => Reflect.get(ownerOf(name), name) as unknown,
    set: (_, name, value) => Reflect.set(ownerOf(name), name, value),
  });
}

function refusalOf(name: string): () => never {
  return () => {
    throw new Error(`A model can't call process.${name}(). Return the shapes, or throw an error.`);
  };
}
