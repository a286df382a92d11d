// For the tests of other packages.

export { createRepository } from './fixtures/git-folder.ts';
export { openRemoteServer } from './fixtures/remote-server.ts';
